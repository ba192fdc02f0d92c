// What answers say about language and place.
#pragma once
#include "schema/enumeration.hpp"

namespace installer {

extern const text::Regex country_pattern;
inline constexpr schema::StringSchema kCountry{
    .description = "Country to use for apt mirrors.", .min_length = 2, .max_length = 2, .format = &country_pattern};

enum class KeyboardLayout : std::uint8_t {
  de,
  de_ch,
  dk,
  en_gb,
  en_us,
  es,
  fi,
  fr,
  fr_be,
  fr_ca,
  fr_ch,
  hu,
  is,
  it,
  jp,
  lt,
  mk,
  nl,
  no,
  pl,
  pt,
  pt_br,
  se,
  si,
  tr
};
constexpr auto words(KeyboardLayout) {
  return schema::enumeration({{"de", "German"},
                              {"de-ch", "Swiss-German"},
                              {"dk", "Danish"},
                              {"en-gb", "United Kingdom English"},
                              {"en-us", "U.S. English"},
                              {"es", "Spanish"},
                              {"fi", "Finnish"},
                              {"fr", "French"},
                              {"fr-be", "Belgium-French"},
                              {"fr-ca", "Canada-French"},
                              {"fr-ch", "Swiss-French"},
                              {"hu", "Hungarian"},
                              {"is", "Icelandic"},
                              {"it", "Italian"},
                              {"jp", "Japanese"},
                              {"lt", "Lithuanian"},
                              {"mk", "Macedonian"},
                              {"nl", "Dutch"},
                              {"no", "Norwegian"},
                              {"pl", "Polish"},
                              {"pt", "Portuguese"},
                              {"pt-br", "Brazil-Portuguese"},
                              {"se", "Swedish"},
                              {"si", "Slovenian"},
                              {"tr", "Turkish"}});
}

}  // namespace installer
