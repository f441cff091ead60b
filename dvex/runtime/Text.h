// Texts as they travel in requests.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace runtime
{
using Arguments = std::vector<std::string>;
using Fields = std::map<std::string, std::string, std::less<>>;

std::string decoded (std::string_view text);             // form-encoded: "%E8%87%AA" and "+"
Fields      formFields (std::string_view text);          // "phone=1&code=2"
std::string fieldOf (const Fields& fields, std::string_view name);         // empty: it isn't among them
std::string withoutQuery (const std::string& address);   // "/news?id=1": "/news"
std::string queryOf (const std::string& address);        // "id=1"
std::string upperCase (std::string_view text);           // ASCII letters only
std::string lowerCase (std::string_view text);
std::string trimmed (std::string_view text);             // without the blanks around it
std::vector<std::string> split (std::string_view text, std::string_view separator);      // empty parts are left out
std::string joined (const Arguments& parts, std::string_view separator);
std::string masked (const std::string& text);            // how a password or token shows in `status`
}
