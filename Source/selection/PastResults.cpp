#include "selection/PastResults.h"

#include <dvex/bxzj.h>
#include <dvex/dvex.h>
#include <dvex/lrcl.h>
#include <dvex/yjsd.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
using sharePools::PastResultOrder;
using sharePools::StrategyPool;
using namespace boost::gregorian;

constexpr int rowsPerPage = 15, rowsPerAnswer = 195, pagesPerAnswer = rowsPerAnswer / rowsPerPage;
constexpr int titleHeight = 40;
enum { numberColumn = 1, codeColumn, nameColumn, gainColumn, amplitudeColumn, timeColumn };
constexpr int calendarPicture = 59;
const juce::Colour textColour { 0xff333333 }, quietColour { 0xff999999 }, ground { 0xfff0f0f0 },
                   headerGround { 0xffededed }, accent { 0xff169dff }, action { 0xffff6600 };

// What the server calls the conditions of a kind of funds: the first alone, the second alone, both.
struct FundsPools { StrategyPool type; ConstantText name, firstCondition, first, second, both; };
constexpr FundsPools fundsPools[] { { StrategyPool::executives, "高管资金", "高管连续增持", "连续增持", "集中增持", "连续+集中" },
                                    { StrategyPool::seats, "龙虎资金", "短期高胜率席位最新买入", "短期", "中期", "短期+中期" },
                                    { StrategyPool::mainForce, "主力资金", "主力火速增持", "火速增持", "主导增持", "火速+主导" } };
constexpr ConstantText otherPools[] { "基本面-研报", "基本面-白马", "基本面-预期", "基本面-基础", "基本面-综合", "技术", "资金", "精选", "抢筹股票" };   // from research on

juce::String nameOfPool (StrategyPool fundType)
{
    const auto place = static_cast<size_t> (fundType);
    return place < std::size (fundsPools)                          ? juce::String (fundsPools[place].name)
         : place < std::size (fundsPools) + std::size (otherPools) ? juce::String (otherPools[place - std::size (fundsPools)])
                                                                   : juce::String();
}

juce::String nameOfConditions (StrategyPool fundType, const juce::StringArray& conditions)
{
    if (const auto place = static_cast<size_t> (fundType); place < std::size (fundsPools))
    {
        const auto& pool = fundsPools[place];
        if (conditions.isEmpty())
            return "基础"_s;
        if (conditions.size() > 1)
            return pool.both;
        if (conditions[0] == "综合优选"_s)
            return conditions[0];
        return conditions[0] == juce::String (pool.firstCondition) ? pool.first : pool.second;
    }
    return conditions.joinIntoString (",");
}

// Which answer holds a page; both count from 1.
constexpr int answerWith (int page) { return (page - 1) / pagesPerAnswer + 1; }

PastResultOrder sortFieldFor (int columnId, int period)
{
    constexpr PastResultOrder gains[] { PastResultOrder::gain20, PastResultOrder::gain10, PastResultOrder::gain3 },
                              amplitudes[] { PastResultOrder::amplitude20, PastResultOrder::amplitude10, PastResultOrder::amplitude3 };
    return columnId == gainColumn ? gains[period - 1] : columnId == amplitudeColumn ? amplitudes[period - 1] : PastResultOrder::pickTime;
}

class RecordLook : public LookAndFeel_S2
{
public:
    void drawTableHeaderBackground (juce::Graphics& g, juce::TableHeaderComponent&) override { g.fillAll (headerGround); }

    void drawTableHeaderColumn (juce::Graphics& g, juce::TableHeaderComponent&, const juce::String& title, int columnId,
                                int width, int height, bool, bool, int flags) override
    {
        using Header = juce::TableHeaderComponent;
        auto area = juce::Rectangle<int> (width, height).reduced (4, 0);
        if ((flags & Header::sortable) != 0)
        {
            constexpr int downwards = 50, upwards = 51, unsorted = 53;
            const auto picture = findPicture ((flags & Header::sortedForwards) != 0    ? downwards
                                              : (flags & Header::sortedBackwards) != 0 ? upwards
                                                                                       : unsorted);
            const auto place = area.removeFromRight (13);
            g.setOpacity (1.0f);
            g.drawImageAt (picture, place.getX() + 3, (height - picture.getHeight()) / 2);
        }
        g.setColour (quietColour);
        g.setFont (font);
        drawText (g, title, area, columnId <= nameColumn ? juce::Justification::centred : juce::Justification::centredRight, true);
    }

private:
    const juce::Font font = makeYaHeiFont (17.0f);
};
}

CFormulaHistoryRecord::CFormulaHistoryRecord (const PastResultsSource& itsSource)
    : source (itsSource), look (std::make_unique<RecordLook>()), font (makeYaHeiFont (18.0f)),
      startBar ("yyyy-mm-dd"), endBar ("yyyy-mm-dd"), calculateButton ("计算"_s),
      question ([this] (const juce::var& answer) { take (answer); }, [this] { sayThatItFailed(); })
{
    setLookAndFeel (look.get());

    struct Column { ConstantText title; int width; bool sortable; };
    constexpr Column columns[]
    {
        { "序号", 60, false }, { "代码", 80, false }, { "名称", 100, false },
        { "20日最高涨幅", 118, true }, { "20日最大振幅", 118, true }, { "入选时间", 138, true }
    };
    auto& header = table.getHeader();
    for (int id = 1; const auto& [title, width, sortable] : columns)
        header.addColumn (title, id++, width, width, width,
                          juce::TableHeaderComponent::visible | (sortable ? juce::TableHeaderComponent::sortable : 0));
    header.setPopupMenuActive (false);
    header.setMouseCursor (juce::MouseCursor::PointingHandCursor);
    table.setHeaderHeight (28);
    table.setRowHeight (28);
    table.setColour (juce::ListBox::backgroundColourId, ground);
    table.setModel (this);
    addAndMakeVisible (table);
    header.setSortColumnId (gainColumn, true);           // its callback, a moment later, makes the first request

    for (auto* label : { &startLabel, &endLabel, &periodLabel })
        addLabel (*label);
    for (auto* bar : { &startBar, &endBar })
    {
        bar->setColours (quietColour, juce::Colours::white, quietColour);
        if (const auto picture = findPicture (calendarPicture); picture.isValid())
            bar->setImages (picture, picture);
        bar->onOpening = [this] { limitDays(); };
        addAndMakeVisible (bar);
    }

    calculateButton.setCornerSize (3.0f);
    calculateButton.setFont (font);
    calculateButton.setColour (skin::button::fill, action);
    calculateButton.setColour (skin::button::fillOver, action.darker (0.1f));
    calculateButton.onClick = [this] { calculate(); };
    addAndMakeVisible (calculateButton);

    periodBox.addItemList ({ "20日"_s, "10日"_s, "3日"_s }, 1);
    periodBox.setSelectedId (1, juce::dontSendNotification);
    periodBox.onChange = [this] { request(); };
    addAndMakeVisible (periodBox);

    pages.onPage = [this] (int page)
    {
        if (answerWith (page) == answerOnShow && ! wantsOthers)
        {
            question.cancel();                           // a page asked for before would turn up later
            return showPage (page);
        }
        turnTo (page);
    };
    addChildComponent (pages);
    addChildComponent (nothing);
    tip.setMouseCursor (juce::MouseCursor::PointingHandCursor);
    addAndMakeVisible (tip);
    setSize (670, 610);
}

CFormulaHistoryRecord::~CFormulaHistoryRecord()
{
    table.setModel (nullptr);
    setLookAndFeel (nullptr);
}

void CFormulaHistoryRecord::addLabel (juce::Label& label)
{
    label.setFont (font);
    label.setBorderSize ({});
    label.setJustificationType (juce::Justification::centred);
    label.setColour (juce::Label::textColourId, textColour);
    addAndMakeVisible (label);
}

void CFormulaHistoryRecord::resized()
{
    const int y = 53;
    auto row = juce::Rectangle<int> (20, y, getWidth() - 40, 30);
    constexpr std::pair<int, int> widths[] { { 65, 3 }, { 143, 6 }, { 65, 3 }, { 143, 6 }, { 48, 6 }, { 65, 3 } };      // with the gap behind
    for (size_t i = 0; auto* part : std::initializer_list<juce::Component*> { &startLabel, &startBar, &endLabel, &endBar,
                                                                              &calculateButton, &periodLabel })
    {
        part->setBounds (row.removeFromLeft (widths[i].first));
        row.removeFromLeft (widths[i++].second);
    }
    periodBox.setBounds (row);
    table.setBounds (20, y + 50, getWidth() - 40, 449);
    nothing.setBounds (table.getBounds().withTrimmedTop (table.getHeaderHeight()));
    pages.setBounds (20, table.getBottom() + 15, getWidth() - 40, 30);
    tip.setBounds (92, 11, 18, 18);
}

void CFormulaHistoryRecord::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (0xfffff2f2));
    g.fillRect (0, 0, getWidth(), titleHeight);

    juce::AttributedString text;
    text.setJustification (juce::Justification::centredLeft);
    text.setWordWrap (juce::AttributedString::none);
    if (source.pools.isEmpty())
        text.append ("为您展示区间涨幅统计"_s, font, juce::Colours::black);
    else
    {
        text.append ("由"_s + nameOfPool (source.fundType) + "池叠加"_s, font, juce::Colours::black);
        for (const auto& pool : source.pools)
            text.append ("「"_s + pool + "」"_s, font, juce::Colour (0xfffa3c3c));
        text.append ("形成"_s, font, juce::Colours::black);
    }
    const auto area = juce::Rectangle<int> (tip.getRight() + 10, 0, getWidth() - tip.getRight() - 20, titleHeight).toFloat();
    text.setFont (fitFont (font, text.getText(), area.getWidth()));
    g.setColour (juce::Colours::black);
    g.setFont (font);
    drawText (g, "历史表现"_s, 20, 0, 80, titleHeight, juce::Justification::centredLeft);
    text.draw (g, area);
}

//======================================================================================================================
void CFormulaHistoryRecord::paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected)
{
    g.fillAll (selected ? juce::Colours::white.overlaidWith (accent.withAlpha (0.2f)) : row % 2 != 0 ? headerGround : juce::Colours::white);
    if (row == hover.getRow())
    {
        g.setColour (accent);
        g.fillRect (0, height - 1, width, 1);
    }
}

const CFormulaHistoryRecord::Row* CFormulaHistoryRecord::findRow (int row) const
{
    const auto place = static_cast<size_t> ((shownPage - 1) % pagesPerAnswer * rowsPerPage + row);
    return row >= 0 && row < shownRows && place < rows.size() ? &rows[place] : nullptr;
}

void CFormulaHistoryRecord::paintCell (juce::Graphics& g, int row, int columnId, int width, int height, bool)
{
    const auto* record = findRow (row);
    if (record == nullptr || columnId < numberColumn || columnId > timeColumn)
        return;
    auto area = juce::Rectangle<int> (width, height);
    auto justification = juce::Justification::centred;
    if (columnId == nameColumn)
    {
        area.removeFromLeft (16);
        justification = juce::Justification::centredLeft;
    }
    else if (columnId > nameColumn)
    {
        area.removeFromRight (columnId == timeColumn ? 4 : 17);          // below the title, which leaves room for the arrow
        justification = juce::Justification::centredRight;
    }
    g.setColour (textColour);
    g.setFont (font);
    drawText (g, record->texts[columnId - 1], area, justification, true);
}

void CFormulaHistoryRecord::returnKeyPressed (int row)
{
    if (const auto* record = findRow (row))
    {
        openStockMinute ({ .params = { .code = record->code } });
        endDialog (*this, dialogClosed);
    }
}

void CFormulaHistoryRecord::sortOrderChanged (int, bool) { request(); }

//======================================================================================================================
void CFormulaHistoryRecord::limitDays()
{
    constexpr int closingHour = 15;                      // from then on the day has results, too
    const auto now = dvex::marketTime();
    const auto today = toDay (now), start = startBar.getDay(), lastDay = juce::Time (now * 1000).getHours() >= closingHour ? today : today - days (1);
    startBar.setDayLimits ({ today - days (1) - months (12), today });
    endBar.setDayLimits ({ isSet (start) ? start + days (1) : today - months (12), lastDay });
}

void CFormulaHistoryRecord::calculate()
{
    const Range range { startBar.getDay(), endBar.getDay() };
    const auto refuse = [] (const juce::String& reason) { showMessageComponentDialog ({ .heading = reason, .textHeight = 18.0f }); };
    if (! isSet (range.start) || ! isSet (range.end))
        return refuse ("请选择时间段"_s);
    if (range.end < range.start)
        return refuse ("起始日期不能大于结束日期"_s);
    if (range.start < range.end - months (1))
        return refuse ("区间范围最长可选1个月数据"_s);
    confirmed = range;
    request();
}

void CFormulaHistoryRecord::request()
{
    wantsOthers = true;
    turnTo (1);
}

void CFormulaHistoryRecord::turnTo (int page)
{
    wantedPage = page;
    pages.showCurrentPage (page);                        // at once, so that a click on the page still on show counts, too
    isFailureTold = false;
    askedPeriod = getPeriod();
    const auto& header = table.getHeader();
    question.ask ([itsSource = source,
                   start = toText (confirmed.start).toStdString(), end = toText (confirmed.end).toStdString(),
                   sort = sortFieldFor (header.getSortColumnId(), static_cast<int> (askedPeriod)),
                   forwards = header.isSortedForwards(), part = answerWith (page)] (JsonCallback callback)
    {
        const auto encode = [] (const juce::String& text) { return urlEncode (text).toStdString(); };
        const auto& [indicator, kind, fundType, group, pools] = itsSource;
        if (indicator.isNotEmpty())
            sharePools::getPastResultsOfIndicator (encode (indicator), start, end, sort, forwards, std::move (callback), part, rowsPerAnswer);
        else if (kind == ListKind::oneKey)
            oneKeyCombinations::getHistoryResult (static_cast<oneKeyCombinations::BuiltInCombination> (group), start, end, sort, forwards,
                                                  std::move (callback), part, rowsPerAnswer);
        else if (kind == ListKind::northbound)
            northboundFunds::getHistoryResult (start, end, sort, forwards, std::move (callback), part, rowsPerAnswer);
        else if (kind == ListKind::marginTrading)
            marginTradingPool::getHistoryResult (start, end, sort, forwards, std::move (callback), part, rowsPerAnswer);
        else if (fundType == StrategyPool::contested)
            sharePools::getPastResultsOfContestedShares (start, end, sort, forwards, std::move (callback), part, rowsPerAnswer);
        else
            sharePools::getPastResultsOfStrategy (fundType, encode (nameOfConditions (fundType, pools)), start, end, sort, forwards,
                                                  std::move (callback), part, rowsPerAnswer);
    });
}

void CFormulaHistoryRecord::take (const juce::var& answer)
{
    const auto data = answer["data"];
    if (! data.isObject())
        return question.askAgainLater();

    // The title names the period that the figures belong to.
    struct Keys { ConstantText days, gain, amplitude; };
    constexpr Keys periods[] { { "20日", "zhangfu", "zhenfu" }, { "10日", "zhangfu10", "zhenfu10" }, { "3日", "zhangfu3", "zhenfu3" } };
    const auto& period = periods[static_cast<int> (askedPeriod) - 1];
    table.getHeader().setColumnName (gainColumn, juce::String (period.days) + "最高涨幅"_s);
    table.getHeader().setColumnName (amplitudeColumn, juce::String (period.days) + "最大振幅"_s);

    const bool ofFunds = source.indicator.isEmpty() && source.kind != ListKind::oneKey
                         && source.kind != ListKind::northbound && source.kind != ListKind::marginTrading;
    const bool withMinutes = ofFunds && (source.fundType == StrategyPool::seats || source.fundType == StrategyPool::contested);
    wantsOthers = false;
    answerOnShow = answerWith (wantedPage);
    rows.clear();
    for (int number = (answerOnShow - 1) * rowsPerAnswer; const auto& entry : readElements (data, "list"))
    {
        ++number;
        const auto time = readText (entry, "currentDates");
        if (time.length() <= 3)                          // no date
            continue;
        auto code = readText (entry, "marketCode");
        if (code.isEmpty())
            code = readText (entry, "secCode");
        const auto percent = [&] (const ConstantText& key) { return formatFixed (readDouble (entry, juce::String (key)), 2) + "%"; };
        rows.push_back ({ { juce::String (number), code.replace ("SH", "").replace ("SZ", ""), findName (code),
                            percent (period.gain), percent (period.amplitude),
                            time.substring (0, withMinutes ? 16 : 10) }, code });
    }

    if (! isSet (startBar.getDay()) && ! isSet (endBar.getDay()))
    {
        startBar.setDay (toDay (readText (data, "startTime")));
        endBar.setDay (toDay (readText (data, "endTime")));
        confirmed = { startBar.getDay(), endBar.getDay() };
    }

    nothing.text = "暂无历史表现"_s;
    nothing.setVisible (rows.empty());
    pages.setVisible (! rows.empty());
    pages.setPageCount ((readInt (data, "total") + rowsPerPage - 1) / rowsPerPage);
    showPage (wantedPage);
}

void CFormulaHistoryRecord::showPage (int page)
{
    shownPage = page;
    pages.showCurrentPage (page);
    const int offset = (page - 1) % pagesPerAnswer * rowsPerPage;
    shownRows = juce::jlimit (0, rowsPerPage, static_cast<int> (rows.size()) - offset);
    table.deselectAllRows();
    table.updateContent();
    table.repaint();
}

void CFormulaHistoryRecord::sayThatItFailed()
{
    if (std::exchange (isFailureTold, true))
        return;
    if (! rows.empty())
        return showBubbleOver (*this, getFailureText(), BubbleIcon::warning);
    nothing.text = getFailureText();
    nothing.setVisible (true);
    nothing.repaint();
}

void showPastResults (const PastResultsSource& source, const juce::String& title, const juce::String& tip)
{
    CFormulaHistoryRecord record (source);
    record.setTip (tip);
    runComponentInDialog (record, title);
}
