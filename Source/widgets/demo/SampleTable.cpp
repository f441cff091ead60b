#include "widgets/demo/SampleTable.h"

#include "widgets/SkinColourIds.h"

namespace
{
constexpr int left = juce::Justification::centredLeft;

const std::vector<stTableColumn>& getSampleColumns()
{
    static const std::vector<stTableColumn> columns {
        { .key = "XuHao", .title = "序号"_s, .width = 50, .flags = 1 },
        { .key = "DaiMa", .title = "代码"_s, .width = 80, .justification = left },
        { .key = "MingCheng", .title = "名称"_s, .width = 100, .justification = left },
        { .key = "ZhangFu", .title = "涨幅%"_s, .width = 80 },
        { .key = "ZuiXin", .title = "最新"_s, .width = 80, .markChanges = true },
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
}

SampleTable::SampleTable()
{
    static const juce::String syllables = "东方华夏长江南海北辰金石远山清河明珠天元"_s, endings = "科技股份银行能源电子医药"_s;
    const auto pick = [this] (int count) { return (int) (random() % (unsigned) count); };
    for (int i = 0; i < numSecurities; ++i)
    {
        const int first = pick (syllables.length()), second = pick (syllables.length()), ending = 2 * pick (endings.length() / 2);
        const double close = 3.0 + pick (9000) / 100.0;
        securities.push_back ({ juce::String (600000 + i),
                                syllables.substring (first, first + 1) + syllables.substring (second, second + 1)
                                    + endings.substring (ending, ending + 2),
                                close * (0.95 + pick (100) / 1000.0), close, 1000.0 * (1 + pick (100000)) });
    }

    addAndMakeVisible (table);
    table.getView().setColumns (getSampleColumns());
    table.getView().setScrollBarMode (3);
    table.getView().setRowDragEnabled (true);
    table.setRowCount (numSecurities);
}

void SampleTable::resized()
{
    table.setBounds (getLocalBounds());
}

void SampleTable::storeRow (int row)
{
    const auto& security = securities[(size_t) row];
    const double change = security.price - security.previousClose;
    const auto text = findColour (skin::list::text), name = findColour (skin::list::name), amount = findColour (skin::list::amount);
    const auto price = findColour (change > 0 ? skin::window::rise : change < 0 ? skin::window::fall : skin::window::flat);

    auto blocks = std::make_shared<CCellMultiText>();
    for (const auto& block : { "沪深300"_s, "融资融券"_s, "中字头"_s })
    {
        CCellBase cell;
        cell.text = block;
        cell.textColour = text;
        blocks->cells.push_back (cell);
    }

    const bool marked = row % 7 == 0;
    table.store ({ row, security.code, {
        makeCell (juce::String (row + 1), text), makeCell (security.code, name), makeCell (security.name, name),
        makeCell (withDecimals (change / security.previousClose * 100.0), price),
        makeCell (withDecimals (security.price), price), makeCell (withDecimals (change), price),
        makeCell (juce::String (juce::roundToInt (security.volume)), amount),
        makeCell (withDecimals (security.volume * security.price / 1e8) + "亿"_s, amount),
        makeCell (withDecimals (security.previousClose * 1.05), price),
        makeCell (withDecimals (security.previousClose * 0.95), price),
        makeCell (withDecimals (security.previousClose), text),
        marked ? makeCell ("涨停"_s, juce::Colours::white, CCellBase::tag, findColour (skin::window::rise))
               : makeCell ({}, text, row % 5 == 0 ? CCellBase::tick : CCellBase::none),
        makeCell (row % 3 == 0 ? "交易中"_s : "停牌"_s, text, CCellBase::dot, price), blocks } });
}

void SampleTable::visibleRangeChanged (int first, int end)
{
    visible = { first, end };
    for (int row = first; row < end; ++row)
        storeRow (row);
}

void SampleTable::updateVisibleRows()
{
    for (int row = visible.getStart(); row < visible.getEnd(); ++row)
    {
        auto& security = securities[(size_t) row];
        security.price += ((int) (random() % 3u) - 1) * 0.01;
        security.volume += 100;
        storeRow (row);
    }
}

void SampleTable::sortOrderChanged (int columnId, bool descending)
{
    enum { code = 2, percentage = 4, price = 5, change = 6 };            // columns
    const auto value = [columnId] (const Security& security)
    {
        return columnId == code       ? security.code.getDoubleValue()
             : columnId == percentage ? security.price / security.previousClose
             : columnId == price      ? security.price
             : columnId == change     ? security.price - security.previousClose
                                      : security.volume;
    };
    std::stable_sort (securities.begin(), securities.end(), [&] (const auto& a, const auto& b)
    {
        return descending ? value (a) > value (b) : value (a) < value (b);
    });
    table.getView().scrollToRow (0);
    table.getView().requestVisibleRows();
}

void SampleTable::rowMoved (int from, int to)
{
    auto moved = securities[(size_t) from];
    securities.erase (securities.begin() + from);
    securities.insert (securities.begin() + to, moved);
    table.getView().requestVisibleRows();
}
