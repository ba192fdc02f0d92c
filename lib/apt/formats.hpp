// What the sources files of both formats share.
#pragma once
#include "apt/repository_text.hpp"
#include "text/utf8.hpp"

namespace apt {

using text::kBlanks;

inline std::string_view trim(std::string_view text) { return text::trim(text, kBlanks); }

APTRepositoryPackageType parse_package_type(std::string_view text);
void check_repository_entry(const APTRepository& entry);  // APT itself would refuse the whole file

RepositoryText parse_list_file(std::string_view text);
RepositoryText parse_sources_file(std::string_view text);

// Both append the entry without its comment.
void write_list_line(const APTRepository& entry, std::string& out);
void write_sources_stanza(const RepositoryEntry& entry, std::string& out);

// Whether a comment would be taken for an entry that is switched off.
bool reads_as_entry(std::string_view comment);

}  // namespace apt
