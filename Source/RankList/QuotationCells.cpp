#include "RankList/QuotationCells.h"

#include "QZ_Common/Text.h"
#include "RankList/ColumnTitles.h"
#include "constants/Columns.h"
#include "shell/framework/WatchLists.h"
#include "widgets/SkinColourIds.h"

namespace
{
const auto missingValueText = "一"_s;
constexpr auto recommendationsColumn = "LeiXing";

struct PoolColour { ConstantText wordInName; juce::uint32 colour; };

constexpr PoolColour poolColours[] =
{
    { "研报", 0xff77a7ff }, { "基础", 0xffff5d64 }, { "白马", 0xffff9900 }, { "预期", 0xffff2bad }, { "优选", 0xfff4ca1d },
};

// Each pool of recommended shares has a colour, which follows from a word in the pool's name.
juce::Colour getColourOfPool (const juce::String& nameOfPool)
{
    for (const auto& pool : poolColours)
        if (nameOfPool.contains (juce::String (pool.wordInName)))
            return juce::Colour (pool.colour);
    return juce::Colours::pink;
}

// A cell with a coloured tag for each pool of recommended shares that a share belongs to.
std::shared_ptr<CCellBase> createTags (const std::vector<juce::String>& namesOfPools)
{
    auto tags = std::make_shared<CCellMultiText>();
    for (const auto& nameOfPool : namesOfPools)
    {
        auto& cell = tags->cells.emplace_back();
        cell.text = nameOfPool;
        cell.textColour = juce::Colours::white;
        cell.decoration = CCellBase::tag;
        cell.tagColour = getColourOfPool (nameOfPool);
    }
    return tags;
}
}

void QuotationCells::loadColours (const juce::Component& owner)
{
    colourOfTone = { { CellTone::text, owner.findColour (skin::list::text) }, { CellTone::special, owner.findColour (skin::list::amount) },
                     { CellTone::rise, owner.findColour (skin::window::rise) }, { CellTone::fall, owner.findColour (skin::window::fall) },
                     { CellTone::flat, owner.findColour (skin::window::flat) } };
    colourOfNames = owner.findColour (skin::list::name);
    colourOfMyStocks = owner.findColour (skin::list::myStock);
}

// Makes the cell that shows a security in one column.
std::shared_ptr<CCellBase> QuotationCells::create (const std::string& code, const juce::String& columnKey, int row) const
{
    if (code.empty() || columnKey.isEmpty())
        return nullptr;
    if (auto cellFromPage = createCellFromPage (code, columnKey))
        return cellFromPage;
    const int category = columnCategoryOfKey (columnKey);
    if (category == basicColumn)
        return createBasicCell (code, columnKey, row);
    return createCell (findValue (code, columnKey, category).value_or (CellValue { missingValueText }));
}

std::shared_ptr<CCellBase> QuotationCells::createCell (const CellValue& value) const
{
    auto cell = std::make_shared<CCellBase>();
    cell->text = value.text;
    cell->textColour = getColour (value.tone);
    return cell;
}

// Finds what a list shows of a security in one column. The column's category says where the value comes from. The
// result is empty if the value isn't known, or if there is no such column.
std::optional<CellValue> QuotationCells::findValue (const std::string& code, const juce::String& columnKey, int category) const
{
    const int decimals = data.getSecurity (code).getDecimal();

    // Figures of the company, such as its profit.
    if (category == financialColumn)
    {
        const auto record = data.getFinancial (code);
        return record != nullptr ? getFinancialValue (columnKey, *record, decimals) : std::nullopt;
    }

    // All other values are in the quote, which is the exchange's report on the security.
    const auto* quote = data.findQuote (code);
    if (quote == nullptr)
        return std::nullopt;
    if (category == fundFlowColumn)
        return getFundFlowValue (columnKey, *quote);

    // In a list of sectors, this column names the member of each sector that has risen most.
    const bool namesStrongestMember = columnKey == "LingZhangGu";
    if (namesStrongestMember)
        return CellValue { juce::String (data.getSecurity (quote->dyna.leadingStock).name) };
    return getQuoteValue (columnKey, quote->dyna, decimals);
}

// For users who may not see which shares are listed: stars, except for the row's number and the day's change in percent.
std::shared_ptr<CCellBase> QuotationCells::createStars (const std::string& code, const juce::String& columnKey, int row) const
{
    const auto* quote = data.findQuote (code);
    if (quote == nullptr)
        return nullptr;
    const double change = quote->dyna.changePercent;
    if (columnKey == "ZhangFu%" || columnKey == "DieFu%")
        return createCell ({ formatFixed (change, 2), toneOf (change) });
    const bool isRowNumber = columnKey == "XuHao";
    return createCell ({ isRowNumber ? juce::String (row + 1) : juce::String ("****") });
}

// Makes a cell with the row's number, or with the security's code or name.
std::shared_ptr<CCellBase> QuotationCells::createBasicCell (const std::string& code, const juce::String& columnKey, int row) const
{
    const bool isRowNumber = columnKey == "XuHao";
    if (isRowNumber)
        return createCell ({ juce::String (row + 1) });

    const auto codeWithMarket = juce::String (code);
    const auto& name = data.getSecurity (code).name;
    const bool showsCode = columnKey == "DaiMa" || name.empty();
    auto cell = createCell ({ showsCode ? codeWithMarket.substring (2) : juce::String (name) });
    cell->textColour = marksMyStocks && isInAnyWatchList (codeWithMarket) ? colourOfMyStocks : colourOfNames;
    if (codeColourHook)
        codeColourHook (codeWithMarket, cell->textColour);
    return cell;
}

// Makes a cell with a value that only the page around the list knows, such as a forecast. Null: there is no such value.
std::shared_ptr<CCellBase> QuotationCells::createCellFromPage (const std::string& code, const juce::String& columnKey) const
{
    const auto value = data.findValueOfPage (code, columnKey);
    if (! value.has_value() || value->texts.empty())
        return nullptr;
    if (columnKey == recommendationsColumn)
        return createTags (value->texts);
    if (value->isYesOrNo())
        return createTick (value->isYes());
    return createCell (getProvidedValue (columnKey, value->texts.front()));
}

std::shared_ptr<CCellBase> QuotationCells::createTick (bool isVisible) const
{
    auto cell = createCell ({});
    cell->decoration = isVisible ? CCellBase::tick : CCellBase::none;
    return cell;
}
