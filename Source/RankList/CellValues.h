// What the cells of quotation lists say: the value of a column in its number form, and what its colour stands for.
#pragma once

#include <optional>

#include "RankList/QuotationData.h"

enum class CellTone { text, special, rise, fall, flat };

struct CellValue
{
    juce::String text {};
    CellTone tone = CellTone::text;
};

// None: no such column, or nothing to show.
std::optional<CellValue> getQuoteValue (const juce::String& columnKey, const v1::Dyna& quote, int decimals);
std::optional<CellValue> getFinancialValue (const juce::String& columnKey, const v1::Financial& record, int decimals);
std::optional<CellValue> getFundFlowValue (const juce::String& columnKey, const quote_data::stFullQuote& quote);
double getFinancialNumber (const juce::String& columnKey, const v1::Financial& record);         // NaN: none

// Of a text that the page around the list gives: numbers in the form of their column, any other text as it is.
CellValue getProvidedValue (const juce::String& columnKey, const juce::String& text);

CellTone toneOf (double value);                          // rise, fall or flat
