/*
 * Keeps parsed pages by name and renders them, reading a file again when its time of change has
 * advanced. register_template() and render() share pages_ under mutex_, and both load through
 * read(), which replaces a page's content only after parsing succeeded.
 */
#include "templates/page_templates.hpp"

#include "logging/log.hpp"
#include "sys/blocking.hpp"
#include "sys/read.hpp"
#include "templates/page_grammar.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace templates {

namespace fs = std::filesystem;

static fs::file_time_type time_of(const fs::path& path) {
  std::error_code error;
  auto time = fs::last_write_time(path, error);
  if (error) throw Error("unable to read {} - {}", text::quoted(path.native()), text::system_error(error.value()));
  return time;
}

void PageTemplates::read(Page& page, fs::file_time_type changed) {
  std::string text = sys::read_file(page.path);
  try {
    page.content = std::make_shared<const Template>(parse_page(text));
  } catch (const Error& error) {
    throw Error("{}: {}", page.path.native(), error.message());
  }
  // Set last: after an error the old time stays, so the next render tries again.
  page.changed = changed;
}

void PageTemplates::register_template(const std::string& name, const fs::path& path) {
  std::lock_guard lock(mutex_);
  if (pages_.contains(name)) throw Error("template already registered");
  // With the earliest possible time, a page that fails to load here is still registered and read
  // again when it is rendered.
  Page page{.path = path, .changed = fs::file_time_type::min(), .content = {}};
  try {
    // The time is taken before the content, so a change in between shows up as newer later.
    read(page, time_of(path));
  } catch (const Error& error) {
    logging::warn("{}", error.message());
  }
  pages_.emplace(name, std::move(page));
}

std::string PageTemplates::render(const std::string& name, const JsonValue& data) {
  std::shared_ptr<const Template> content;
  {
    std::lock_guard lock(mutex_);
    auto page = pages_.find(name);
    if (page == pages_.end()) throw Error("template not found");
    const sys::MayBlock once_for_each_change;
    if (auto changed = time_of(page->second.path); changed > page->second.changed) read(page->second, changed);
    // The shared pointer keeps this version alive, so rendering needs no lock even if another
    // thread replaces the page.
    content = page->second.content;
  }
  return content->render(data);
}

}  // namespace templates
