#include "capital/PositionPage.h"

#include "QZ_Common/Json.h"
#include "constants/Labels.h"
#include "constants/Literals.h"
#include "widgets/Calendar.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int numDays = 66, titleHeight = 25, dateHeight = 15, analysisHeight = 210, leastContentHeight = 602, leastContentWidth = 859;
const juce::Colour greyText (0xff999999);
int getTopOfDates (int heightOfCrossHair) { return heightOfCrossHair * 5 / 7 - dateHeight; }   // The advice stands below the dates.

// The page is white in both skins, so its chart has colours of its own.
juce::Colour positionChartColour (int colourId)
{
    using namespace skin::kline;
    switch (colourId)
    {
        case risingCandle:      return juce::Colour (0xffff4141);
        case fallingCandle:     return juce::Colour (0xff379637);
        case afterHoursRising:  return juce::Colour (0xffffa726);
        case afterHoursFalling: return juce::Colour (0xff5aa0f0);
        case grid:              return greyText.withAlpha (0.4f);
        case timeTick:
        case axisText:
        case labelText:         return greyText;
        case extremeText:
        case legendCaption:     return juce::Colour (0xff333333);
        case labelFill:         return juce::Colours::white;
        default:                return juce::Colours::black;
    }
}
}

// In words, how many tenths of one's capital to hold in shares: from "空仓" (none) over "五成仓" (half) to "满仓" (all).
juce::String describePosition (int tenths)
{
    constexpr const char* words[] { "空仓", "一成仓", "二成仓", "三成仓", "四成仓", "五成仓", "六成仓", "七成仓", "八成仓", "九成仓", "满仓" };
    return juce::isPositiveAndBelow (tenths, (int) std::size (words)) ? juce::String::fromUTF8 (words[tenths]) : juce::String();
}

//======================================================================================================================
class Position_K::Position_Block final : public juce::Component
{
public:
    explicit Position_Block (Position_K& chartOwner) : owner (chartOwner) { setInterceptsMouseClicks (false, false); }

    // Cells under the candles show how much of one's capital to invest in shares, as advised on each day (仓位控制).
    void paint (juce::Graphics& g) override
    {
        auto area = getLocalBounds();
        g.setFont (makeYaHeiFont (16.0f));
        g.setColour (juce::Colour (0xff333333));
        drawText (g, "仓位控制"_s, area.removeFromTop (30), juce::Justification::centredLeft, false);
        drawScaleBehindCells (g, area);
        drawCells (g, area);
    }

private:
    static constexpr int rows = 9, gapBetweenRows = 1;
    static float getCellHeight (juce::Rectangle<int> area) { return (float) (area.getHeight() - (rows - 1) * gapBetweenRows) / rows; }

    // Each row of cells is a tenth of one's capital, from the bottom up. Dashed lines mark one, five and nine tenths, with their names at the right.
    void drawScaleBehindCells (juce::Graphics& g, juce::Rectangle<int> area) const
    {
        constexpr int textHeight = 18, dashLength = 3, dashAndGap = 7;
        const int endOfLine = owner.chart.getChartArea().getRight(), textX = endOfLine + 3;
        const float rowHeight = getCellHeight (area) + gapBetweenRows;
        for (const int tenths : { 1, 5, 9 })
        {
            const int y = area.getY() + (int) ((float) (rows - tenths) * rowHeight);
            g.setColour (greyText);
            const juce::Rectangle<int> textArea (textX, y - textHeight / 2, getWidth() - textX, textHeight);
            drawText (g, describePosition (tenths), textArea, juce::Justification::centredLeft, false);
            g.setColour (juce::Colours::black.withAlpha (0.1f));
            for (int x = 0; x < endOfLine; x += dashAndGap)
                g.fillRect (x, y, dashLength, 1);
        }
    }

    // Under each candle, a column of cells shows the advice of its day: from the bottom up, a red cell for each tenth of one's capital to invest.
    void drawCells (juce::Graphics& g, juce::Rectangle<int> area) const
    {
        const float cellHeight = getCellHeight (area);
        const auto& candles = owner.chart.getCandleView();
        juce::RectangleList<float> emptyCells, filledCells;
        for (int candle = 0; candle < (int) candles.getBars().size(); ++candle)
        {
            const auto* advice = owner.data.findRecord (owner.getTime (candle));
            if (advice == nullptr)
                continue;
            const auto column = candles.getSlots().getPixels (candle) + owner.chart.getChartArea().getX();
            for (int row = 0; row < rows; ++row)
            {
                const int tenths = rows - row;           // Row 0 is at the top.
                auto& cells = tenths <= advice->weightScore ? filledCells : emptyCells;
                const float top = (float) area.getY() + (float) row * (cellHeight + gapBetweenRows);
                cells.addWithoutMerging ({ (float) column.getStart(), top, (float) column.getLength(), cellHeight });
            }
        }
        g.setColour (juce::Colours::red.withAlpha (0.05f));
        g.fillRectList (emptyCells);
        g.setColour (juce::Colours::red);
        g.fillRectList (filledCells);
    }

    Position_K& owner;
};

//======================================================================================================================
// The candles of the Shanghai index. Under each candle stands what was advised on its day.
Position_K::Position_K (PositionData& positionData) : data (positionData), adviceCells (std::make_unique<Position_Block> (*this))
{
    chart.colourProvider = positionChartColour;
    chart.createChildren();
    chart.getPriceAxis().prefersWholeNumbers = true;
    chart.setVisibleBarCount (numDays);
    chartChanges = chart.getData().changed.subscribe ([this] (int event) { chart.relayout (event); repaint(); });
    chart.setStockPeriod ("SH000001", dayBars);
    historyChanges = positionData.historyChanged.subscribe ([this] { repaint(); });
    addAndMakeVisible (chart);
    addAndMakeVisible (*adviceCells);
    addChildComponent (crossHair);
    crossHairLabel.colourProvider = positionChartColour;
    crossHair.setColour (skin::kline::crossHair, juce::Colour (0xff505050));
    crossHair.addChildComponent (crossHairLabel);
    setWantsKeyboardFocus (true);
}

Position_K::~Position_K() = default;

// The day of the candle with this number, counted from the left edge of the chart. The result is 0 if there is no such candle.
int64_t Position_K::getTime (int candle) const
{
    const auto& bars = chart.getData();
    return candle >= 0 ? bars.getBarTime (bars.getFirstIndex() + candle) : 0;
}

// The day of a candle and the advice of that day: "2024-05-10 五成仓". On some days there was no advice.
juce::String Position_K::describeCandle (int candle) const
{
    const auto time = getTime (candle);
    const auto day = toText (toDay (time));
    const auto* advice = data.findRecord (time);
    return advice != nullptr ? day + " " + describePosition (advice->weightScore) : day;
}

// The title, and below the candles the days of the first and the last one.
void Position_K::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    drawPositionTitle (g, "历史仓位回顾"_s, 0);
    const auto& bars = chart.getData();
    const auto firstDay = toDay (bars.getBarTime (bars.getFirstIndex())), lastDay = toDay (bars.getBarTime (bars.getLastIndex()));
    g.setColour (greyText);
    g.setFont (makeYaHeiFont (14.0f));
    drawText (g, toText (firstDay), dateArea, juce::Justification::centredLeft, false);
    drawText (g, toText (lastDay), dateArea, juce::Justification::centredRight, false);
}

void Position_K::paintOverChildren (juce::Graphics& g)
{
    if (chart.getData().hasFailed() || data.lacksHistory())
        drawFailure (g, chart.getBounds(), greyText);
}

// From top to bottom: the title, the candles with their price axis, the line with their days, and the advice.
void Position_K::resized()
{
    const auto content = getLocalBounds().reduced (30, 0).withTrimmedTop (titleHeight).withTrimmedBottom (5);
    auto area = content;
    adviceCells->setBounds (area.removeFromBottom (area.getHeight() * 2 / 7));
    dateArea = area.removeFromBottom (dateHeight);
    chart.setBounds (area);
    const int widthOfCandles = chart.getChartArea().getRight();
    dateArea.setWidth (widthOfCandles);
    crossHair.setBounds (content.withWidth (widthOfCandles));
}

// In a chart of prices, a cross-hair (two crossing lines) follows the mouse. Labels show the price and the day there.
void Position_K::moveCrossHair (juce::Point<int> mousePosition)
{
    showPriceAndDayAt (chart.getLocalPoint (this, mousePosition));
    const auto placeInCrossHair = crossHair.getLocalPoint (this, mousePosition).toFloat();
    crossHair.setPosition (placeInCrossHair);
    moveDayLabelBelow (placeInCrossHair);
}

// Writes the price on the price axis, and the day into its label.
void Position_K::showPriceAndDayAt (juce::Point<int> placeInChart)
{
    chart.getPriceAxis().showCursorValueAt (placeInChart.toFloat());
    crossHairLabel.setText (describeCandle (chart.indexAtX (placeInChart.x)));
}

// Places the label with the day below the mouse, in the row of dates.
void Position_K::moveDayLabelBelow (juce::Point<float> mousePosition)
{
    // This shows the label and moves it to the left or right, but not up or down.
    crossHairLabel.setPosition (mousePosition);
    crossHairLabel.setTopLeftPosition (crossHairLabel.getX(), getTopOfDates (crossHair.getHeight()));
}

// Hides the cross-hair. Returns false if it was hidden already.
bool Position_K::hideCursor()
{
    if (! crossHair.isVisible())
        return false;
    crossHair.setVisible (false);
    chart.getPriceAxis().hideCursorValue();
    return true;
}

void Position_K::mouseMove (const juce::MouseEvent& event)
{
    if (crossHair.isVisible())
        moveCrossHair (event.getPosition());
}

// A click beside the chart hides the cross-hair.
void Position_K::mouseDown (const juce::MouseEvent& event)
{
    const auto chartWithAdvice = chart.getBounds().getUnion (adviceCells->getBounds());
    if (event.mods.isLeftButtonDown() && ! chartWithAdvice.contains (event.getPosition()))
        hideCursor();
}

// A chart of prices has a bar for each day, called a candle. A double click on a candle shows the cross-hair (two lines
// that cross at the mouse), or hides it.
void Position_K::mouseDoubleClick (const juce::MouseEvent& event)
{
    const auto placeInChart = chart.getLocalPoint (this, event.getPosition());
    const auto placeAmongCandles = (placeInChart - chart.getChartArea().getPosition()).toFloat();

    // To the right of the last candle, indexAt() returns -1.
    const int candle = chart.getCandleView().indexAt (placeAmongCandles.x);
    const bool isOnCandle = chart.getLocalBounds().contains (placeInChart) && candle >= 0;

    // If the user clicks three times, the toolkit reports the third click as another double click. It is ignored.
    if (! event.mods.isLeftButtonDown() || ! isOnCandle || isThirdClick (event))
        return;
    const bool wasVisible = hideCursor();
    if (wasVisible)
        return;

    // With the keyboard, this chart gets the Escape key, which also hides the cross-hair.
    crossHair.setVisible (true);
    crossHair.toFront (false);
    grabKeyboardFocus();
    moveCrossHair (event.getPosition());
}

bool Position_K::keyPressed (const juce::KeyPress& key) { return key == juce::KeyPress::escapeKey && hideCursor(); }
void Position_K::focusLost (FocusChangeType) { hideCursor(); }

//======================================================================================================================
// The page: a banner with the latest advice, and below it the reasons and the history, which can be scrolled.
PositionControl::PositionControl (const PanelContext& context) : BaseComponent (context)
{
    scrolledContent.addAndMakeVisible (analysis);
    scrolledContent.addAndMakeVisible (history);
    viewport.setViewedComponent (&scrolledContent, false);
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (13);
    viewport.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
    addAndMakeVisible (banner);
    addAndMakeVisible (viewport);
    scrollPositionToRestore = readInt (getStateToRestore(), "Place");
}

// How far the page is scrolled, so that it looks the same when the user comes back.
juce::var PositionControl::getPageState() const { return makeObject ({ { "Place", viewport.getViewPositionY() } }); }

void PositionControl::paint (juce::Graphics& g) { g.fillAll (juce::Colour (0xfff0f0f0)); }

// Places the banner, and below it the content that can be scrolled.
void PositionControl::resized()
{
    auto area = getLocalBounds();
    banner.setBounds (area.removeFromTop (PositionDiaplay::getPreferredHeight()));
    const int sideMargin = area.getWidth() / 8;
    const int width = std::max (area.getWidth() - 2 * sideMargin, leastContentWidth);
    viewport.setBounds (area.withSizeKeepingCentre (width, area.getHeight()));
    layOutScrolledContent();
    if (scrollPositionToRestore > 0 && ! viewport.getBounds().isEmpty())
        viewport.setViewPosition (0, std::exchange (scrollPositionToRestore, 0));
}

// Lays out what can be scrolled. Its height comes first: it decides whether a scroll bar takes some of the width.
void PositionControl::layOutScrolledContent()
{
    const int height = std::max (leastContentHeight, viewport.getHeight());
    scrolledContent.setSize (scrolledContent.getWidth(), height);
    const int widthBesideScrollBar = viewport.getMaximumVisibleWidth();
    scrolledContent.setSize (widthBesideScrollBar, height);
    auto area = scrolledContent.getLocalBounds();
    analysis.setBounds (area.removeFromTop (analysisHeight));
    history.setBounds (area);
}
