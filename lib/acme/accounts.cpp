/*
 * Keeps accounts as JSON files in one directory, where the file name is the account name. Creating
 * refuses a name that is taken, while saving replaces the file in one step; both write the same
 * indented text. Deactivating renames the file to a name with an underscore in front, which the
 * listing passes over.
 */
#include "acme/accounts.hpp"

#include "sys/file.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace acme {
namespace {

namespace fs = std::filesystem;

constexpr int kDeactivatedSlots = 100;

fs::path account_path(const std::string& name) { return fs::path(kAccountsDirectory) / name; }
std::string quoted(const fs::path& path) { return text::quoted(path.native()); }

std::string write_account(const AcmeAccountFile& account) {
  return json::indented(schema::write_json(account, json::Writer::Order::declared));
}

}  // namespace

std::vector<std::string> list_acme_accounts() {
  std::vector<std::string> names;
  std::error_code error;
  for (const auto& entry : fs::directory_iterator(kAccountsDirectory, error)) {
    const std::string name = entry.path().filename();
    // Besides deactivated accounts this leaves out temporary files, which may lie here while an
    // account is being written.
    if (text::is_utf8(name) && schema::identifier_pattern.matches(name) && !name.starts_with('_') &&
        !sys::is_temporary_name(name))
      names.push_back(name);
  }
  // When the directory can't be opened, the iterator equals the end, the loop is skipped and the
  // reason is left in `error`. A directory that doesn't exist yet is just an empty list.
  if (error && error != std::errc::no_such_file_or_directory) throw SystemError(error.value());
  return names;
}

bool account_exists(const std::string& name) {
  // A lookup that fails counts as no account.
  std::error_code ignored;
  return fs::exists(account_path(name), ignored);
}

AcmeAccountFile load_acme_account(const std::string& name) {
  const fs::path path = account_path(name);
  std::optional<std::string> content;
  // The name may come from a file that others write.
  if (schema::identifier_pattern.matches(name)) try {
      content = sys::read_file_if_exists(path);
    } catch (const Error& error) {
      throw Error("failed to load acme account from {} - {}", quoted(path), error.message());
    }
  // Reached without content in two cases, a name that doesn't match the pattern and a file that
  // isn't there; both get the same message.
  if (!content) throw Error("acme account '{}' does not exist", name);
  try {
    return schema::read_json<AcmeAccountFile>(*content);
  } catch (const Error& error) {
    throw Error("failed to parse acme account from {} - {}", quoted(path), error.message());
  }
}

void create_acme_account_file(const std::string& name, const AcmeAccountFile& account) {
  const fs::path path = account_path(name);
  int exists = 0;
  try {
    sys::TemporaryFile file(path, sys::get_priv_create_options());
    file.write(write_account(account), true);
    file.create(&exists);
  } catch (const Error& error) {
    throw Error("failed to write acme account to {}: {}", quoted(path), error.message());
  }
  // Thrown outside the try, or the handler above would wrap it into "failed to write acme account"
  // as well.
  if (exists) throw Error("failed to open {} for writing: {}", quoted(path), text::system_error(exists));
}

void save_acme_account(const std::string& name, const AcmeAccountFile& account) {
  sys::replace_file_atomically(account_path(name), write_account(account), sys::get_priv_create_options(), true);
}

void mark_acme_account_deactivated(const std::string& name) {
  const fs::path path = account_path(name);
  // Takes the first free slot: an account "x" deactivated twice leaves "_deactivated_x_0" and
  // "_deactivated_x_1". With 0 to 99 taken it throws, and the account keeps its name.
  for (int slot = 0; slot < kDeactivatedSlots; ++slot) {
    const std::string other = fmt::format("_deactivated_{}_{}", name, slot);
    // rename() would replace a file of that name, so a taken slot has to be passed over first.
    if (account_exists(other)) continue;
    std::error_code error;
    fs::rename(path, account_path(other), error);
    if (!error) return;
    throw Error("failed to move account path {} to {} - {}", quoted(path), quoted(account_path(other)),
                text::system_error(error.value()));
  }
  throw Error("No free slot to rename deactivated account {}, please cleanup {}", quoted(path),
              quoted(kAccountsDirectory));
}

}  // namespace acme
