#include "sys/rotation.hpp"

#include <fcntl.h>
#include <memory>
#include <zstd.h>

#include "sys/read.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

namespace fs = std::filesystem;

static fs::path numbered(const LogRotate& set, std::size_t index, bool compressed) {
  fs::path name = set.base;
  if (index > 0) name += fmt::format(".{}", index);
  if (compressed) name += ".zst";
  return name;
}

std::vector<fs::path> rotated_file_names(const LogRotate& set) {
  std::vector<fs::path> names;
  while (true) {
    std::error_code ignored;
    fs::path name = numbered(set, names.size(), false);
    if (!fs::exists(name, ignored)) {
      if (names.empty() || !set.compress) return names;
      name = numbered(set, names.size(), true);
      if (!fs::exists(name, ignored)) return names;
    }
    names.push_back(std::move(name));
  }
}

// Piece by piece, since logs may be larger than what the daemon should ever hold.
static void compress(const fs::path& from, const fs::path& to, const CreateOptions& options) {
  Fd source(::open(from.c_str(), O_RDONLY | O_CLOEXEC));
  if (!source) throw SystemError();
  TemporaryFile target(to, options);
  std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> stream(ZSTD_createCCtx(), ZSTD_freeCCtx);
  std::string in(ZSTD_CStreamInSize(), '\0'), out(ZSTD_CStreamOutSize(), '\0');
  ssize_t count = 1;
  while (count > 0) {
    while ((count = ::read(source.get(), in.data(), in.size())) < 0 && errno == EINTR) {
    }
    if (count < 0)
      throw Error("zstd encoding failed for file {} - {}", text::quoted(to.native()), text::system_error(errno));
    ZSTD_inBuffer input{in.data(), static_cast<std::size_t>(count), 0};
    std::size_t left;
    do {
      ZSTD_outBuffer output{out.data(), out.size(), 0};
      left = ZSTD_compressStream2(stream.get(), &output, &input, count ? ZSTD_e_continue : ZSTD_e_end);
      if (ZSTD_isError(left))
        throw Error("zstd encoding failed for file {} - {}", text::quoted(to.native()), ZSTD_getErrorName(left));
      target.write(std::string_view(out).substr(0, output.pos), false);
    } while (count ? input.pos < input.size : left > 0);
  }
  target.write({}, true);  // the source is about to go
  target.replace();
  if (unlink(from.c_str()) != 0)
    throw Error("unlink failed for file {} - {}", text::quoted(from.native()), text::named_system_error(errno));
}

bool rotate_log_files(const LogRotate& set, std::uint64_t max_size) {
  std::error_code error;
  std::uint64_t size = fs::file_size(set.base, error);
  if (error == std::errc::no_such_file_or_directory) return false;
  if (error) throw Error("unable to open {} - {}", text::quoted(set.base.native()), text::system_error(error.value()));
  if (size <= max_size) return false;
  force_rotate_log_files(set);
  return true;
}

void force_rotate_log_files(const LogRotate& set) {
  std::vector<fs::path> names = rotated_file_names(set);
  if (names.empty()) return;
  names.push_back(numbered(set, names.size(), set.compress && names.size() > 1));
  for (std::size_t i = names.size() - 1; i > 0; --i) {
    if (set.compress && names[i - 1].extension() != ".zst" && names[i].extension() == ".zst") {
      compress(names[i - 1], names[i], set.options);
    } else if (rename(names[i - 1].c_str(), names[i].c_str()) != 0) {
      throw SystemError();
    }
  }
  for (std::size_t i = set.max_files.value_or(names.size()); i < names.size(); ++i)
    if (unlink(names[i].c_str()) != 0 && errno != ENOENT)
      fmt::print(stderr, "could not remove {}: {}\n", text::quoted(names[i].native()), text::named_system_error(errno));
}

std::string read_rotated_file(const fs::path& path) {
  std::string content = read_file(path);
  if (path.extension() != ".zst") return content;
  std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> stream(ZSTD_createDCtx(), ZSTD_freeDCtx);
  std::string text, piece(ZSTD_DStreamOutSize(), '\0');
  ZSTD_inBuffer input{content.data(), content.size(), 0};
  std::size_t left = 0;
  while (input.pos < input.size) {
    ZSTD_outBuffer output{piece.data(), piece.size(), 0};
    left = ZSTD_decompressStream(stream.get(), &output, &input);
    if (ZSTD_isError(left)) throw Error("unable to read {} - {}", text::quoted(path.native()), ZSTD_getErrorName(left));
    text.append(piece, 0, output.pos);
  }
  if (left != 0) throw Error("unable to read {} - the archive ends early", text::quoted(path.native()));
  return text;
}

}  // namespace sys
