// Texts that pages keep beyond their life, by user and key: one file for all hosts.
#pragma once

#include <map>
#include <string>

namespace browser_host
{
using KeptTexts = std::map<std::string, std::map<std::string, std::string>>;      // user -> key -> text

// The program's former versions wrote the items as they were, one per line; such a file is still read.
KeptTexts readKeptTexts (const std::string& file);

std::string findKeptText (const std::string& file, const std::string& user, const std::string& key);

// Adds or replaces one text, whatever other pages do at the same moment. False: not written, everything is as before.
bool keepText (const std::string& file, const std::string& user, const std::string& key, const std::string& text);
}
