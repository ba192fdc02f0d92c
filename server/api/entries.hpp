// The methods on the entries of a section file. What is special about the file stands in one struct:
//
//   struct ViewEntries {
//     using Entry = ViewConfig;
//     static constexpr auto& file = zek_config::views_file;
//     static constexpr auto id = &ViewConfig::id;  // its schema is ViewConfig::kId
//     static constexpr EntryTexts texts{"no such view '{}'", "view '{}' already exists."};
//
//     static void check(ViewConfig& entry, const Update<ViewConfig>* changes);
//     static void save(config::Change& change, ViewConfig& entry, const Update<ViewConfig>* changes);
//     static void forget(config::Change& change, const std::string& id);
//     static std::string missing(const Views& views, const std::string& id);
//   };
//   constexpr ApiMethod kUpdate = api_method<update_entry<ViewEntries>>({.description = "Update View.", …});
//
// The four functions may be missing. check() sees an entry as it would become, before anything is written, and may
// complete it; it may take its time, as the file isn't locked. save() is called under the lock, before the entry joins
// the others; it can put a secret into another file of the change and out of the entry, and forget() removes it again.
// `changes` is null for a new entry. missing() can tell more than the text.
#pragma once
#include "config/change.hpp"
#include "router/router.hpp"
#include "schema/parameter_error.hpp"
#include "schema/update.hpp"

namespace api {

struct EntryTexts {
  std::string_view missing, exists;          // with a {} for the id
  std::string_view not_removable = missing;  // when an entry that isn't there shall be removed
};

template <class E>
struct EntryId {
  std::string id;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&EntryId::id>(E::Entry::kId).named(name_of_member<E::id>())};
  }
};
template <class E>
struct NewEntry : E::Entry {
  std::optional<std::string> digest;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{describe<typename E::Entry>::fields, field<&NewEntry::digest>(kDigest)};
  }
};
template <class E>
struct EntryRemoval : EntryId<E> {
  std::optional<std::string> digest;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{EntryId<E>::fields(), field<&EntryRemoval::digest>(kDigest)};
  }
};
template <class E>
struct EntryUpdate : EntryRemoval<E> {
  schema::Update<typename E::Entry> changes;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{EntryRemoval<E>::fields(), update<&EntryUpdate::changes>()};
  }
};

// Null where there is none, or one of another kind.
template <class E, class Entries>
typename E::Entry* find_entry(Entries& entries, const std::string& id) {
  if constexpr (std::same_as<Entries, section_config::SectionConfigData<typename E::Entry>>)
    return entries.find(id);
  else
    return entries.template find<typename E::Entry>(id);
}

template <class E>
typename E::Entry& existing_entry(auto& entries, const std::string& id) {
  if (auto* entry = find_entry<E>(entries, id)) return *entry;
  if constexpr (requires { E::missing(entries, id); })
    throw Error::http(404, "{}", E::missing(entries, id));
  else
    throw Error::http(404, "{}", fmt::format(fmt::runtime(E::texts.missing), id));
}

// Those that the caller may see, with the digest beside them.
template <class E>
std::vector<typename E::Entry> list_entries(router::RpcEnvironment& env, const auto& may_see) {
  auto [entries, digest] = E::file.read();
  std::vector<typename E::Entry> visible;
  for (const auto& [id, _] : entries)
    if (auto* entry = find_entry<E>(entries, id); entry && may_see(id)) visible.push_back(std::move(*entry));
  env.set_result_attribute("digest", digest);
  return visible;
}

template <class E>
typename E::Entry get_entry(EntryId<E> at, router::RpcEnvironment env) {
  auto [entries, digest] = E::file.read();
  env.set_result_attribute("digest", digest);
  return std::move(existing_entry<E>(entries, at.id));
}

template <class E>
void add_entry(NewEntry<E> entry, router::RpcEnvironment) {
  const std::string id = entry.*E::id;
  config::check_digest(entry.digest, E::file.read().digest);
  if constexpr (requires { E::check(entry, nullptr); }) E::check(entry, nullptr);
  config::Change change;
  auto& entries = change.edit(E::file, entry.digest);
  if (entries.find(id))
    throw schema::ParameterError(std::string(schema::name_of_member<E::id>()),
                                 fmt::format(fmt::runtime(E::texts.exists), id));
  if constexpr (requires { E::save(change, entry, nullptr); }) E::save(change, entry, nullptr);
  entries.insert(id, typename E::Entry(std::move(entry)));
  change.commit();
}

// False where somebody else has changed the entry while it was checked.
template <class E>
bool try_update(const EntryUpdate<E>& update) {
  auto [entries, digest] = E::file.read();
  config::check_digest(update.digest, digest);
  typename E::Entry next = existing_entry<E>(entries, update.id);
  const std::string before = schema::write_json(next);
  update.changes.apply(next);
  if constexpr (requires { E::check(next, &update.changes); }) E::check(next, &update.changes);
  config::Change change;
  auto& current = change.edit(E::file, update.digest);
  if (schema::write_json(existing_entry<E>(current, update.id)) != before) return false;
  if constexpr (requires { E::save(change, next, &update.changes); }) E::save(change, next, &update.changes);
  existing_entry<E>(current, update.id) = std::move(next);
  change.commit();
  return true;
}

template <class E>
void update_entry(EntryUpdate<E> update, router::RpcEnvironment) {
  while (!try_update<E>(update)) {
  }
}

// Of whatever kind, where the file has several.
template <class E>
void remove_entry(EntryRemoval<E> at, router::RpcEnvironment) {
  config::Change change;
  if (!change.edit(E::file, at.digest).remove(at.id))
    throw Error::http(404, "{}", fmt::format(fmt::runtime(E::texts.not_removable), at.id));
  if constexpr (requires { E::forget(change, at.id); }) E::forget(change, at.id);
  change.commit();
}

}  // namespace api
