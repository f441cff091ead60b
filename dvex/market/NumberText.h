// Numbers as users read them.
#pragma once

#include <cstdio>
#include <string>

namespace market
{
inline std::string fixedText (double number, int decimals)
{
    char text[64];
    std::snprintf (text, sizeof text, "%.*f", decimals, number);
    return text;
}
} // namespace market
