// Text of formulas is UTF-8, but positions and lengths count as in GBK: a Chinese character takes two.
#pragma once

#include <string>
#include <string_view>

size_t getGbkLength (std::string_view text);
size_t fromGbkPosition (std::string_view text, size_t gbkPosition);       // in bytes; never inside a character
std::string toGbk (std::string_view text);                            // what GBK lacks is left out
std::string toPinyinInitials (std::string_view text, size_t maxLetters = 7);        // capitals and digits
std::string toUpperAscii (std::string_view text);

// The number that a user has typed, of which formulas store only the single precision.
double getNumberAsTyped (float stored);
