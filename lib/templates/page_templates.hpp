// Pages in files of other packages, which may be replaced while the daemon serves them.
#pragma once
#include <filesystem>
#include <map>
#include <mutex>

#include "templates/template.hpp"

namespace templates {

class PageTemplates {
 public:
  // One that is missing or malformed is an error when it is rendered, until it is there.
  void register_template(const std::string& name, const std::filesystem::path& path);

  // Reads the file again if it is newer than last time.
  std::string render(const std::string& name, const JsonValue& data);

 private:
  struct Page {
    std::filesystem::path path;
    std::filesystem::file_time_type changed;
    std::shared_ptr<const Template> content;
  };
  static void read(Page& page, std::filesystem::file_time_type changed);

  std::mutex mutex_;
  std::map<std::string, Page> pages_;
};

}  // namespace templates
