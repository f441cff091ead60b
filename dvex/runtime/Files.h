// Files that the library keeps: written beside the old one and renamed over it, set aside when they can't be read.
#pragma once

#include <optional>
#include <string>

#include <rapidjson/document.h>

namespace runtime
{
bool makeFolder (const std::string& path, int mode = 0755);                // with its parents; false: not there afterwards
std::optional<std::string> readFile (const std::string& path, size_t limit = 64'000'000);         // nothing: missing, or unreadable, and logged
std::optional<std::string> readOwnFile (const std::string& path);
rapidjson::Document readOwnJson (const std::string& path, const std::string& example);            // null: no file, or it isn't like the example
bool writeFile (const std::string& path, const std::string& content, int mode = 0644);   // false, and logged: the old content is still there
bool tryToAppendLine (const std::string& path, const std::string& line, size_t sizeLimit);
bool appendLine (const std::string& path, const std::string& line, size_t sizeLimit);    // tells the log if the line is lost
void setAside (const std::string& path);                                   // <path>.bad, .bad2 and so on
}
