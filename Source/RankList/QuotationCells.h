// Makes the cells of quotation lists by the column's key.
#pragma once

#include "RankList/CellValues.h"
#include "widgets/TableCell.h"

class QuotationCells
{
public:
    explicit QuotationCells (ns_quote::CQuotationData& model) : data (model) {}

    void loadColours (const juce::Component& owner);                             // of the owner's skin; call it again when the skin changes
    juce::Colour getColour (CellTone tone) const { return colourOfTone.at (tone); }

    // Null without code or column.
    std::shared_ptr<CCellBase> create (const std::string& code, const juce::String& columnKey, int row) const;

    // Stars instead of values, except for row number and percent change. Null before the first quote.
    std::shared_ptr<CCellBase> createStars (const std::string& code, const juce::String& columnKey, int row) const;

    std::function<void (const juce::String& code, juce::Colour& colour)> codeColourHook;     // code and name cells
    bool marksMyStocks = true;                                                   // code and name in their own colour

private:
    std::shared_ptr<CCellBase> createCell (const CellValue& value) const;
    std::shared_ptr<CCellBase> createBasicCell (const std::string& code, const juce::String& columnKey, int row) const;
    std::optional<CellValue> findValue (const std::string& code, const juce::String& columnKey, int category) const;
    std::shared_ptr<CCellBase> createTick (bool isVisible) const;
    std::shared_ptr<CCellBase> createCellFromPage (const std::string& code, const juce::String& columnKey) const;

    ns_quote::CQuotationData& data;
    std::map<CellTone, juce::Colour> colourOfTone;
    juce::Colour colourOfNames, colourOfMyStocks;                                // for codes and names
};
