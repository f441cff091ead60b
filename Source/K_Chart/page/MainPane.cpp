#include "K_Chart/page/MainPane.h"

#include "K_Chart/drawing/LineManager.h"
#include "K_Chart/drawing/ToolTable.h"
#include "K_Chart/pane/Overlay.h"
#include "widgets/Placeholders.h"
#include "widgets/QuickRenderer.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int chartLeft = 1;
}

class CK_MainBlock::ViewContext final : public juce::Component
{
public:
    explicit ViewContext (CK_MainBlock& owner) : pane (owner) { setInterceptsMouseClicks (false, false); }

    void paint (juce::Graphics& g) override
    {
        g.setColour (askColour (pane.colourProvider, skin::kline::grid));
        for (const auto& tick : pane.priceAxis->getTicks())
            drawGridLine (g, { 0, getWidth() }, static_cast<int> (std::lround (tick.y)));
        if (! pane.hidesCandles())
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

// Makes what the pane consists of. With colours of its own, the pane has no background: its page shows through.
void CK_MainBlock::createChildren()
{
    setOpaque (! hasOwnColours());
    valueRange = std::make_unique<CCalc_MaxMinValue>();
    valueRange->listener = this;
    data = std::make_unique<CK_Data> (valueRange.get());
    candleView = std::make_unique<CK_View<CK_Data>> (*data);
    priceAxis = std::make_unique<CY_BasicCoordinate> (*data);
    candleLayer = std::make_unique<ViewContext> (*this);
    candleView->colourProvider = colourProvider;
    priceAxis->colourProvider = colourProvider;
    addAndMakeVisible (*candleLayer);
    addAndMakeVisible (*priceAxis);
}

// Makes the layer for lines that the user draws. They keep to bars and prices, for which the layer asks this pane.
void CK_MainBlock::createDrawingLayer()
{
    drawings = std::make_unique<CLine_Manager>();
    drawings->requestScreenPoint = [this] (KeyPoint& point) { getPoints().keyPointToScreen (point); };
    drawings->requestChartPoint = [this] (KeyPoint& point, bool snap) { getPoints().screenToKeyPoint (point, snap); };
    drawings->requestBarPoint = [this] (KeyPoint& point) { getPoints().snapPointToBar (point); };
    drawings->requestBarStep = [this] { return BarStep { candleView->getSlots().getStep(), candleView->getSlots().gap }; };
    drawings->requestBarsBetween = [this] (juce::Point<float> from, juce::Point<float> to) { return getPoints().collectBarRects (from, to); };
    addAndMakeVisible (*drawings);
    tellDrawingsWhatIsShown();
    resized();
}

// Each security, period and adjustment has drawings of its own.
void CK_MainBlock::tellDrawingsWhatIsShown()
{
    if (drawings == nullptr)
        return;
    drawings->setPeriod (data->getPeriod());
    drawings->setRecoveryRight (data->getAdjustMode());
    drawings->switchSecurity (data->getCode());
}

// Shows a security in a period. With an empty code, the security stays.
void CK_MainBlock::setStockPeriod (const juce::String& code, int period)
{
    const bool isSameSecurity = code.isEmpty() || code == data->getCode();
    const int formerPeriod = data->getPeriod();
    if (isSameSecurity && period == formerPeriod)
        return;
    data->setCode (code);
    data->setPeriod (period);
    const bool isNewPeriod = data->getPeriod() != formerPeriod;
    loadBars (isNewPeriod ? Change::kindOfBars : Change::security);
    explainUnsuitableIndicator();
}

void CK_MainBlock::setPeriod (int period) { setStockPeriod (data->getCode(), period); }

void CK_MainBlock::setAdjustMode (int mode)
{
    if (mode == data->getAdjustMode())
        return;
    data->setAdjustMode (mode);
    loadBars (Change::kindOfBars);
}

// Another security, period or adjustment was chosen.
void CK_MainBlock::loadBars (Change change)
{
    data->subscribe (data->getConfiguredBarCount());
    changeOverlays (change);
    tellDrawingsWhatIsShown();
    relayout (CGraphBasicData::barsChanged);
    const bool areBarsOnTheirWay = data->size() == 0;
    if (areBarsOnTheirWay)
        data->changed.call (CGraphBasicData::barsChanged);       // takes the former bars off the chart meanwhile
}

void CK_MainBlock::setVisibleBarCount (int count) { data->setConfiguredBarCount (count); }

// By value, percent or logarithm (a CoordinateType), for everything in the pane.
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

// The active pane has a frame around its axis. When another pane becomes active, the Delete key is no longer meant for what is selected here.
void CK_MainBlock::setActive (bool shouldBeActive)
{
    if (! shouldBeActive)
    {
        for (auto& indicator : indicators)
            indicator->setLineSelected (false);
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
    if (priceAxis == nullptr)
        return;
    const auto area = getChartArea();
    priceAxis->setBounds (getLocalBounds().withLeft (std::min (area.getRight(), getWidth())));
    candleLayer->setBounds (area);
    for (auto& overlay : overlays)
        overlay->setBounds (area);
    for (auto& indicator : indicators)
        indicator->setBounds (area);
    if (drawings != nullptr)
        drawings->setBounds (area);
}

// Other bars are on show, or new ones have come. Indicators are calculated anew, and securities over the candles find the bars of the same times.
void CK_MainBlock::relayout (int event)
{
    for (auto& indicator : indicators)
        indicator->refresh (event);
    for (auto& overlay : overlays)
        overlay->getData().align();
    updateScales();
}

// An indicator or an overlay got higher or lower values, for instance because its data came late.
void CK_MainBlock::onMaxMinChanged (CCalc_MaxMinValue&)
{
    updateScales();
    if (listener != nullptr)
        listener->mainScaleChanged();
}

// Everything in the pane is laid out by the same range of values.
void CK_MainBlock::updateScales()
{
    valueRange->cancelReport();                          // this pane uses the new range from now on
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
    return { bar.highPoint.x + chartLeft, bar.closePoint.y };
}

// Up and Down zoom, Tab hides and shows the indicator, Delete removes the selected drawing or indicator. True: the key did something.
bool CK_MainBlock::keyPressed (const juce::KeyPress& key)
{
    if (key == juce::KeyPress::upKey)
        return data->zoomIn();
    if (key == juce::KeyPress::downKey)
        return data->zoomOut();
    if (key == juce::KeyPress::tabKey)
    {
        toggleIndicators();
        return true;
    }
    if (key != juce::KeyPress::deleteKey)
        return false;

    const bool isDrawingMeant = drawings != nullptr && (drawings->hasSelectedLine() || drawings->isEditingLine());
    if (! isDrawingMeant)
        return removeSelectedIndicator();
    drawings->onToolCommand (deleteOneLine);
    return true;
}

// The page passes the mouse on: the label on the axis tells the price there.
void CK_MainBlock::mouseMove (const juce::MouseEvent& event)
{
    priceAxis->showCursorValueAt (event.getEventRelativeTo (priceAxis.get()).position);
    for (auto& indicator : indicators)
        indicator->mouseMove (event.getEventRelativeTo (indicator.get()));
}

void CK_MainBlock::mouseExit (const juce::MouseEvent& event)
{
    priceAxis->hideCursorValue();
    for (auto& indicator : indicators)
        indicator->mouseExit (event.getEventRelativeTo (indicator.get()));
}

// A press on the line of an indicator selects it, and deselects the drawing that was selected. A right click opens the drawing's menu.
void CK_MainBlock::mouseDown (const juce::MouseEvent& event)
{
    const bool asksForMenu = event.mods.isPopupMenu();
    if (drawings != nullptr && ! asksForMenu)
        drawings->deselect();
    for (auto& indicator : indicators)
        if (indicator->isVisible())
            indicator->mouseDown (event.getEventRelativeTo (indicator.get()));
}

void CK_MainBlock::paint (juce::Graphics& g)
{
    if (isOpaque())
        g.fillAll (findColour (skin::window::background));
}

// With colours of its own, the pane leaves the line at its top, and the notice that no bars could be had, to its page.
void CK_MainBlock::paintOverChildren (juce::Graphics& g)
{
    if (! hasOwnColours())
    {
        g.setColour (getSkinColour (skin::kline::grid));
        g.fillRect (0, 0, getWidth(), 1);
        if (data != nullptr && data->hasFailed())
            drawFailure (g, getChartArea());
    }
    if (isActive && priceAxis != nullptr)
    {
        g.setColour (askColour (colourProvider, skin::kline::activeAxis));
        g.drawRect (priceAxis->getBounds());
    }
}
