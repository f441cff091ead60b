// Xlib needs a C locale with UTF-8 when it connects to an input method. This sets such a locale for as long as the object lives.
#pragma once

#include <clocale>
#include <string>

namespace platform
{
struct ScopedUtf8Locale
{
    ScopedUtf8Locale() : formerLocale (std::setlocale (LC_CTYPE, nullptr))
    {
        if (std::setlocale (LC_CTYPE, "zh_CN.UTF-8") == nullptr)
            std::setlocale (LC_CTYPE, "C.UTF-8");
    }
    ~ScopedUtf8Locale() { std::setlocale (LC_CTYPE, formerLocale.c_str()); }

    std::string formerLocale;
};

}
