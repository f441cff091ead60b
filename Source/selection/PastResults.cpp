#include "selection/PastResults.h"

#include <dvex/bxzj.h>
#include <dvex/dvex.h>
#include <dvex/lrcl.h>
#include <dvex/yjsd.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "QZ_Common/Text.h"
#include "constants/ConstantText.h"
#include "constants/Tables.h"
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

constexpr int rowsPerPage = 15, rowsPerBatch = 195, pagesPerBatch = rowsPerBatch / rowsPerPage;
enum { numberColumn = 1, codeColumn, nameColumn, gainColumn, amplitudeColumn, timeColumn };
constexpr int titleHeight = 40, cellMargin = 4, sortArrowRoom = 13, calendarPicture = 59;
const juce::Colour textColour { 0xff333333 }, quietColour { 0xff999999 }, ground { 0xfff0f0f0 },
                   headerGround { 0xffededed }, accent { 0xff169dff }, action { 0xffff6600 };

struct PoolName { StrategyPool pool; ConstantText name; };
constexpr PoolName poolNames[] { { StrategyPool::executives, "高管资金" }, { StrategyPool::seats, "龙虎资金" }, { StrategyPool::mainForce, "主力资金" },
                                 { StrategyPool::research, "基本面-研报" }, { StrategyPool::whiteHorse, "基本面-白马" }, { StrategyPool::forecast, "基本面-预期" },
                                 { StrategyPool::basic, "基本面-基础" }, { StrategyPool::combined, "基本面-综合" }, { StrategyPool::technical, "技术" },
                                 { StrategyPool::funds, "资金" }, { StrategyPool::choice, "精选" }, { StrategyPool::contested, "抢筹股票" } };

// Pools of shares that one kind of funds buys. Each has two conditions, and the server has names for one or both of them.
struct FundsPool { StrategyPool pool; ConstantText firstCondition, secondCondition, nameOfFirst, nameOfSecond, nameOfBoth; };
constexpr FundsPool fundsPools[] { { StrategyPool::executives, "高管连续增持", "高管集中增持", "连续增持", "集中增持", "连续+集中" },
                                   { StrategyPool::seats, "短期高胜率席位最新买入", "中期高胜率席位20天内买入", "短期", "中期", "短期+中期" },
                                   { StrategyPool::mainForce, "主力火速增持", "主力主导增持", "火速增持", "主导增持", "火速+主导" } };

// The name that the server has for a condition of a pool. Only the first and the second condition have another name there.
juce::String nameOfCondition (const FundsPool& pool, const juce::String& condition)
{
    if (pool.firstCondition == condition)
        return pool.nameOfFirst;
    return pool.secondCondition == condition ? pool.nameOfSecond : condition;
}

// The name that the server has for the chosen conditions of a pool.
juce::String nameOfConditions (StrategyPool pool, const juce::StringArray& conditions)
{
    const auto* fundsPool = findRow (fundsPools, &FundsPool::pool, pool);
    if (fundsPool == nullptr)
        return conditions.joinIntoString (",");
    if (conditions.isEmpty())
        return "基础"_s;
    if (conditions.size() == 1)
        return nameOfCondition (*fundsPool, conditions[0]);
    return fundsPool->nameOfBoth;
}

// The server sends the rows of the table in batches, each for several pages. This is the batch with the rows of a page; both count from 1.
constexpr int getBatchOfPage (int page) { return (page - 1) / pagesPerBatch + 1; }
constexpr int getFirstNumberInBatch (int batch) { return (batch - 1) * rowsPerBatch + 1; }

// The place of a page's first row among the rows of its batch.
constexpr int getFirstRowOfPage (int page) { return (page - 1) % pagesPerBatch * rowsPerPage; }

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
    if (columnId == amplitudeColumn)
        return period.amplitudeOrder;
    return PastResultOrder::pickTime;
}

bool hasMarketClosed (const juce::Time& time) { constexpr int closingHour = 15; return time.getHours() >= closingHour; }

struct PastResultsRequest { std::string firstDay, lastDay; PastResultOrder order; bool largestFirst; int batch; };

// Calls a function of the server. Some of these functions first want to know whose results they shall send.
template <typename Function, typename... Source>
void call (Function function, const PastResultsRequest& request, const JsonCallback& callback, const Source&... source)
{
    function (source..., request.firstDay, request.lastDay, request.order, request.largestFirst, callback, request.batch, rowsPerBatch);
}

// Asks the server for past results.
void askServer (const PastResultsSource& source, const PastResultsRequest& request, const JsonCallback& callback)
{
    if (source.indicator.isNotEmpty())
        call (sharePools::getPastResultsOfIndicator, request, callback, urlEncodeToStd (source.indicator));
    else if (source.kind == ListKind::signalCombination)
        call (oneKeyCombinations::getHistoryResult, request, callback, static_cast<oneKeyCombinations::BuiltInCombination> (source.combination));
    else if (source.kind == ListKind::northbound)
        call (northboundFunds::getHistoryResult, request, callback);
    else if (source.kind == ListKind::marginTrading)
        call (marginTradingPool::getHistoryResult, request, callback);
    else if (source.pool == StrategyPool::contested)
        call (sharePools::getPastResultsOfContestedShares, request, callback);
    else
        call (sharePools::getPastResultsOfStrategy, request, callback, *source.pool,
              urlEncodeToStd (nameOfConditions (*source.pool, source.conditions)));
}

// The toolkit calls the order "forwards" in which the largest value comes first.
bool isLargestFirst (const juce::TableHeaderComponent& header) { return header.isSortedForwards(); }

// Whether the server knows the day of a pick. If not, it sends a placeholder of up to three characters.
bool hasDay (const juce::var& pick) { return readText (pick, "currentDates").length() > 3; }

// The arrow beside the title of a sortable column. It tells whether the table is sorted by this column, and in which direction.
juce::Image findSortArrow (int columnFlags)
{
    constexpr int downwardsArrow = 50, upwardsArrow = 51, unsortedArrows = 53;
    if ((columnFlags & juce::TableHeaderComponent::sortedForwards) != 0)
        return findPicture (downwardsArrow);
    if ((columnFlags & juce::TableHeaderComponent::sortedBackwards) != 0)
        return findPicture (upwardsArrow);
    return findPicture (unsortedArrows);
}

class RecordLook : public LookAndFeel_S2
{
public:
    void drawTableHeaderBackground (juce::Graphics& g, juce::TableHeaderComponent&) override { g.fillAll (headerGround); }

    void drawTableHeaderColumn (juce::Graphics& g, juce::TableHeaderComponent&, const juce::String& title, int columnId,
                                int width, int height, bool, bool, int flags) override
    {
        auto area = juce::Rectangle<int> (width, height).reduced (cellMargin, 0);
        const bool isSortable = (flags & juce::TableHeaderComponent::sortable) != 0;
        if (isSortable)
        {
            const auto arrow = findSortArrow (flags);
            const int arrowX = area.removeFromRight (sortArrowRoom).getX() + 3;
            g.drawImageAt (arrow, arrowX, (height - arrow.getHeight()) / 2);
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
      startField ("yyyy-mm-dd"), endField ("yyyy-mm-dd"), calculateButton ("计算"_s),
      question ([this] (const juce::var& answer) { showAnswer (answer); }, [this] { showFailure(); })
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
    header.setSortColumnId (gainColumn, true);           // calls sortOrderChanged a moment later, which makes the first request

    for (auto* label : { &startLabel, &endLabel, &periodLabel })
    {
        label->setFont (font);
        label->setBorderSize ({});
        label->setJustificationType (juce::Justification::centred);
        label->setColour (juce::Label::textColourId, textColour);
        addAndMakeVisible (label);
    }
    for (auto* bar : { &startField, &endField })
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
    periodBox.onChange = [this] { requestFirstPage(); };
    addAndMakeVisible (periodBox);

    pageBar.onPage = [this] (int page) { turnTo (page); };
    addChildComponent (pageBar);
    addChildComponent (emptyNotice);
    questionMark.setMouseCursor (juce::MouseCursor::PointingHandCursor);
    addAndMakeVisible (questionMark);
    setSize (670, 610);
}

CFormulaHistoryRecord::~CFormulaHistoryRecord()
{
    table.setModel (nullptr);
    setLookAndFeel (nullptr);
}

void CFormulaHistoryRecord::resized()
{
    questionMark.setBounds (92, 11, 18, 18);             // beside the title
    auto area = getLocalBounds().reduced (20, 0).withTrimmedTop (53);
    auto fieldArea = area.removeFromTop (30);
    struct Field { juce::Component& component; int width, gapBehind; };
    const Field fields[] { { startLabel, 65, 3 }, { startField, 143, 6 }, { endLabel, 65, 3 }, { endField, 143, 6 },
                           { calculateButton, 48, 6 }, { periodLabel, 65, 3 } };
    for (const auto& [component, width, gapBehind] : fields)
    {
        component.setBounds (fieldArea.removeFromLeft (width));
        fieldArea.removeFromLeft (gapBehind);
    }
    periodBox.setBounds (fieldArea);

    table.setBounds (area.withTrimmedTop (20).withHeight (449));
    emptyNotice.setBounds (table.getBounds().withTrimmedTop (table.getHeaderHeight()));
    pageBar.setBounds (area.withY (table.getBottom() + 15).withHeight (30));
}

// Says whose picks the table shows, such as "由资金池叠加「…」形成".
juce::AttributedString CFormulaHistoryRecord::describeSource() const
{
    juce::AttributedString text;
    text.setJustification (juce::Justification::centredLeft);
    text.setWordWrap (juce::AttributedString::none);
    if (source.conditions.isEmpty())
    {
        text.append ("为您展示区间涨幅统计"_s, font, juce::Colours::black);
        return text;
    }
    const juce::String poolName = findRow (poolNames, &PoolName::pool, *source.pool)->name;
    text.append ("由"_s + poolName + "池叠加"_s, font, juce::Colours::black);
    for (const auto& condition : source.conditions)
        text.append ("「"_s + condition + "」"_s, font, juce::Colour (0xfffa3c3c));
    text.append ("形成"_s, font, juce::Colours::black);
    return text;
}

void CFormulaHistoryRecord::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    g.setColour (juce::Colour (0xfffff2f2));
    g.fillRect (0, 0, getWidth(), titleHeight);

    g.setColour (juce::Colours::black);
    g.setFont (font);
    drawText (g, "历史表现"_s, 20, 0, 80, titleHeight, juce::Justification::centredLeft);

    const auto area = getLocalBounds().withHeight (titleHeight).withLeft (questionMark.getRight() + 10).withTrimmedRight (10).toFloat();
    auto description = describeSource();
    description.setFont (fitFont (font, description.getText(), area.getWidth()));
    description.draw (g, area);
}

void CFormulaHistoryRecord::paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected)
{
    const auto usualGround = row % 2 != 0 ? headerGround : juce::Colours::white;
    g.fillAll (selected ? juce::Colours::white.overlaidWith (accent.withAlpha (0.2f)) : usualGround);
    if (row == hover.getRow())
    {
        g.setColour (accent);
        g.fillRect (0, height - 1, width, 1);
    }
}

// The number of rows on the page that is shown. `rows` also holds other pages, and the last page may have fewer rows than others.
int CFormulaHistoryRecord::getNumRows()
{
    const int rowsFromHere = static_cast<int> (rows.size()) - getFirstRowOfPage (shownPage);
    return juce::jlimit (0, rowsPerPage, rowsFromHere);
}

// A row of the page that is shown. Null: this page has fewer rows.
const CFormulaHistoryRecord::Row* CFormulaHistoryRecord::findRecord (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return nullptr;
    return &rows[static_cast<size_t> (getFirstRowOfPage (shownPage) + row)];
}

// Draws a cell of the table with past results, which shows the shares that were picked on earlier days, and how far
// each rose afterwards.
void CFormulaHistoryRecord::paintCell (juce::Graphics& g, int row, int columnId, int width, int height, bool)
{
    const auto* record = findRecord (row);
    if (record == nullptr)
        return;

    // Codes and the numbers of the rows stand in the middle of their columns, names at the left, all else at the right.
    auto area = juce::Rectangle<int> (width, height);
    auto justification = juce::Justification::centred;
    if (columnId == nameColumn)
    {
        area.removeFromLeft (16);
        justification = juce::Justification::centredLeft;
    }
    else if (columnId == gainColumn || columnId == amplitudeColumn || columnId == timeColumn)
    {
        // The title of the column has an arrow at the right. Numbers end left of it, but times need the whole width.
        const bool needsWholeWidth = columnId == timeColumn;
        area.removeFromRight (needsWholeWidth ? cellMargin : cellMargin + sortArrowRoom);
        justification = juce::Justification::centredRight;
    }
    g.setColour (textColour);
    g.setFont (font);

    // The ids of the columns begin with 1.
    drawText (g, record->texts[columnId - 1], area, justification);
}

// Return or a double click opens the page of the share, and closes this window.
void CFormulaHistoryRecord::returnKeyPressed (int row)
{
    if (const auto* record = findRecord (row))
    {
        openStockMinute ({ .params = { .code = record->code } });
        endDialog (*this, dialogClosed);
    }
}

// The user can ask how shares that were picked on certain days rose afterwards. This limits the first and the last of
// these days, which he chooses in two fields, to about a year.
void CFormulaHistoryRecord::limitDays()
{
    const auto now = dvex::marketTime();
    const auto today = toDay (now), yesterday = today - days (1);
    startField.setDayLimits ({ yesterday - months (12), today });

    // If the first day is chosen already, the last day must be a later one.
    const auto start = startField.getDay();
    const auto earliestEnd = isSet (start) ? start + days (1) : today - months (12);

    // The results of today exist only after the market has closed. `now` is in seconds, the toolkit wants milliseconds.
    const auto latestEnd = hasMarketClosed (juce::Time (now * 1000)) ? today : yesterday;

    // If the first day is latestEnd or later, earliestEnd comes after latestEnd. The field then offers no day at all.
    endField.setDayLimits ({ earliestEnd, latestEnd });
}

// 计算 was clicked: asks for the results of the days in the fields, or tells the user what is wrong with these days.
void CFormulaHistoryRecord::calculate()
{
    const Range range { startField.getDay(), endField.getDay() };
    const auto refuse = [] (const juce::String& reason) { showMessageComponentDialog ({ .heading = reason, .textHeight = 18.0f }); };
    if (! isSet (range.start) || ! isSet (range.end))
        return refuse ("请选择时间段"_s);
    if (range.end < range.start)
        return refuse ("起始日期不能大于结束日期"_s);
    if (range.start < range.end - months (1))
        return refuse ("区间范围最长可选1个月数据"_s);
    requestedDays = range;
    requestFirstPage();
}

// The user has chosen other days, another order or another period. The rows that are here no longer fit.
void CFormulaHistoryRecord::requestFirstPage()
{
    loadedBatch.reset();
    requestPage (1);
}

// The user has chosen another page of the table with past results. Its rows may be here already, as the server sends
// them in batches for several pages.
void CFormulaHistoryRecord::turnTo (int page)
{
    const bool areRowsHere = loadedBatch == getBatchOfPage (page);
    if (! areRowsHere)
        return requestPage (page);

    // An earlier request may still wait for its answer, but the user no longer wants that page.
    question.cancel();
    showPage (page);
}

// Asks the server for a page of past results: shares that were picked on earlier days, and how far each rose afterwards
// (its gain). The server always sends a batch of several pages, in the order that the user has chosen.
void CFormulaHistoryRecord::requestPage (int page)
{
    requestedPage = page;
    pageBar.showCurrentPage (page);

    // If the server fails, it is asked again and again, but the user is told only once.
    isFailureTold = false;

    // The table shows the gains within this period after the pick, and may be sorted by them.
    gainPeriod = static_cast<size_t> (periodBox.getSelectedItemIndex());
    const auto& header = table.getHeader();
    const PastResultsRequest request { .firstDay = toText (requestedDays.start).toStdString(), .lastDay = toText (requestedDays.end).toStdString(),
                                       .order = getOrderFor (header.getSortColumnId(), periods[gainPeriod]),
                                       .largestFirst = isLargestFirst (header), .batch = getBatchOfPage (page) };
    question.ask ([this, request] (const JsonCallback& callback) { askServer (source, request, callback); });
}

// Shows the requested page of past results. The server has sent it in a batch with other pages.
void CFormulaHistoryRecord::showAnswer (const juce::var& answer)
{
    const auto data = answer["data"];
    if (! data.isObject())
        return question.askAgainLater();                 // The server has failed.
    showPeriodInTitles();
    readRows (data);
    loadedBatch = getBatchOfPage (requestedPage);
    showDaysOfAnswer (data);
    showResultCount (readInt (data, "total"));
    showPage (requestedPage);
}

void CFormulaHistoryRecord::showPeriodInTitles()
{
    const juce::String periodName = periods[gainPeriod].name;
    table.getHeader().setColumnName (gainColumn, periodName + "最高涨幅"_s);
    table.getHeader().setColumnName (amplitudeColumn, periodName + "最大振幅"_s);
}

// Offers as many pages as the results need, or tells the user that there are none.
void CFormulaHistoryRecord::showResultCount (int count)
{
    emptyNotice.text = "暂无历史表现"_s;
    emptyNotice.setVisible (rows.empty());
    pageBar.setVisible (! rows.empty());
    pageBar.setPageCount ((count + rowsPerPage - 1) / rowsPerPage);
}

// If the user has left the fields for the days empty, they now show which days the results are from. Further pages are requested for these days.
void CFormulaHistoryRecord::showDaysOfAnswer (const juce::var& data)
{
    if (isSet (startField.getDay()) || isSet (endField.getDay()))
        return;
    startField.setDay (toDay (readText (data, "startTime")));
    endField.setDay (toDay (readText (data, "endTime")));
    requestedDays = { startField.getDay(), endField.getDay() };
}

// Fills the table with the server's answer. Picks without a day are left out, but the others keep their numbers.
void CFormulaHistoryRecord::readRows (const juce::var& data)
{
    rows.clear();
    int number = getFirstNumberInBatch (getBatchOfPage (requestedPage));
    for (const auto& pick : readElements (data, "list"))
    {
        if (hasDay (pick))
            rows.push_back (makeRow (number, pick));
        ++number;
    }
}

// What the columns of the table show of a pick.
CFormulaHistoryRecord::Row CFormulaHistoryRecord::makeRow (int number, const juce::var& pick) const
{
    auto code = readText (pick, "marketCode");
    if (code.isEmpty())
        code = readText (pick, "secCode");
    const auto codeWithoutMarket = code.replace ("SH", "").replace ("SZ", "");

    const auto& period = periods[gainPeriod];
    const auto readPercent = [&pick] (const ConstantText& key) { return formatFixed (readDouble (pick, juce::String (key)), 2) + "%"; };

    constexpr int dayLength = 10, minuteLength = 16;     // "2024-05-10 10:30"
    const bool isMinuteKnown = source.pool == StrategyPool::seats || source.pool == StrategyPool::contested;
    const auto time = readText (pick, "currentDates").substring (0, isMinuteKnown ? minuteLength : dayLength);
    return { { juce::String (number), codeWithoutMarket, findName (code), readPercent (period.gainKey), readPercent (period.amplitudeKey), time },
             code };
}

// Shows a page. Its rows have come from the server before.
void CFormulaHistoryRecord::showPage (int page)
{
    shownPage = page;
    pageBar.showCurrentPage (page);
    table.deselectAllRows();
    table.updateContent();
    table.repaint();
}

// The server hasn't answered, and is asked again until it does. The user is told only once. The rows of the former answer stay.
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

// Opens the window of past results, and waits until the user closes it. The "?" beside the title shows the tip.
void showPastResults (const PastResultsSource& source, const juce::String& title, const juce::String& tip)
{
    CFormulaHistoryRecord record (source);
    record.setTip (tip);
    runComponentInDialog (record, title);
}
