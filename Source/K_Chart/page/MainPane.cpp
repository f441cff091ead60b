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

// Makes the layer for the user's drawings, which asks this pane where bars and prices are on screen.
void CK_MainBlock::createDrawingLayer()
{
    drawings = std::make_unique<CLine_Manager>();
    drawings->requestScreenPoint = [this] (KeyPoint& point) { getPoints().keyPointToScreen (point); };
    drawings->requestChartPoint = [this] (KeyPoint& point, bool snapsToPrice) { getPoints().screenToKeyPoint (point, snapsToPrice); };
    drawings->requestBarPoint = [this] (KeyPoint& point) { getPoints().snapPointToBar (point); };
    drawings->requestBarStep = [this] { return BarStep { candleView->getSlots().getStep(), candleView->getSlots().gap }; };
    drawings->requestBarsBetween = [this] (juce::Point<float> from, juce::Point<float> to) { return getPoints().collectBarRects (from, to); };
    addAndMakeVisible (*drawings);
    tellDrawingsWhatIsShown();
    resized();
}

// The layer shows the drawings that the user has made for this security, this period and this way to adjust prices for dividends ("recovery right").
void CK_MainBlock::tellDrawingsWhatIsShown()
{
    if (drawings == nullptr)
        return;
    drawings->setPeriod (data->getPeriod());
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

// Shows the bars of the security, period or adjustment that was just chosen. If they still have to be loaded, the chart is empty until then.
void CK_MainBlock::loadBars (Change change)
{
    data->subscribe (data->getConfiguredBarCount());
    changeOverlays (change);
    tellDrawingsWhatIsShown();
    relayout (CGraphBasicData::barsChanged);
    if (data->size() == 0)
        reportEmptyChart();
}

void CK_MainBlock::setVisibleBarCount (int count) { data->setConfiguredBarCount (count); }

// Lays out everything in the pane by its value, by its change in percent, or by the logarithm (type: a CoordinateType).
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

// The active pane has a frame around its axis. When another pane becomes active, nothing stays selected here that the Delete key would remove.
void CK_MainBlock::setActive (bool shouldBeActive)
{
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

// Updates what is drawn over the candles when other bars are on show, or new ones have come (event: a CGraphBasicData::Event).
void CK_MainBlock::relayout (int event)
{
    for (auto& indicator : indicators)
        indicator->refresh (event);
    for (auto& overlay : overlays)
        overlay->getData().align();                      // finds the other security's bars for the same times
    updateScales();
}

// An indicator or another security in the pane needs more or less room than before, for instance because its data came late.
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

// The middle of the bar in that slot, at its close. (-1, -1): there is no bar.
juce::Point<float> CK_MainBlock::pointOfIndex (int slot) const
{
    const auto& bars = candleView->getBars();
    if (slot < 0 || slot >= static_cast<int> (bars.size()))
        return { -1, -1 };
    const auto& bar = bars[static_cast<size_t> (slot)];
    return { bar.highPoint.x + chartLeft, bar.closePoint.y };  // closePoint.x is the bar's right edge; the candles begin at x = chartLeft, y = 0
}

// The user has pressed Delete. This removes what he has selected over the prices: something that he has drawn, or an
// indicator. Returns false if nothing is selected.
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

// Paints the border of the pane, a notice if its bars couldn't be loaded, and a frame around the axis of the active pane.
void CK_MainBlock::paintOverChildren (juce::Graphics& g)
{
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
