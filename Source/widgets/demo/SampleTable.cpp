#include "widgets/demo/SampleTable.h"

#include "widgets/SkinColourIds.h"

namespace
{
constexpr int left = juce::Justification::centredLeft;

const std::vector<stTableColumn>& getSampleColumns()
{
    static const std::vector<stTableColumn> columns {
        { .key = "XuHao", .title = "序号"_s, .width = 50, .flags = TableColumns::visible },     // it can't be sorted or moved
        { .key = "DaiMa", .title = "代码"_s, .width = 80, .justification = left },
        { .key = "MingCheng", .title = "名称"_s, .width = 100, .justification = left },
        { .key = "ZhangFu", .title = "涨幅%"_s, .width = 80 },
        { .key = "ZuiXin", .title = "最新"_s, .width = 80, .marksChanges = true },
        { .key = "ZhangDie", .title = "涨跌"_s, .width = 80 },
        { .key = "ZongLiang", .title = "总量"_s, .width = 100 },
        { .key = "JinE", .title = "金额"_s, .width = 100 },
        { .key = "ZuiGao", .title = "最高"_s, .width = 80 },
        { .key = "ZuiDi", .title = "最低"_s, .width = 80 },
        { .key = "ZuoShou", .title = "昨收"_s, .width = 80 },
        { .key = "BiaoJi", .title = "标记"_s, .width = 80, .justification = juce::Justification::centred },
        { .key = "ZhuangTai", .title = "状态"_s, .width = 80, .justification = left },
        { .key = "BanKuai", .title = "所属板块"_s, .width = 200, .justification = left } };
    return columns;
}

juce::String withDecimals (double value) { return juce::String (value, 2); }

std::shared_ptr<CCellBase> makeCell (const juce::String& text, juce::Colour colour, CCellBase::Decoration decoration = CCellBase::none,
                                     juce::Colour decorationColour = {})
{
    auto cell = std::make_shared<CCellBase>();
    cell->text = text;
    cell->textColour = colour;
    cell->decoration = decoration;
    cell->tagColour = decorationColour;
    return cell;
}

int getColourOfChange (double change)
{
    if (change == 0)
        return skin::window::flat;
    return change > 0 ? skin::window::rise : skin::window::fall;
}

// Gives some of the rows a tag or a tick, to show what these look like.
std::shared_ptr<CCellBase> inventMark (int row, juce::Colour textColour, juce::Colour tagColour)
{
    if (row % 7 == 0)
        return makeCell ("涨停"_s, juce::Colours::white, CCellBase::tag, tagColour);
    return makeCell ({}, textColour, row % 5 == 0 ? CCellBase::tick : CCellBase::none);
}
}

SampleTable::SampleTable()
{
    for (int i = 0; i < numSecurities; ++i)
        securities.push_back (inventSecurity (juce::String (600000 + i)));

    constexpr int frozenColumns = 3;                     // number, code and name stay while the others scroll sideways
    addAndMakeVisible (table);
    table.getView().setColumns (getSampleColumns());
    table.getView().freezeColumns (frozenColumns);
    table.getView().setRowDragEnabled (true);
    table.setRowCount (numSecurities);
}

// Invents a share (a security) for a table with which developers try out how tables look.
SampleTable::Security SampleTable::inventSecurity (const juce::String& code)
{
    // Make up a name, such as 东方科技: two of the `characters` (东 and 方), and one of the `endings`, which have two
    // characters each (科技).
    static const juce::String characters = "东方华夏长江南海北辰金石远山清河明珠天元"_s, endings = "科技股份银行能源电子医药"_s;

    // `pick` chooses one of so many things at random: a number from 0 to count - 1.
    const auto pick = [this] (int count) { return (int) (random() % (unsigned) count); };
    const int first = pick (characters.length()), second = pick (characters.length()), ending = 2 * pick (endings.length() / 2);
    const auto name = characters.substring (first, first + 1) + characters.substring (second, second + 1) + endings.substring (ending, ending + 2);

    // Make up the price at the end of the day before, the price now, and how many shares were traded today.
    const double previousClose = 3.0 + pick (9000) / 100.0;
    const double price = previousClose * (0.95 + pick (100) / 1000.0);
    const double volume = 1000.0 * (1 + pick (100000));
    return { code, name, price, previousClose, volume };
}

void SampleTable::resized() { table.setBounds (getLocalBounds()); }

// Fills a row of a sample table, with which developers try out how tables look. Each row shows an invented share
// (a security): its prices, how much of it was traded today, and so on.
void SampleTable::fillRow (int row)
{
    const auto& security = securities[(size_t) row];
    const auto textColour = findColour (skin::list::text), nameColour = findColour (skin::list::name), amountColour = findColour (skin::list::amount);

    // The previous close is the last price of the day before. The colour tells whether the price has risen since then.
    const double change = security.price - security.previousClose;
    const auto priceColour = findColour (getColourOfChange (change));

    const auto number = makeCell (juce::String (row + 1), textColour);
    const auto code = makeCell (security.code, nameColour), name = makeCell (security.name, nameColour);
    const auto changeInPercent = makeCell (withDecimals (change / security.previousClose * 100.0), priceColour);
    const auto price = makeCell (withDecimals (security.price), priceColour), changeOfPrice = makeCell (withDecimals (change), priceColour);

    // The volume is the number of shares that were traded. The turnover is the money paid for them, in 亿 (100 million).
    const auto volume = makeCell (juce::String (juce::roundToInt (security.volume)), amountColour);
    const auto turnover = makeCell (withDecimals (security.volume * security.price / 1e8) + "亿"_s, amountColour);

    // The highest and the lowest price of the day are simply 5% above and below the previous close.
    const auto highestPrice = makeCell (withDecimals (security.previousClose * 1.05), priceColour);
    const auto lowestPrice = makeCell (withDecimals (security.previousClose * 0.95), priceColour);
    const auto previousClose = makeCell (withDecimals (security.previousClose), textColour);

    // Some rows have a mark: a tick, or a text on a coloured area.
    const auto mark = inventMark (row, textColour, findColour (skin::window::rise));

    // Every third share is being traded. The others are suspended.
    const auto state = makeCell (row % 3 == 0 ? "交易中"_s : "停牌"_s, textColour, CCellBase::dot, priceColour);

    // Sectors are groups to which the share belongs. All of them stand in one cell.
    const auto sectors = std::make_shared<CCellMultiText>();
    for (const auto& sector : { "沪深300"_s, "融资融券"_s, "中字头"_s })
        sectors->cells.push_back (*makeCell (sector, textColour));
    table.store ({ row, security.code, { number, code, name, changeInPercent, price, changeOfPrice, volume, turnover, highestPrice, lowestPrice,
                                         previousClose, mark, state, sectors } });
}

// Fills the rows that have come into sight.
void SampleTable::visibleRangeChanged (int first, int end)
{
    visibleRows = { first, end };
    for (int row = first; row < end; ++row)
        fillRow (row);
}

void SampleTable::updateVisibleRows()
{
    for (int row = visibleRows.getStart(); row < visibleRows.getEnd(); ++row)
    {
        auto& security = securities[(size_t) row];
        const int change = (int) (random() % 3u) - 1;    // up, down or unchanged
        security.price += change * 0.01;
        security.volume += 100;
        fillRow (row);
    }
}

void SampleTable::sortOrderChanged (int columnId, bool descending)
{
    enum { codeColumn = 2, percentageColumn = 4, priceColumn = 5, changeColumn = 6 };
    const auto getValue = [columnId] (const Security& security)
    {
        switch (columnId)
        {
            case codeColumn:       return security.code.getDoubleValue();
            case percentageColumn: return security.price / security.previousClose;
            case priceColumn:      return security.price;
            case changeColumn:     return security.price - security.previousClose;
            default:               return security.volume;
        }
    };
    std::stable_sort (securities.begin(), securities.end(), [&] (const auto& a, const auto& b)
    {
        return descending ? getValue (a) > getValue (b) : getValue (a) < getValue (b);
    });
    table.getView().scrollToRow (0);
    table.getView().requestVisibleRows();
}

// The user has dragged a row to another place.
void SampleTable::rowMoved (int from, int to)
{
    const auto moved = securities[(size_t) from];
    securities.erase (securities.begin() + from);
    securities.insert (securities.begin() + to, moved);
    table.getView().requestVisibleRows();
}
