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
constexpr int numDays = 66, titleHeight = 25, dateHeight = 15, analysisHeight = 210, leastLayerHeight = 602, leastWidth = 859;
const juce::Colour greyText (0xff999999);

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

    void paint (juce::Graphics& g) override
    {
        auto area = getLocalBounds();
        g.setFont (makeYaHeiFont (16.0f));
        g.setColour (juce::Colour (0xff333333));
        drawText (g, "仓位控制"_s, area.removeFromTop (30), juce::Justification::centredLeft, false);
        drawScale (g, area);
        drawCells (g, area);
    }

private:
    static constexpr int rows = 9, gap = 1;              // between the rows
    static float getCellHeight (juce::Rectangle<int> area) { return (float) (area.getHeight() - (rows - 1) * gap) / rows; }

    // A dashed line at the rows of one, five and nine tenths, with the name of this position beside it.
    void drawScale (juce::Graphics& g, juce::Rectangle<int> area) const
    {
        const int endOfLine = owner.chart.getChartArea().getRight();
        const float rowHeight = getCellHeight (area) + gap;
        for (const int tenths : { 1, 5, 9 })
        {
            const int y = area.getY() + (int) ((float) (rows - tenths) * rowHeight);
            g.setColour (greyText);
            drawText (g, describePosition (tenths), endOfLine + 3, y - 9, getWidth() - endOfLine - 3, 18, juce::Justification::centredLeft, false);
            g.setColour (juce::Colours::black.withAlpha (0.1f));
            for (int x = 0; x < endOfLine; x += 7)
                g.fillRect (x, y, 3, 1);
        }
    }

    // Under each candle stands a column of nine cells. As many are red as the advice of that day has tenths.
    void drawCells (juce::Graphics& g, juce::Rectangle<int> area) const
    {
        const float cellHeight = getCellHeight (area);
        const auto& view = owner.chart.getCandleView();
        juce::RectangleList<float> emptyCells, filledCells;
        for (int slot = 0; slot < (int) view.getBars().size(); ++slot)
        {
            const auto* advice = owner.data.findRecord (owner.getTime (slot));
            if (advice == nullptr)
                continue;
            const auto column = view.getSlots().getPixels (slot) + owner.chart.getChartArea().getX();
            for (int row = 0; row < rows; ++row)
            {
                const int tenth = rows - row;            // counted from the bottom
                auto& cells = tenth <= advice->weightScore ? filledCells : emptyCells;
                const float top = (float) area.getY() + (float) row * (cellHeight + gap);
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
Position_K::Position_K (PositionData& positionData) : data (positionData), blocks (std::make_unique<Position_Block> (*this))
{
    chart.colourProvider = positionChartColour;
    chart.createChildren();
    chart.getPriceAxis().wholeNumbers = true;
    chart.setVisibleBarCount (numDays);
    chartChanges = chart.getData().changed.subscribe ([this] (int event)
    {
        chart.relayout (event);
        repaint();
    });
    chart.setStockPeriod ("SH000001", dayBars);
    historyChanges = positionData.historyChanged.subscribe ([this] { repaint(); });
    addAndMakeVisible (chart);
    addAndMakeVisible (*blocks);
    addChildComponent (cursor);
    cursorLabel.colourProvider = positionChartColour;
    cursor.setColour (skin::kline::crossHair, juce::Colour (0xff505050));
    cursor.addChildComponent (cursorLabel);
    setWantsKeyboardFocus (true);
}

Position_K::~Position_K() = default;

// The day of the candle in this place of the chart, counted from the left; 0 if there is none.
int64_t Position_K::getTime (int slot) const
{
    const auto& bars = chart.getData();
    return slot >= 0 ? bars.getBarTime (bars.getFirstIndex() + slot) : 0;
}

// The day of a candle and, if there was any, the advice of that day.
juce::String Position_K::getCursorText (int slot) const
{
    const auto time = getTime (slot);
    const auto day = toText (toDay (time));
    const auto* advice = data.findRecord (time);
    return advice != nullptr ? day + " " + describePosition (advice->weightScore) : day;
}

void Position_K::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colours::white);
    drawPositionTitle (g, "历史仓位回顾"_s, 0);
    const auto& bars = chart.getData();
    g.setColour (greyText);
    g.setFont (makeYaHeiFont (14.0f));
    drawText (g, toText (toDay (bars.getBarTime (bars.getFirstIndex()))), dateArea, juce::Justification::centredLeft, false);
    drawText (g, toText (toDay (bars.getBarTime (bars.getLastIndex()))), dateArea, juce::Justification::centredRight, false);
}

void Position_K::paintOverChildren (juce::Graphics& g)
{
    if (chart.getData().hasFailed() || data.lacksHistory())
        drawFailure (g, chart.getBounds(), greyText);
}

void Position_K::resized()
{
    auto area = getLocalBounds().reduced (30, 0).withTrimmedTop (titleHeight).withTrimmedBottom (5);
    const auto whole = area;
    blocks->setBounds (area.removeFromBottom (area.getHeight() * 2 / 7));
    dateArea = area.removeFromBottom (dateHeight);
    chart.setBounds (area);
    const auto candles = chart.getChartArea();
    dateArea.setWidth (candles.getRight());
    cursor.setBounds (whole.withWidth (candles.getRight()));
}

// Moves the cross-hair to the mouse. Its label shows the day under the mouse and the advice of that day.
void Position_K::showCursorAt (juce::Point<int> position)
{
    const int slot = chart.indexAtX (position.x - chart.getX());
    const auto place = (position - cursor.getBounds().getPosition()).toFloat();
    cursor.setPosition (place);
    chart.getPriceAxis().showCursorValueAt ((position - chart.getPosition()).toFloat());
    cursorLabel.setTopLeftPosition (0, cursor.getHeight() * 5 / 7 - dateHeight);                     // over dateArea
    cursorLabel.setText (getCursorText (slot));
    cursorLabel.setPosition (place);
}

// Returns false if there was no cross-hair to hide.
bool Position_K::hideCursor()
{
    if (! cursor.isVisible())
        return false;
    cursor.setVisible (false);
    chart.getPriceAxis().hideCursorValue();
    return true;
}

void Position_K::mouseMove (const juce::MouseEvent& event)
{
    if (cursor.isVisible())
        showCursorAt (event.getPosition());
}

// A click beside the chart hides the cross-hair.
void Position_K::mouseDown (const juce::MouseEvent& event)
{
    const bool isInChart = chart.getBounds().getUnion (blocks->getBounds()).contains (event.getPosition());
    if (event.mods.isLeftButtonDown() && ! isInChart)
        hideCursor();
}

// A double click on a candle shows the cross-hair. If it is on show already, it is hidden.
void Position_K::mouseDoubleClick (const juce::MouseEvent& event)
{
    const auto placeInChart = event.getPosition() - chart.getPosition();
    const auto placeAmongCandles = (placeInChart - chart.getChartArea().getPosition()).toFloat();
    constexpr bool alsoBesideCandle = true;
    const bool isOnCandle = chart.getLocalBounds().contains (placeInChart) && chart.getCandleView().indexAt (placeAmongCandles, alsoBesideCandle) >= 0;
    if (! event.mods.isLeftButtonDown() || ! isOnCandle)
        return;
    if (isThirdClick (event))                            // three clicks in a row count as one double click
        return;
    const bool wasVisible = hideCursor();
    if (wasVisible)
        return;
    cursor.setVisible (true);
    cursor.toFront (false);
    grabKeyboardFocus();
    showCursorAt (event.getPosition());
}

bool Position_K::keyPressed (const juce::KeyPress& key) { return key == juce::KeyPress::escapeKey && hideCursor(); }
void Position_K::focusLost (FocusChangeType) { hideCursor(); }

//======================================================================================================================
PositionControl::PositionControl (const PanelContext& context) : BaseComponent (context)
{
    layer.addAndMakeVisible (analysis);
    layer.addAndMakeVisible (history);
    viewport.setViewedComponent (&layer, false);
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (13);
    viewport.getVerticalScrollBar().setColour (juce::ScrollBar::thumbColourId, juce::Colour (0xffcacaca));
    addAndMakeVisible (banner);
    addAndMakeVisible (viewport);
    formerScrollPosition = readInt (getStateToRestore(), "Place");
}

// How far the page is scrolled, so that it looks the same when the user comes back.
juce::var PositionControl::getPageState() const { return makeObject ({ { "Place", viewport.getViewPositionY() } }); }

void PositionControl::reloadData() { data.reload(); }

void PositionControl::paint (juce::Graphics& g) { g.fillAll (juce::Colour (0xfff0f0f0)); }

void PositionControl::resized()
{
    auto area = getLocalBounds();
    banner.setBounds (area.removeFromTop (PositionDiaplay::getPreferredHeight()));
    const int sideMargin = area.getWidth() / 8;
    const int width = std::max (area.getWidth() - 2 * sideMargin, leastWidth);
    viewport.setBounds (area.withSizeKeepingCentre (width, area.getHeight()));

    // The height of the content may bring a scroll bar, which leaves less width.
    layer.setSize (viewport.getMaximumVisibleWidth(), std::max (leastLayerHeight, viewport.getHeight()));
    layer.setSize (viewport.getMaximumVisibleWidth(), layer.getHeight());
    auto content = layer.getLocalBounds();
    analysis.setBounds (content.removeFromTop (analysisHeight));
    history.setBounds (content);
    if (! viewport.getBounds().isEmpty() && formerScrollPosition > 0)
    {
        viewport.setViewPosition (0, formerScrollPosition);
        formerScrollPosition = 0;
    }
}
