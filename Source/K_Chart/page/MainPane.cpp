#include "K_Chart/page/MainPane.h"

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/drawing/ToolTable.h"
#include "K_Chart/pane/Overlay.h"
#include "widgets/Placeholders.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

static constexpr int chartLeft = 1;

class CK_MainBlock::ViewContext final : public juce::Component
{
public:
    explicit ViewContext (CK_MainBlock& owner) : pane (owner) { setInterceptsMouseClicks (false, false); }

    // Paints the grid and the candles. Some formulas draw candles of their own instead.
    void paint (juce::Graphics& g) override
    {
        g.setColour (askColour (pane.colourProvider, skin::kline::grid));
        for (const auto& tick : pane.priceAxis->getTicks())
            drawGridLine (g, { 0, getWidth() }, static_cast<int> (std::lround (tick.y)));
        if (! pane.hasCandlesOfFormula())
            pane.candleView->paint (g);
    }
    void resized() override { pane.candleView->setBounds (getLocalBounds()); }

private:
    CK_MainBlock& pane;
};

CK_MainBlock::CK_MainBlock()
{
    cachePaintedContent (*this);
    setInterceptsMouseClicks (false, true);
}

CK_MainBlock::~CK_MainBlock() = default;

void CK_MainBlock::createChildren()
{
    setOpaque (! isEmbedded());
    valueRange = std::make_unique<CCalc_MaxMinValue>();
    valueRange->listener = this;
    data = std::make_unique<CK_Data> (valueRange.get());
    candleView = std::make_unique<CK_View<CK_Data>> (*data);
    candleView->colourProvider = colourProvider;
    candleLayer = std::make_unique<ViewContext> (*this); // paints candleView
    addAndMakeVisible (*candleLayer);
    priceAxis = std::make_unique<CY_BasicCoordinate> (*data);
    priceAxis->colourProvider = colourProvider;
    addAndMakeVisible (*priceAxis);
}

// Makes the layer for what the user draws on the chart. Drawings consist of points, each of which belongs to a time and
// a price. The layer asks this pane where these are on the screen.
void CK_MainBlock::createDrawingLayer()
{
    // The first function finds the place of a point on the screen. The second finds the time and the price for a place.
    drawings = std::make_unique<CLine_Manager>();
    drawings->requestScreenPoint = [this] (KeyPoint& point) { getPoints().keyPointToScreen (point); };
    drawings->requestChartPoint = [this] (KeyPoint& point, bool snapsToPrice) { getPoints().screenToKeyPoint (point, snapsToPrice); };

    // These are about the bars of the chart, which stand for days, for instance: the one at a point, how far they are
    // apart, and those between two places.
    drawings->requestBarPoint = [this] (KeyPoint& point) { getPoints().snapPointToBar (point); };
    drawings->requestBarStep = [this] { return BarStep { candleView->getSlots().getStep(), candleView->getSlots().gap }; };
    drawings->requestBarsBetween = [this] (juce::Point<float> from, juce::Point<float> to) { return getPoints().collectBarRects (from, to); };
    addAndMakeVisible (*drawings);
    tellDrawingsWhatIsShown();

    // Gives the layer its place.
    resized();
}

// Each drawing that the user makes on a chart belongs to a share, and to a period: what a bar of the chart stands for,
// such as a day. This shows the drawings that belong to the chart as it is now.
void CK_MainBlock::tellDrawingsWhatIsShown()
{
    // On small charts, the user can't draw.
    if (drawings == nullptr)
        return;
    drawings->setPeriod (data->getPeriod());

    // A share loses value when its company pays a dividend. The "recovery right" is how prices are adjusted for that.
    // A drawing only fits the prices over which it was made.
    drawings->setRecoveryRight (data->getAdjustMode());
    drawings->switchSecurity (data->getCode());
}

void CK_MainBlock::setStockPeriod (const juce::String& code, int period)
{
    const bool isNewSecurity = code != data->getCode();
    const bool isNewPeriod = period != data->getPeriod();
    if (! isNewSecurity && ! isNewPeriod)
        return;
    data->setCode (code);
    data->setPeriod (period);
    loadBars (isNewPeriod ? Change::periodOrAdjustment : Change::security);
    explainUnsuitableIndicator();
}

void CK_MainBlock::setPeriod (int period) { setStockPeriod (data->getCode(), period); }

void CK_MainBlock::setAdjustMode (int mode)
{
    if (mode == data->getAdjustMode())
        return;
    data->setAdjustMode (mode);
    loadBars (Change::periodOrAdjustment);
}

// The user has chosen another security (a share, for instance), other bars (of a week instead of a day), or another way
// to adjust prices for dividends. Loads the bars and shows them. Until they have come, the chart is empty.
void CK_MainBlock::loadBars (Change change)
{
    data->subscribe (data->getConfiguredBarCount());
    changeOverlays (change);
    tellDrawingsWhatIsShown();
    relayout (CGraphBasicData::barsChanged);

    // If bars were there at once, the rest of the chart knows it already. If not, it must learn that it is empty.
    if (data->size() == 0)
        reportEmptyChart();
}

void CK_MainBlock::setVisibleBarCount (int count) { data->setConfiguredBarCount (count); }

// Chooses what heights in the pane stand for: prices, their changes in percent, or their logarithms (type: a
// CoordinateType). Everything that is drawn there follows.
void CK_MainBlock::setCoordinateType (int type)
{
    candleView->scaleType = type;
    for (auto& overlay : overlays)
        overlay->getView().scaleType = type;
    for (auto& indicator : indicators)
        indicator->setScaleType (type);
    priceAxis->setCoordinateType (type);
    updateScales();
}

void CK_MainBlock::setCandleStyles (CandleStyles styles)
{
    candleView->styles = styles;
    for (auto& indicator : indicators)
        indicator->setBarStyles (styles);
    repaint();
}

CandleStyles CK_MainBlock::getCandleStyles() const { return candleView->styles; }

// The user has selected this pane of the chart or another one. The active pane has a frame around its axis.
void CK_MainBlock::setActive (bool shouldBeActive)
{
    // The Delete key removes what is selected. So nothing may stay selected in a pane that isn't active.
    if (! shouldBeActive)
    {
        deselectIndicators();
        if (drawings != nullptr)
            drawings->deselect();
    }

    if (isActive == shouldBeActive)
        return;
    isActive = shouldBeActive;
    repaint();
}

juce::Rectangle<int> CK_MainBlock::getChartArea() const
{
    return { chartLeft, 0, std::max (getWidth() - priceAxis->getAxisLabelWidth(), 0), getHeight() };
}

void CK_MainBlock::resized()
{
    if (priceAxis == nullptr)                            // before createChildren()
        return;
    const auto area = getChartArea();
    priceAxis->setBounds (getLocalBounds().withLeft (area.getRight()));
    candleLayer->setBounds (area);
    for (auto& overlay : overlays)
        overlay->setBounds (area);
    for (auto& indicator : indicators)
        indicator->setBounds (area);
    if (drawings != nullptr)
        drawings->setBounds (area);
}

// Updates what is drawn over the prices when the chart has new data, or when the user has scrolled or zoomed.
// `event` tells which of these has happened.
void CK_MainBlock::relayout (int event)
{
    // Indicators are curves that are calculated from prices or volumes.
    for (auto& indicator : indicators)
        indicator->refresh (event);

    // Overlays are other shares, drawn over the chart for comparison. This finds their prices for the same times.
    for (auto& overlay : overlays)
        overlay->getData().align();

    // The price axis has to make room for all of them.
    updateScales();
}

// Something that is drawn over the prices has other highest or lowest values than before, for instance because its data
// came late. Everything in the pane is laid out anew, so that all of it has room.
void CK_MainBlock::onMaxMinChanged (CCalc_MaxMinValue&)
{
    updateScales();
    if (listener != nullptr)
        listener->mainScaleChanged();
}

// Lays out everything in the pane by the range of values on show.
void CK_MainBlock::updateScales()
{
    valueRange->markChangeAsHandled();
    priceAxis->updateRange();
    candleView->relayout();
    for (auto& overlay : overlays)
        overlay->relayout();
    for (auto& indicator : indicators)
        indicator->relayoutView();
    if (drawings != nullptr)
        drawings->relayoutLines();
    repaint();
}

int CK_MainBlock::indexAtX (float x) const { return candleView->indexAtX (x - static_cast<float> (chartLeft)); }

// Finds the place of the last price (close) of a bar in this pane. A bar stands for a day, for instance. Those on show
// are counted from the left, and `slot` is this number. The result is (-1, -1) if there is no such bar.
juce::Point<float> CK_MainBlock::pointOfIndex (int slot) const
{
    const auto& bars = candleView->getBars();
    if (slot < 0 || slot >= static_cast<int> (bars.size()))
        return { -1, -1 };

    // highPoint is in the middle of the bar, but closePoint at its right edge. Both are counted from the left edge of
    // the candles, which begin at chartLeft in this pane.
    const auto& bar = bars[static_cast<size_t> (slot)];
    return { bar.highPoint.x + chartLeft, bar.closePoint.y };
}

// The user has pressed Delete. This removes what he has selected over the prices: something that he has drawn, or an
// indicator, which is a curve, such as an average. Returns false if nothing is selected.
bool CK_MainBlock::removeSelectedDrawingOrIndicator()
{
    const bool hasDrawingToRemove = drawings != nullptr && (drawings->hasSelectedLine() || drawings->isEditingLine());
    if (! hasDrawingToRemove)
        return removeSelectedIndicator();

    // This deletes the selected drawing, or gives up the one that the user hasn't finished yet.
    drawings->onToolCommand (deleteOneLine);
    return true;
}

// The user has pressed the mouse on the candles, which show the prices. This selects the indicator whose line is there.
// An indicator is a curve that is calculated from prices or volumes.
void CK_MainBlock::mouseDown (const juce::MouseEvent& event)
{
    // A right click can open the menu of the selected drawing, which must stay selected for this.
    const bool isRightClick = event.mods.isPopupMenu();
    if (drawings != nullptr && ! isRightClick)
        drawings->deselect();

    // Each indicator finds out itself whether its line was hit.
    for (auto& indicator : indicators)
        if (indicator->isVisible())
            indicator->mouseDown (event.getEventRelativeTo (indicator.get()));
}

void CK_MainBlock::paint (juce::Graphics& g) { if (isOpaque()) g.fillAll (findColour (skin::window::background)); }

// Paints the top border of this pane of the chart, and a notice if the prices couldn't be loaded.
// If the user has selected the pane, a frame around its axis shows that.
void CK_MainBlock::paintOverChildren (juce::Graphics& g)
{
    // If the chart is embedded in another page, that page paints borders and notices itself.
    if (! isEmbedded())
    {
        g.setColour (getSkinColour (skin::kline::grid));
        g.fillRect (0, 0, getWidth(), 1);
        if (data != nullptr && data->hasFailed())
            drawFailure (g, getChartArea());
    }
    if (isActive)
    {
        g.setColour (askColour (colourProvider, skin::kline::activeAxis));
        g.drawRect (priceAxis->getBounds());
    }
}
