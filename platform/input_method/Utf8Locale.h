// Xlib reads input-method settings through the C locale of the moment, and needs one with UTF-8.
#pragma once

#include <clocale>
#include <string>

namespace platform
{

struct ScopedUtf8Locale
{
    ScopedUtf8Locale() : former (std::setlocale (LC_CTYPE, nullptr))
    {
        if (std::setlocale (LC_CTYPE, "zh_CN.UTF-8") == nullptr)
            std::setlocale (LC_CTYPE, "C.UTF-8");
    }
    ~ScopedUtf8Locale() { std::setlocale (LC_CTYPE, former.c_str()); }

    std::string former;
};

}
