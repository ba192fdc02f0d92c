/*
 * Runs the LDAP protocol through libldap over a socket that a Transport has opened, so that
 * reading, writing, TLS and deadlines stay out of libldap's hands. The constructor connects, hooks
 * the Transport into libldap's buffer and starts TLS, either before the first LDAP message or
 * after the answer to StartTLS; only then can bind() and search() be used. search() sends one
 * request per page, and read_page() turns its messages into LdapEntry values that all draw on one
 * memory budget. Failed operations become exceptions in check(), where a failure noted by the
 * Transport comes before libldap's own code.
 */
#include "ldap/connection.hpp"

#include <algorithm>
#include <filesystem>
#include <openldap.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include "keys/openssl.hpp"
#include "sys/blocking.hpp"
#include "sys/read.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace ldap_client {
namespace {

using namespace std::chrono_literals;

// The caller's deadline may cut this shorter: with 2 s left, the set-up gets 2 s and not 5.
constexpr auto kSetUpTime = 5s;  // from the look-up of the name to the end of the TLS handshake
constexpr ber_int_t kPageSize = 500;
// 4,194,304 bytes, given to libldap as its limit for one incoming message. The sum of all entries
// is limited apart from this, by SearchRequest::most_bytes.
constexpr ber_len_t kMostMessage = 4 << 20;  // bytes; each entry comes in one of its own

// libldap has a different release function for each kind of result, so the pointer's type picks
// the right one here. The LDAP handle isn't among them, as Connection::Unbind ends it.
struct Free {
  void operator()(LDAPMessage* answer) const { ldap_msgfree(answer); }
  void operator()(LDAPControl* control) const { ldap_control_free(control); }
  void operator()(LDAPControl** controls) const { ldap_controls_free(controls); }
  // Zero keeps ber_free() from freeing the buffer, which belongs to the message that is being
  // read.
  void operator()(BerElement* position) const { ber_free(position, 0); }
  void operator()(berval** values) const { ldap_value_free_len(values); }
  void operator()(LDAPDN dn) const { ldap_dnfree(dn); }
  void operator()(char* text) const { ldap_memfree(text); }
};
// T is what the raw pointer points to: an array of controls is Owned<LDAPControl*>, and an LDAPDN,
// itself an LDAPRDN*, is Owned<LDAPRDN>. Null is fine, since unique_ptr then calls no deleter.
template <class T>
using Owned = std::unique_ptr<T, Free>;

// Reads one PEM certificate, the first in the file. The store takes a reference of its own, so the
// local owner may let go at the end.
void trust_certificate(X509_STORE* store, const std::filesystem::path& path) {
  if (!std::filesystem::is_regular_file(path)) throw Error("{} is no file", text::quoted(path.string()));
  const std::string pem = sys::read_file(path);
  const keys::Owned<X509> certificate(PEM_read_bio_X509(keys::read_from(pem).get(), nullptr, nullptr, nullptr));
  keys::require(certificate && X509_STORE_add_cert(store, certificate.get()) == 1,
                fmt::format("unable to load the certificate {}", text::quoted(path.string())));
}

// A directory fills an empty store, so the system's certificates don't count beside it. A single
// file is added to the system's.
void trust_certificates(SSL* tls, const std::filesystem::path& path) {
  const std::unique_ptr<X509_STORE, decltype(&X509_STORE_free)> store(X509_STORE_new(), X509_STORE_free);
  if (std::filesystem::is_directory(path)) {
    // Real subdirectories are skipped, but a symbolic link is tried whatever it leads to. One that
    // dangles or leads to a directory therefore throws in trust_certificate() instead of being
    // passed over in silence.
    for (const auto& file : std::filesystem::directory_iterator(path))
      if (file.is_symlink() || !file.is_directory()) trust_certificate(store.get(), file.path());
  } else {
    keys::require(X509_STORE_set_default_paths(store.get()) == 1, "unable to load the system's certificates");
    trust_certificate(store.get(), path);
  }
  // Takes its own reference, so the store outlives the unique_ptr for as long as the TLS object
  // needs it.
  SSL_set1_verify_cert_store(tls, store.get());
}

http::Tls prepare_tls(const LdapConnectionSettings& settings, const std::string& server) {
  static const http::TlsOptions no_pins;
  http::Tls tls = http::prepare_tls(no_pins, server);
  if (!settings.verify) SSL_set_verify(tls.get(), SSL_VERIFY_NONE, nullptr);
  // Done even without verification, so that a wrong path is reported either way.
  if (settings.capath) trust_certificates(tls.get(), *settings.capath);
  return tls;
}

// libldap asks whether there is something to read before it reads. It always may: our own deadline ends the wait.
int control(Sockbuf_IO_Desc* io, int option, void* argument) {
  return option == LBER_SB_OPT_DATA_READY ? 1 : LBER_SBIOD_CTRL_NEXT(io, option, argument);
}

// Holds what was passed to ber_sockbuf_add_io(): a plain pointer to Connection::transport_, which
// must stay where it is while the handle exists.
Transport& transport_of(Sockbuf_IO_Desc* io) { return *static_cast<Transport*>(io->sbiod_pvt); }

// Removing and closing do nothing, so libldap leaves the socket open for the Transport to deal
// with.
Sockbuf_IO transport_io{.sbi_setup = [](Sockbuf_IO_Desc* io, void* transport) { return io->sbiod_pvt = transport, 0; },
                        .sbi_remove = [](Sockbuf_IO_Desc*) { return 0; },
                        .sbi_ctrl = control,
                        .sbi_read = [](Sockbuf_IO_Desc* io, void* into, ber_len_t room) -> ber_slen_t {
                          // The cap of 1,048,576 bytes makes the size fit an int. Reading less
                          // than there is room for is no error, as libldap asks again for the
                          // rest.
                          return transport_of(io).read(static_cast<char*>(into),
                                                       static_cast<int>(std::min<ber_len_t>(room, 1 << 20)));
                        },
                        .sbi_write = [](Sockbuf_IO_Desc* io, void* data, ber_len_t size) -> ber_slen_t {
                          // A short write is fine as well: libldap goes on with what is left, so 3
                          // MiB take at least three calls.
                          return transport_of(io).write(static_cast<const char*>(data),
                                                        static_cast<int>(std::min<ber_len_t>(size, 1 << 20)));
                        },
                        .sbi_close = [](Sockbuf_IO_Desc*) { return 0; }};

// What every connection begins with, whatever the host's configuration for other programs says.
void set_defaults() {
  // A static, so that it runs once, even when several threads connect at the same time. A null
  // handle means the defaults that later handles copy, which is why this must come before
  // ldap_init_fd().
  static const bool done = [] {
    const int version = LDAP_VERSION3, never = LDAP_DEREF_NEVER;
    ldap_set_option(nullptr, LDAP_OPT_PROTOCOL_VERSION, &version);
    ldap_set_option(nullptr, LDAP_OPT_DEREF, &never);
    // Otherwise libldap would follow a referral by itself and open a connection that no Transport
    // controls.
    return ldap_set_option(nullptr, LDAP_OPT_REFERRALS, LDAP_OPT_OFF) == LDAP_SUCCESS;
  }();
  if (!done) throw Error("unable to prepare the LDAP library");
}

// The text comes from the server, so it is made valid UTF-8 and quoted before it gets into a
// message. An unset option counts as empty.
std::string text_option(LDAP* handle, int option) {
  char* text = nullptr;
  ldap_get_option(handle, option, &text);
  const Owned<char> owner(text);
  return text::quoted(text::to_utf8(text ? text : ""));
}

// Values that aren't UTF-8, such as photos, are left out, but the attribute's name stays. A name
// with an empty list is therefore possible, and callers must expect it.
LdapEntry read_entry(LDAP* handle, LDAPMessage* message) {
  const Owned<char> dn(ldap_get_dn(handle, message));
  LdapEntry entry{.dn = dn ? dn.get() : ""};
  BerElement* position = nullptr;
  Owned<char> name(ldap_first_attribute(handle, message, &position));
  const Owned<BerElement> owner(position);
  for (; name; name.reset(ldap_next_attribute(handle, message, position))) {
    const Owned<berval*> values(ldap_get_values_len(handle, message, name.get()));
    auto& texts = entry.attributes.emplace_back(name.get(), std::vector<std::string>()).second;
    for (berval** value = values.get(); value && *value; ++value) {
      // Built from the length, since a value may contain zero bytes.
      std::string text((*value)->bv_val, (*value)->bv_len);
      if (text::is_utf8(text)) texts.push_back(std::move(text));
    }
  }
  return entry;
}

// Counts the objects as well as their characters, so even ten empty values cost ten std::string
// objects.
std::size_t memory_of(const LdapEntry& entry) {
  std::size_t size = sizeof entry + entry.dn.size();
  for (const auto& [name, values] : entry.attributes) {
    size += sizeof name + name.size() + sizeof values;
    for (const std::string& value : values) size += sizeof value + value.size();
  }
  return size;
}

// Begins as an error, so that only a parsed result can turn it into a success.
struct EndOfPage {
  int result = LDAP_DECODING_ERROR;
  std::string next;  // where the next page begins; empty after the last one
};

EndOfPage read_end(LDAP* handle, LDAPMessage* message) {
  EndOfPage end;
  LDAPControl** controls = nullptr;
  // The last 0 leaves the message alone, because read_page() owns it and frees it.
  const int failed = ldap_parse_result(handle, message, &end.result, nullptr, nullptr, nullptr, &controls, 0);
  const Owned<LDAPControl*> owner(controls);
  if (failed) end.result = failed;
  LDAPControl* page = ldap_control_find(LDAP_CONTROL_PAGEDRESULTS, controls, nullptr);
  berval cookie{};
  ber_int_t estimate = 0;
  // Without the paging control `next` stays empty, which ends the loop in search(). This is how a
  // server that knows no pages is finished after one answer.
  if (!page || ldap_parse_pageresponse_control(handle, page, &estimate, &cookie) != LDAP_SUCCESS) return end;
  const Owned<char> text(cookie.bv_val);
  end.next.assign(cookie.bv_val, cookie.bv_len);
  return end;
}

}  // namespace

// Points into this entry, so it is valid only while the entry is unchanged. The list may be empty,
// which isn't the same as null.
const std::vector<std::string>* LdapEntry::values_of(std::string_view attribute) const {
  const auto found = std::ranges::find_if(
      attributes, [&](const auto& each) { return text::equals_ignoring_case(each.first, attribute); });
  return found == attributes.end() ? nullptr : &found->second;
}

// Drops the types and decodes escapes: "cn=1+UID=G\6Fne,ou=hidden" gives "1", "Gone" and "hidden".
// A name that can't be parsed gives nothing.
std::vector<std::string> LdapEntry::values_in_dn() const {
  std::vector<std::string> values;
  LDAPDN levels = nullptr;
  if (ldap_str2dn(dn.c_str(), &levels, LDAP_DN_FORMAT_LDAPV3) != LDAP_SUCCESS) return values;
  const Owned<LDAPRDN> owner(levels);
  for (LDAPRDN* level = levels; level && *level; ++level)
    for (LDAPAVA** part = *level; *part; ++part)
      values.emplace_back((*part)->la_value.bv_val, (*part)->la_value.bv_len);
  return values;
}

// Unbinding still writes through the Transport. transport_ is declared before handle_ and so
// destroyed after it; swapping the two would break this.
void Connection::Unbind::operator()(LDAP* handle) const { ldap_unbind_ext(handle, nullptr, nullptr); }

Connection::Connection(const LdapConnectionSettings& settings, const std::string& server,
                       Transport::Clock::time_point deadline, std::stop_token asked,
                       Transport::Clock::time_point first_answer)
    : transport_(server, settings.port.value_or(settings.mode == LdapConnectionType::ldaps ? 636 : 389),
                 std::min(deadline, Transport::Clock::now() + kSetUpTime), std::move(asked)) {
  sys::about_to_do(sys::Duty::kServers, "asking", server);
  http::Tls tls = prepare_tls(settings, server);  // for all modes: unreadable certificates show at once
  if (settings.mode == LdapConnectionType::ldaps) transport_.start_tls(std::move(tls));

  set_defaults();
  LDAP* handle = nullptr;
  Sockbuf* buffer = nullptr;
  ber_len_t most = kMostMessage;
  // The address is a mere formality, since the socket is connected already. LDAP_PROTO_EXT tells
  // libldap that the caller brings the functions for reading and writing.
  const bool opened = ldap_init_fd(transport_.socket(), LDAP_PROTO_EXT, "ldap://server", &handle) == LDAP_SUCCESS;
  // Owned before anything is checked, so that a throw below still releases it.
  handle_.reset(handle);
  // Success is LDAP_SUCCESS or 0 for the first calls, but 1 for ber_sockbuf_ctrl().
  if (!opened || ldap_get_option(handle, LDAP_OPT_SOCKBUF, &buffer) != LDAP_SUCCESS ||
      ber_sockbuf_add_io(buffer, &transport_io, LBER_SBIOD_LEVEL_PROVIDER, &transport_) != 0 ||
      ber_sockbuf_ctrl(buffer, LBER_SB_OPT_SET_MAX_INCOMING, &most) != 1)
    throw Error("unable to prepare a connection to {}", server);

  if (settings.mode == LdapConnectionType::starttls) {
    // Throws if the server refuses, so the connection never goes on in plain text. The call waits
    // for the answer, and the handshake may begin only after that.
    check(ldap_extended_operation_s(handle, LDAP_EXOP_START_TLS, nullptr, nullptr, nullptr, nullptr, nullptr));
    transport_.start_tls(std::move(tls));
  }
  transport_.once_heard = deadline;
  // Can only lengthen the wait: if the set-up may last until second 5, a first_answer at 8 moves
  // the limit to 8, and one at 3 leaves it at 5.
  transport_.deadline = std::max(transport_.deadline, first_answer);
}

// libldap's own codes are negative and those of the server positive, so only the latter become a
// Refusal. The transport is asked first, as libldap would merely say that the server can't be
// reached.
void Connection::check(int result) {
  if (result == LDAP_SUCCESS) return;
  if (!transport_.failure.empty()) throw Error("{}", transport_.failure);
  if (result < 0) throw Error("LDAP error: {}", ldap_err2string(result));
  throw Refusal("LDAP operation result: rc={} ({}), dn: {}, text: {}", result, ldap_err2string(result),
                text_option(handle_.get(), LDAP_OPT_MATCHED_DN),
                text_option(handle_.get(), LDAP_OPT_DIAGNOSTIC_MESSAGE));
}

void Connection::bind(const std::string& dn, const Secret& password) {
  berval credentials{password.reveal().size(), const_cast<char*>(password.reveal().data())};
  check(ldap_sasl_bind_s(handle_.get(), dn.c_str(), LDAP_SASL_SIMPLE, &credentials, nullptr, nullptr, nullptr));
}

// Each entry is taken as it comes, so that a server can't make libldap keep more than one.
std::string Connection::read_page(int question, std::vector<LdapEntry>& entries, std::size_t& room) {
  while (true) {
    LDAPMessage* message = nullptr;
    // No time limit is given, because the Transport's deadline makes the read fail when time is
    // up.
    const int kind = ldap_result(handle_.get(), question, LDAP_MSG_ONE, nullptr, &message);
    const Owned<LDAPMessage> owner(message);
    if (kind == LDAP_RES_SEARCH_RESULT) {
      EndOfPage end = read_end(handle_.get(), message);
      // An error at the end discards entries that came before it: with result 4, size limit
      // exceeded, the caller gets a Refusal and no partial list.
      check(end.result);
      return std::move(end.next);
    }
    // Never returns, since the code isn't LDAP_SUCCESS.
    if (kind <= 0) check(LDAP_SERVER_DOWN);
    if (kind != LDAP_RES_SEARCH_ENTRY) continue;  // a reference to another server
    entries.push_back(read_entry(handle_.get(), message));
    const std::size_t size = memory_of(entries.back());
    // Compared before subtracting, as room is unsigned. With 1,000 bytes left, an entry of 600
    // leaves 400, and another of 600 throws.
    if (size > room) throw Error("the LDAP server sent too many entries");
    room -= size;
  }
}

// In pages, since servers limit how much one answer may hold. Those that know no pages send everything at once.
std::vector<LdapEntry> Connection::search(const SearchRequest& request) {
  std::vector<char*> attributes;
  for (const std::string& name : request.attributes) attributes.push_back(const_cast<char*>(name.c_str()));
  // libldap finds the end of the list by this null. With no names before it, the server is asked
  // for all user attributes.
  attributes.push_back(nullptr);

  std::vector<LdapEntry> entries;
  std::size_t room = request.most_bytes;
  std::string position;
  do {
    berval cookie{position.size(), position.data()};
    LDAPControl* page = nullptr;
    // The cookie is empty for the first page and the server's own afterwards. The 0 marks the
    // control as not critical, so a server that doesn't know it may ignore it.
    check(ldap_create_page_control(handle_.get(), kPageSize, &cookie, 0, &page));
    const Owned<LDAPControl> page_owner(page);
    std::array<LDAPControl*, 2> controls{page, nullptr};
    int question = 0;
    check(ldap_search_ext(handle_.get(), request.base.c_str(),
                          request.whole_subtree ? LDAP_SCOPE_SUBTREE : LDAP_SCOPE_BASE, request.filter.c_str(),
                          attributes.data(), 0, controls.data(), nullptr, nullptr, LDAP_NO_LIMIT, &question));
    // Room is passed on from page to page, so the budget covers the whole search.
    position = read_page(question, entries, room);
  } while (!position.empty());
  return entries;
}

}  // namespace ldap_client
