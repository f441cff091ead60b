// Texts and numbers as users and servers read them.
#pragma once

#include <string>
#include <vector>

#include <juce_core/juce_core.h>

juce::String urlEncode (const juce::String& text);       // for one value of a query; a space becomes "+"
std::string urlEncodeToStd (const juce::String& text);   // the same, as the library takes names
juce::String urlDecode (const juce::String& text);       // what is no valid escape stays as it is

juce::String toSearchText (const juce::String& typed);   // without blanks and the marks of input methods, full-width letters as plain ones
bool isPhoneNumber (const juce::String& text);           // a mainland mobile number
juce::String maskPhoneNumber (const juce::String& phone);                    // 199****0016, for the screen

// GBK, for files that other programs read or wrote. What cannot be converted is left out.
std::string encodeGbk (const juce::String& text);
juce::String decodeGbk (const std::string& bytes);

std::vector<std::string> toStdStrings (const juce::StringArray& texts);      // as the library takes codes

double roundQuoteValue (double value);                   // to two decimals, as it is shown
juce::String formatFixed (double value, int decimals);   // a fixed number of decimals, halves rounded away from 0; never "-0"

juce::String formatAmount (double value, int decimals = 2, bool keepDecimals = false);           // "1.23亿"; "--" when missing
