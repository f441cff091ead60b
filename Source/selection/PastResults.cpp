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

// Pools of shares that one kind of funds buys. Each has two conditions, and the server has names for the pool narrowed by one or both of them.
struct FundsPools { StrategyPool type; ConstantText name, firstCondition, narrowedByFirst, narrowedBySecond, narrowedByBoth; };
constexpr FundsPools fundsPools[] { { StrategyPool::executives, "高管资金", "高管连续增持", "连续增持", "集中增持", "连续+集中" },
                                    { StrategyPool::seats, "龙虎资金", "短期高胜率席位最新买入", "短期", "中期", "短期+中期" },
                                    { StrategyPool::mainForce, "主力资金", "主力火速增持", "火速增持", "主导增持", "火速+主导" } };
constexpr ConstantText otherPools[] { "基本面-研报", "基本面-白马", "基本面-预期", "基本面-基础", "基本面-综合", "技术", "资金", "精选", "抢筹股票" };   // from research on

// The name of a pool as users read it. The table of pools of funds and that of other pools together have the order of StrategyPool.
juce::String nameOfPool (StrategyPool fundType)
{
    const auto place = static_cast<size_t> (fundType);
    if (place < std::size (fundsPools))
        return fundsPools[place].name;
    const auto otherPlace = place - std::size (fundsPools);
    return otherPlace < std::size (otherPools) ? juce::String (otherPools[otherPlace]) : juce::String();
}

// The conditions of a pool as the server wants them: as a list, or for pools of funds as the name that their combination has there.
juce::String nameOfConditions (StrategyPool fundType, const juce::StringArray& conditions)
{
    const auto place = static_cast<size_t> (fundType);
    const bool isPoolOfFunds = place < std::size (fundsPools);
    if (! isPoolOfFunds)
        return conditions.joinIntoString (",");

    const auto& pool = fundsPools[place];
    if (conditions.isEmpty())
        return "基础"_s;
    if (conditions.size() > 1)
        return pool.narrowedByBoth;
    const auto& condition = conditions[0];
    if (condition == "综合优选"_s)                       // the server's own choice of conditions
        return condition;
    return condition == juce::String (pool.firstCondition) ? pool.narrowedByFirst : pool.narrowedBySecond;
}

// The server sends the rows of several pages in one answer. This is the number of the answer that holds a page; both count from 1.
constexpr int answerWithPage (int page) { return (page - 1) / pagesPerAnswer + 1; }

// The place of a page's first row among the rows of its answer.
constexpr int firstRowInAnswer (int page) { return (page - 1) % pagesPerAnswer * rowsPerPage; }

// The days after a pick, in the order of the list 涨幅统计; and what the server calls the highest gain and the amplitude within them.
struct Period { ConstantText name, gainKey, amplitudeKey; PastResultOrder gainOrder, amplitudeOrder; };
constexpr Period periods[] { { "20日", "zhangfu", "zhenfu", PastResultOrder::gain20, PastResultOrder::amplitude20 },
                             { "10日", "zhangfu10", "zhenfu10", PastResultOrder::gain10, PastResultOrder::amplitude10 },
                             { "3日", "zhangfu3", "zhenfu3", PastResultOrder::gain3, PastResultOrder::amplitude3 } };

// The order that the server is asked for when the table is sorted by a column.
PastResultOrder getOrderFor (int columnId, const Period& period)
{
    if (columnId == gainColumn)
        return period.gainOrder;
    return columnId == amplitudeColumn ? period.amplitudeOrder : PastResultOrder::pickTime;
}

// The server tells the minute of a pick for the pools `seats` and `contested`, and only the day for all others.
bool isMinuteOfPickKnown (const PastResultsSource& source)
{
    const bool isStrategyPool = source.indicator.isEmpty() && source.kind != ListKind::signalCombination
                                && source.kind != ListKind::northbound && source.kind != ListKind::marginTrading;
    return isStrategyPool && (source.fundType == StrategyPool::seats || source.fundType == StrategyPool::contested);
}

struct PastResultsQuestion { std::string firstDay, lastDay; PastResultOrder order; bool largestFirst; int answerNumber; };

// Asks the server for past results. Each source of picks has a function of its own there.
void askServer (const PastResultsSource& source, const PastResultsQuestion& asked, JsonCallback callback)
{
    const auto encode = [] (const juce::String& text) { return urlEncode (text).toStdString(); };
    const auto& [firstDay, lastDay, order, largestFirst, answerNumber] = asked;
    if (source.indicator.isNotEmpty())
        sharePools::getPastResultsOfIndicator (encode (source.indicator), firstDay, lastDay, order, largestFirst,
                                               std::move (callback), answerNumber, rowsPerAnswer);
    else if (source.kind == ListKind::signalCombination)
        oneKeyCombinations::getHistoryResult (static_cast<oneKeyCombinations::BuiltInCombination> (source.group), firstDay, lastDay, order,
                                              largestFirst, std::move (callback), answerNumber, rowsPerAnswer);
    else if (source.kind == ListKind::northbound)
        northboundFunds::getHistoryResult (firstDay, lastDay, order, largestFirst, std::move (callback), answerNumber, rowsPerAnswer);
    else if (source.kind == ListKind::marginTrading)
        marginTradingPool::getHistoryResult (firstDay, lastDay, order, largestFirst, std::move (callback), answerNumber, rowsPerAnswer);
    else if (source.fundType == StrategyPool::contested)
        sharePools::getPastResultsOfContestedShares (firstDay, lastDay, order, largestFirst, std::move (callback), answerNumber, rowsPerAnswer);
    else
        sharePools::getPastResultsOfStrategy (source.fundType, encode (nameOfConditions (source.fundType, source.pools)), firstDay, lastDay, order,
                                              largestFirst, std::move (callback), answerNumber, rowsPerAnswer);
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
            constexpr int downwardsArrow = 50, upwardsArrow = 51, unsortedArrows = 53;
            int arrow = unsortedArrows;
            if ((flags & Header::sortedForwards) != 0)
                arrow = downwardsArrow;
            else if ((flags & Header::sortedBackwards) != 0)
                arrow = upwardsArrow;
            const auto picture = findPicture (arrow);
            const auto arrowArea = area.removeFromRight (13);
            g.setOpacity (1.0f);
            g.drawImageAt (picture, arrowArea.getX() + 3, (height - picture.getHeight()) / 2);
        }
        g.setColour (quietColour);
        g.setFont (font);
        drawText (g, title, area, columnId <= nameColumn ? juce::Justification::centred : juce::Justification::centredRight, true);
    }

private:
    const juce::Font font = makeYaHeiFont (17.0f);
};
}

// The window 历史表现: which shares were picked on which day, and how far each rose afterwards.
CFormulaHistoryRecord::CFormulaHistoryRecord (const PastResultsSource& itsSource)
    : source (itsSource), look (std::make_unique<RecordLook>()), font (makeYaHeiFont (18.0f)),
      startBar ("yyyy-mm-dd"), endBar ("yyyy-mm-dd"), calculateButton ("计算"_s),
      question ([this] (const juce::var& answer) { take (answer); }, [this] { showFailure(); })
{
    setLookAndFeel (look.get());

    struct Column { int id; ConstantText title; int width; bool isSortable; };
    constexpr Column columns[]
    {
        { numberColumn, "序号", 60, false }, { codeColumn, "代码", 80, false }, { nameColumn, "名称", 100, false },
        { gainColumn, "20日最高涨幅", 118, true }, { amplitudeColumn, "20日最大振幅", 118, true }, { timeColumn, "入选时间", 138, true }
    };
    auto& header = table.getHeader();
    for (const auto& [id, title, width, isSortable] : columns)
        header.addColumn (title, id, width, width, width,
                          juce::TableHeaderComponent::visible | (isSortable ? juce::TableHeaderComponent::sortable : 0));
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
    calculateButton.setColour (skin::button::fillHover, action.darker (0.1f));
    calculateButton.onClick = [this] { calculate(); };
    addAndMakeVisible (calculateButton);

    for (const auto& period : periods)
        periodBox.addItem (period.name, periodBox.getNumItems() + 1);
    periodBox.setSelectedItemIndex (0, juce::dontSendNotification);
    periodBox.onChange = [this] { requestAnew(); };
    addAndMakeVisible (periodBox);

    pages.onPage = [this] (int page) { turnTo (page); };
    addChildComponent (pages);
    addChildComponent (emptyNotice);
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
    struct Field { juce::Component& component; int width, gapBehind; };
    const Field fields[] { { startLabel, 65, 3 }, { startBar, 143, 6 }, { endLabel, 65, 3 }, { endBar, 143, 6 },
                           { calculateButton, 48, 6 }, { periodLabel, 65, 3 } };
    for (const auto& [component, width, gapBehind] : fields)
    {
        component.setBounds (row.removeFromLeft (width));
        row.removeFromLeft (gapBehind);
    }
    periodBox.setBounds (row);
    table.setBounds (20, y + 50, getWidth() - 40, 449);
    emptyNotice.setBounds (table.getBounds().withTrimmedTop (table.getHeaderHeight()));
    pages.setBounds (20, table.getBottom() + 15, getWidth() - 40, 30);
    tip.setBounds (92, 11, 18, 18);
}

// Above the table stands what the shares were picked by: "由资金池叠加「…」形成".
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
    const auto usualGround = row % 2 != 0 ? headerGround : juce::Colours::white;
    g.fillAll (selected ? juce::Colours::white.overlaidWith (accent.withAlpha (0.2f)) : usualGround);
    const bool isUnderMouse = row == hover.getRow();
    if (isUnderMouse)
    {
        g.setColour (accent);
        g.fillRect (0, height - 1, width, 1);
    }
}

// A row of the page on show; null: the page has fewer rows.
const CFormulaHistoryRecord::Row* CFormulaHistoryRecord::findRow (int row) const
{
    if (row < 0 || row >= shownRows)
        return nullptr;
    const auto place = static_cast<size_t> (firstRowInAnswer (shownPage) + row);
    return place < rows.size() ? &rows[place] : nullptr;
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

// Return or a double click opens the page of the share, and closes this window.
void CFormulaHistoryRecord::returnKeyPressed (int row)
{
    if (const auto* record = findRow (row))
    {
        openStockMinute ({ .params = { .code = record->code } });
        endDialog (*this, dialogClosed);
    }
}

// A calendar is about to open: says which days can be chosen there. Results go back a year. Those of today are known from the close on.
void CFormulaHistoryRecord::limitDays()
{
    constexpr int closingHour = 15;
    const auto now = dvex::marketTime();
    const auto today = toDay (now), yesterday = today - days (1);
    startBar.setDayLimits ({ yesterday - months (12), today });

    const auto start = startBar.getDay();
    const auto earliestEnd = isSet (start) ? start + days (1) : today - months (12);
    const bool hasMarketClosed = juce::Time (now * 1000).getHours() >= closingHour;
    endBar.setDayLimits ({ earliestEnd, hasMarketClosed ? today : yesterday });
}

// 计算 was clicked: asks for the results of the days in the fields, or tells the user what is wrong with these days.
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
    confirmedDays = range;
    requestAnew();
}

// The user has chosen other days, another order or another period: all rows of the table are replaced.
void CFormulaHistoryRecord::requestAnew()
{
    areRowsOutdated = true;
    requestPage (1);
}

// The user has chosen another page. Its rows may be here already, as the server sends those of several pages at once.
void CFormulaHistoryRecord::turnTo (int page)
{
    const bool hasRowsOfPage = answerWithPage (page) == shownAnswer && ! areRowsOutdated;
    if (! hasRowsOfPage)
        return requestPage (page);
    question.cancel();                                   // its answer would bring up the page that the user wanted before
    showPage (page);
}

// Asks the server for the rows of a page.
void CFormulaHistoryRecord::requestPage (int page)
{
    wantedPage = page;
    pages.showCurrentPage (page);                        // at once: then the user can still click the number of the former page to go back
    isFailureTold = false;
    askedPeriod = static_cast<size_t> (periodBox.getSelectedItemIndex());
    const auto& header = table.getHeader();
    const bool largestFirst = header.isSortedForwards();
    const PastResultsQuestion asked { toText (confirmedDays.start).toStdString(), toText (confirmedDays.end).toStdString(),
                                      getOrderFor (header.getSortColumnId(), periods[askedPeriod]), largestFirst, answerWithPage (page) };
    question.ask ([itsSource = source, asked] (JsonCallback callback) { askServer (itsSource, asked, std::move (callback)); });
}

// The server has sent past results: the page that the user wants is shown.
void CFormulaHistoryRecord::take (const juce::var& answer)
{
    const auto data = answer["data"];
    if (! data.isObject())
        return question.askAgainLater();

    const juce::String periodName = periods[askedPeriod].name;
    table.getHeader().setColumnName (gainColumn, periodName + "最高涨幅"_s);
    table.getHeader().setColumnName (amplitudeColumn, periodName + "最大振幅"_s);
    areRowsOutdated = false;
    shownAnswer = answerWithPage (wantedPage);
    readRows (data);

    // Until the user chooses days, the server does, and the fields show them.
    const bool hasUserChosenDays = isSet (startBar.getDay()) || isSet (endBar.getDay());
    if (! hasUserChosenDays)
    {
        startBar.setDay (toDay (readText (data, "startTime")));
        endBar.setDay (toDay (readText (data, "endTime")));
        confirmedDays = { startBar.getDay(), endBar.getDay() };
    }

    emptyNotice.text = "暂无历史表现"_s;
    emptyNotice.setVisible (rows.empty());
    pages.setVisible (! rows.empty());
    pages.setPageCount ((readInt (data, "total") + rowsPerPage - 1) / rowsPerPage);
    showPage (wantedPage);
}

// Makes the texts of the table from the picks in the server's answer. Picks without a date are left out.
void CFormulaHistoryRecord::readRows (const juce::var& data)
{
    const auto& period = periods[askedPeriod];
    constexpr int dayLength = 10, minuteLength = 16, longestPlaceholder = 3;     // "2024-05-10 10:30"
    const int timeLength = isMinuteOfPickKnown (source) ? minuteLength : dayLength;
    rows.clear();
    int number = (shownAnswer - 1) * rowsPerAnswer;
    for (const auto& pick : readElements (data, "list"))
    {
        ++number;
        const auto time = readText (pick, "currentDates");
        const bool hasDate = time.length() > longestPlaceholder;
        if (! hasDate)
            continue;
        auto code = readText (pick, "marketCode");
        if (code.isEmpty())
            code = readText (pick, "secCode");
        const auto percent = [&] (const ConstantText& key) { return formatFixed (readDouble (pick, juce::String (key)), 2) + "%"; };
        rows.push_back ({ { juce::String (number), code.replace ("SH", "").replace ("SZ", ""), findName (code),
                            percent (period.gainKey), percent (period.amplitudeKey), time.substring (0, timeLength) }, code });
    }
}

// Shows a page whose rows are here.
void CFormulaHistoryRecord::showPage (int page)
{
    shownPage = page;
    pages.showCurrentPage (page);
    const int rowsFromHere = static_cast<int> (rows.size()) - firstRowInAnswer (page);
    shownRows = juce::jlimit (0, rowsPerPage, rowsFromHere);
    table.deselectAllRows();
    table.updateContent();
    table.repaint();
}

// The question is repeated until the server answers, but the user is told of the failure only once. Former rows stay below the message.
void CFormulaHistoryRecord::showFailure()
{
    if (isFailureTold)
        return;
    isFailureTold = true;
    if (! rows.empty())
        return showBubbleOver (*this, getFailureText(), BubbleIcon::warning);
    emptyNotice.text = getFailureText();
    emptyNotice.setVisible (true);
    emptyNotice.repaint();
}

// Opens the window of past results, and waits until the user closes it. The tip is what its "?" explains.
void showPastResults (const PastResultsSource& source, const juce::String& title, const juce::String& tip)
{
    CFormulaHistoryRecord record (source);
    record.setTip (tip);
    runComponentInDialog (record, title);
}
