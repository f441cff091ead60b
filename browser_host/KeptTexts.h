// Texts that pages keep beyond their life, by user and key: one file for all hosts.
#pragma once

#include <map>
#include <string>

namespace browser_host
{
using KeptTexts = std::map<std::string, std::map<std::string, std::string>>;      // user -> key -> text

KeptTexts readKeptTexts (const std::string& file);
std::string findKeptText (const std::string& file, const std::string& user, const std::string& key);
bool keepText (const std::string& file, const std::string& user, const std::string& key, const std::string& text);
}
