// A text of the constant tables: UTF-8, usable in constant expressions, and a juce::String wherever one is wanted.
#pragma once

#include <string>
#include <string_view>

class ConstantText
{
public:
    constexpr ConstantText() = default;
    constexpr ConstantText (const char* utf8) : text (utf8) {}

    constexpr operator std::string_view() const { return text; }
    constexpr bool isEmpty() const { return text.empty(); }
    constexpr bool isNotEmpty() const { return ! text.empty(); }
    constexpr const char* utf8() const { return text.data(); }     // zero-terminated, for printf formats
    std::string toStdString() const { return std::string (text); }

    // juce::String, without making the tables depend on the toolkit.
    template <typename String> requires requires { String::fromUTF8 ("", 0); } operator String() const
    {
        return String::fromUTF8 (text.data(), (int) text.size());
    }

    template <typename Text> requires std::is_convertible_v<const Text&, std::string_view>
    friend constexpr bool operator== (ConstantText left, const Text& right) { return left.text == std::string_view (right); }

    template <typename String> requires requires (const String& string) { string.toRawUTF8(); }
    friend bool operator== (ConstantText left, const String& right) { return left.text == right.toRawUTF8(); }

private:
    std::string_view text = "";
};
