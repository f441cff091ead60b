#include "RankList/QuotationCells.h"

#include "QZ_Common/Text.h"
#include "RankList/ColumnTitles.h"
#include "constants/Columns.h"
#include "shell/framework/WatchLists.h"
#include "widgets/SkinColourIds.h"

namespace
{
const auto missingValueText = "一"_s;

struct TagType { const char* word; juce::uint32 colour; };

constexpr TagType tagTypes[] =
{
    { "研报", 0xff77a7ff }, { "基础", 0xffff5d64 }, { "白马", 0xffff9900 }, { "预期", 0xffff2bad }, { "优选", 0xfff4ca1d },
};

juce::Colour getTagColour (const juce::String& text)
{
    for (const auto& type : tagTypes)
        if (text.contains (juce::String::fromUTF8 (type.word)))
            return juce::Colour (type.colour);
    return juce::Colour (0xffffc0cb);
}

// A cell with a coloured tag for each pool of recommended shares that a share belongs to.
std::shared_ptr<CCellBase> createTags (const std::vector<juce::String>& texts)
{
    auto tags = std::make_shared<CCellMultiText>();
    for (const auto& text : texts)
    {
        auto& cell = tags->cells.emplace_back();
        cell.text = text;
        cell.textColour = juce::Colours::white;
        cell.decoration = CCellBase::tag;
        cell.tagColour = getTagColour (text);
    }
    return tags;
}
}

void QuotationCells::loadColours (const juce::Component& owner)
{
    colours = { .rise = owner.findColour (skin::window::rise),
                .fall = owner.findColour (skin::window::fall),
                .flat = owner.findColour (skin::window::flat),
                .code = owner.findColour (skin::list::name),
                .special = owner.findColour (skin::list::amount),
                .myStock = owner.findColour (skin::list::myStock),
                .text = owner.findColour (skin::list::text) };
}

juce::Colour QuotationCells::getColour (CellTone tone) const
{
    switch (tone)
    {
        case CellTone::text: return colours.text;
        case CellTone::special: return colours.special;
        case CellTone::rise: return colours.rise;
        case CellTone::fall: return colours.fall;
        case CellTone::flat: return colours.flat;
    }
    return colours.text;
}

// What a list says of a security in one of its columns. The row only counts for the column with its number.
std::shared_ptr<CCellBase> QuotationCells::create (const std::string& code, const juce::String& columnKey, int row) const
{
    if (code.empty() || columnKey.isEmpty())
        return nullptr;

    if (needsValueProvider (fieldOfColumn (columnKey)))
        if (auto provided = createProvidedCell (code, columnKey))
            return provided;

    const int category = columnCategoryOfKey (columnKey);
    auto cell = std::make_shared<CCellBase>();
    cell->text = missingValueText;
    cell->textColour = colours.text;
    if (category == basicColumn)
        fillBasicCell (*cell, code, columnKey, row);
    else if (const auto value = findValue (code, columnKey, category))
    {
        cell->text = value->text;
        cell->textColour = getColour (value->tone);
    }
    return cell;
}

// The value of a column, from the security's quote or from the figures of its company. None: it isn't known, or there is no such column.
std::optional<CellValue> QuotationCells::findValue (const std::string& code, const juce::String& columnKey, int category) const
{
    const int decimals = data.getSecurity (code).getDecimal();
    if (category == financialColumn)
    {
        const auto record = data.getFinancial (code);
        return record != nullptr ? getFinancialValue (columnKey, *record, decimals) : std::nullopt;
    }

    const auto* quote = data.findQuote (code);
    if (quote == nullptr)
        return std::nullopt;
    if (category == fundFlowColumn)
        return getFundFlowValue (columnKey, *quote);
    const bool namesStrongestMember = columnKey == "LingZhangGu";
    if (! namesStrongestMember)
        return getQuoteValue (columnKey, quote->dyna, decimals);
    const auto& leader = quote->dyna.leadingStock;
    return CellValue { leader.empty() ? juce::String() : juce::String (data.getSecurity (leader).name) };
}

// For users who may not see which shares are listed: stars, except for the row's number and the day's change in percent.
std::shared_ptr<CCellBase> QuotationCells::createMasked (const std::string& code, const juce::String& columnKey, int row) const
{
    const auto* quote = data.findQuote (code);
    if (quote == nullptr)
        return nullptr;
    auto cell = std::make_shared<CCellBase>();
    cell->text = columnKey == "XuHao" ? juce::String (row + 1) : juce::String ("****");
    cell->textColour = colours.text;
    if (columnKey == "ZhangFu%" || columnKey == "DieFu%")
    {
        cell->text = formatFixed (quote->dyna.changePercent, 2);
        cell->textColour = getColour (toneOf (quote->dyna.changePercent));
    }
    return cell;
}

// Fills a cell with the row's number, or with the security's code or name.
void QuotationCells::fillBasicCell (CCellBase& cell, const std::string& code, const juce::String& columnKey, int row) const
{
    const bool isRowNumber = columnKey == "XuHao";
    if (isRowNumber)
    {
        cell.text = juce::String (row + 1);
        return;
    }

    const auto codeWithMarket = juce::String (code);
    const auto& name = data.getSecurity (code).name;
    const bool isNameUnknown = name.empty();
    cell.text = columnKey == "DaiMa" || isNameUnknown ? codeWithMarket.substring (2) : juce::String (name);

    cell.textColour = marksMyStocks && isInAnyWatchList (codeWithMarket) ? colours.myStock : colours.code;
    if (codeColourHook)
        codeColourHook (codeWithMarket, cell.textColour);
}

// A cell of a column whose values come from the owner of the list, as quotes don't have them. Null: it has none for this security.
std::shared_ptr<CCellBase> QuotationCells::createProvidedCell (const std::string& code, const juce::String& columnKey) const
{
    quote_data::stUserDefineItem item;
    if (! data.valueProvider || ! data.valueProvider (code, columnKey.toStdString(), item) || item.texts.empty())
        return nullptr;
    if (columnKey == "LeiXing")
        return createTags (item.texts);

    const auto& text = item.texts.front();
    auto cell = std::make_shared<CCellBase>();
    cell->textColour = colours.text;
    if (item.isFlag())
        cell->decoration = text.getDoubleValue() > 0 ? CCellBase::tick : CCellBase::none;
    else
    {
        const auto value = getProvidedValue (columnKey, text);
        cell->text = value.text;
        cell->textColour = getColour (value.tone);
    }
    return cell;
}
