/*
 * Reads the I/O counters of a ZFS dataset from the kernel's objset file for it. find_objset maps
 * the name to a file, reading all such files of the pool if the name isn't known yet, and
 * read_objset parses the one found. The map is shared by all threads under `mutex`, and a file
 * that can't be read any more is dropped from it.
 */
#include "sys/zfs.hpp"

#include <filesystem>
#include <map>
#include <mutex>

#include "sys/read.hpp"
#include "text/fields.hpp"
#include "text/regex.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

constexpr text::Regex kObjset("^objset-0x[a-fA-F0-9]+$");

struct Objset {
  std::string dataset;
  DiskIoStats stats;
};

Objset read_objset(const std::filesystem::path& path) {
  std::string content;
  try {
    content = read_file(path);
  } catch (const SystemError& error) {
    // The file is gone, for example because the dataset was destroyed or unmounted; the message
    // differs from that for other failures.
    if (error.code == ENOENT) throw Error("could not parse '{}' stat file", path.filename().string());
    throw Error("unable to read '{}' - {}", path.string(), error.message());
  }
  Objset objset;
  auto lines = text::split_lines(content);
  // The first two lines are the header and the column titles.
  for (std::size_t i = 2; i < lines.size(); ++i) {
    text::Fields fields(lines[i], "no value found");
    std::string_view name = fields.take("name");
    fields.take("type");
    std::string_view value = fields.take("value");
    // Each row is converted, even the one with the dataset's name, where the 0 is never used.
    std::uint64_t number = text::to_unsigned(value).value_or(0);
    if (name == "dataset_name") objset.dataset = value;
    if (name == "reads") objset.stats.reads = number;
    // The kernel counts bytes here: 4096 become 8 sectors, and a remainder is dropped.
    if (name == "nread") objset.stats.sectors_read = number / 512;
    if (name == "writes") objset.stats.writes = number;
    if (name == "nwritten") objset.stats.sectors_written = number / 512;
  }
  return objset;
}

// Nothing but the files themselves says which dataset they belong to, so what was found in a pool is remembered.
std::mutex mutex;
// Guarded by `mutex`. It holds the datasets of the pool searched last, as each search clears it.
std::map<std::string, std::filesystem::path> objsets;

std::filesystem::path find_objset(const std::string& dataset, const std::string& root) {
  // Held during the search too, so that callers who arrive meanwhile find its result instead of
  // searching as well.
  std::lock_guard lock(mutex);
  if (auto known = objsets.find(dataset); known != objsets.end()) return known->second;
  objsets.clear();
  std::error_code error;
  // The pool is the part before the first '/': "tank/vm/disk" gives "tank". Without a '/' find
  // returns npos and substr takes the whole name.
  std::filesystem::directory_iterator pool(root + "/proc/spl/kstat/zfs/" + dataset.substr(0, dataset.find('/')), error);
  // A failing increment ends the loop, so the error is checked behind it, together with that of
  // opening the directory.
  for (; !error && pool != end(pool); pool.increment(error))
    if (kObjset.matches(pool->path().filename().string())) objsets[read_objset(pool->path()).dataset] = pool->path();
  if (error) throw SystemError(error.value());
  if (auto found = objsets.find(dataset); found != objsets.end()) return found->second;
  throw Error("could not find objset id for dataset");
}

}  // namespace

DiskIoStats read_zfs_dataset_io_stats(const std::string& dataset, const std::string& root) {
  std::filesystem::path path = find_objset(dataset, root);
  try {
    return read_objset(path).stats;
  } catch (const Error&) {
    // find_objset has released the lock by now, so it is taken again. This call still fails; the
    // next one searches the pool.
    std::lock_guard lock(mutex);
    objsets.erase(dataset);  // a dataset made anew has another file
    throw;
  }
}

}  // namespace sys
