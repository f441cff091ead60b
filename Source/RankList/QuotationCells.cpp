#include "RankList/QuotationCells.h"

#include "QZ_Common/Text.h"
#include "RankList/ColumnTitles.h"
#include "constants/Columns.h"
#include "shell/framework/WatchLists.h"
#include "widgets/SkinColourIds.h"

namespace
{
const auto noValue = "一"_s;

struct TypeTag { const char* part; juce::uint32 colour; };

constexpr TypeTag typeTags[] =
{
    { "研报", 0xff77a7ff }, { "基础", 0xffff5d64 }, { "白马", 0xffff9900 }, { "预期", 0xffff2bad }, { "优选", 0xfff4ca1d },
    { "", 0xffffc0cb },                                  // any other type
};

std::shared_ptr<CCellBase> createTags (const std::vector<juce::String>& texts)
{
    auto tags = std::make_shared<CCellMultiText>();
    for (const auto& text : texts)
    {
        const auto type = std::ranges::find_if (typeTags, [&] (const TypeTag& row) { return text.contains (juce::String::fromUTF8 (row.part)); });
        auto& cell = tags->cells.emplace_back();
        cell.text = text;
        cell.textColour = juce::Colours::white;
        cell.decoration = CCellBase::tag;
        cell.tagColour = juce::Colour (type->colour);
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

std::shared_ptr<CCellBase> QuotationCells::create (const std::string& code, const juce::String& columnKey, int row) const
{
    if (code.empty() || columnKey.isEmpty())
        return nullptr;

    const int category = columnCategoryOfKey (columnKey);
    if (isProvidedField (fieldOfColumn (columnKey)))
        if (auto provided = createProvidedCell (code, columnKey))
            return provided;

    auto cell = std::make_shared<CCellBase>();
    cell->text = noValue;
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
    if (columnKey != "LingZhangGu")
        return getQuoteValue (columnKey, quote->dyna, decimals);
    const auto& leader = quote->dyna.leadingStock;
    return CellValue { leader.empty() ? juce::String() : juce::String (data.getSecurity (leader).name) };
}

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

void QuotationCells::fillBasicCell (CCellBase& cell, const std::string& code, const juce::String& columnKey, int row) const
{
    if (columnKey == "XuHao")
    {
        cell.text = juce::String (row + 1);
        return;
    }

    const auto fullCode = juce::String (code);
    const auto& name = data.getSecurity (code).name;
    cell.text = columnKey == "DaiMa" || name.empty() ? fullCode.substring (2) : juce::String (name);          // the library may not know the name
    const auto& isMyStock = getWatchLists().isMyStock;
    cell.textColour = marksMyStocks && isMyStock && isMyStock (fullCode) ? colours.myStock : colours.code;
    if (codeColourHook)
        codeColourHook (fullCode, cell.textColour);
}

// Columns that the list's owner fills. Null: it has nothing for this one.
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
