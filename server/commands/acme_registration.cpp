/*
 * Registers an ACME account in a dialog at the terminal. The directory comes from the option or
 * from a menu; its metadata is fetched and decides which questions follow, on terms of service and
 * external account binding. The answers are merged with name, contact and directory into one
 * object for the API method, whose task is waited for. The dialogs run through async::blocking(),
 * as waiting for input would otherwise hold up the event loop.
 */
#include <iostream>

#include "acme/client.hpp"
#include "acme/directories.hpp"
#include "server/commands/acme.hpp"
#include "server/commands/calls.hpp"
#include "text/complain.hpp"
#include "text/number.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

using command_line::print_out;

namespace commands {
namespace {

// At the end of the input the answer is empty.
std::string prompt_line(std::string_view question) {
  print_out(fmt::format("{}: ", question));
  std::string answer;
  std::getline(std::cin, answer);
  return std::string(text::trim(answer));
}

bool agrees(std::string_view question) {
  // Just y or Y agrees: "yes", an empty line and the end of the input count as no.
  const std::string answer = prompt_line(fmt::format("{} [y|N]", question));
  return answer == "y" || answer == "Y";
}

struct Directory {
  std::string url;
  bool is_custom;
};

Directory choose_directory() {
  const auto known = acme::known_directories();
  std::string menu = "Directory endpoints:\n";
  for (std::size_t i = 0; i < known.size(); ++i) menu += fmt::format("{}) {}\n", i + 1, known[i].url);
  print_out(fmt::format("{}{}) Custom\n", menu, known.size() + 1));
  for (int attempt = 0; attempt < 3; ++attempt) {
    const auto choice = text::to_unsigned(prompt_line("Enter selection"));
    // With two known directories, 1 and 2 pick the entries 0 and 1, and 3 is Custom. An empty
    // choice fails this test and the next one, and uses up one of three attempts.
    if (choice && *choice >= 1 && *choice <= known.size()) return {known[*choice - 1].url, false};
    if (choice == known.size() + 1) return {prompt_line("Enter custom directory URI"), true};
    text::complain("Invalid selection.");
  }
  throw Error("Aborting.");
}

// What the authority wants to know beside name and address.
JsonValue ask_for_agreement(const acme::Meta& meta, bool is_custom) {
  JsonValue answers = JsonValue::object();
  if (!meta.termsOfService) {
    print_out("No Terms of Service found, proceeding.\n");
  } else {
    print_out(fmt::format("Terms of Service: {}\n", *meta.termsOfService));
    // A refusal doesn't end the dialog: tos_url is left out, and the request is still made.
    if (agrees("Do you agree to the above terms?")) answers["tos_url"] = *meta.termsOfService;
  }
  const bool is_required = meta.externalAccountRequired.value_or(false);
  if (is_required) print_out("The CA requires external account binding.\n");
  // Required binding needs no question, a custom directory may opt in, and a known one that
  // doesn't require it skips this.
  if (is_required || (is_custom && agrees("Do you want to use external account binding?"))) {
    print_out("You should have received a key id and a key from your CA.\n");
    answers["eab_kid"] = prompt_line("Enter EAB key id");
    answers["eab_hmac_key"] = prompt_line("Enter EAB key");
  }
  return answers;
}

}  // namespace

Async<void> register_acme_account(std::string name, std::string contact, std::optional<std::string> directory,
                                  router::RpcEnvironment env) {
  // A directory from the command line counts as custom, even if its URL is a known one.
  const Directory chosen = directory ? Directory{*directory, true} : co_await async::blocking(choose_directory);
  print_out(fmt::format("Attempting to fetch Terms of Service from {}\n", text::quoted(chosen.url)));
  acme::AcmeClient client(chosen.url);
  // A directory without metadata is treated as one with no terms and no required binding.
  const acme::Meta meta = (co_await client.fetch_directory()).meta.value_or(acme::Meta());
  JsonValue account = co_await async::blocking([=] { return ask_for_agreement(meta, chosen.is_custom); });
  account.update({{"name", name}, {"contact", contact}, {"directory", chosen.url}});
  co_await run_task(api_method_at("POST config/acme/account"), std::move(account), std::move(env));
}

}  // namespace commands
