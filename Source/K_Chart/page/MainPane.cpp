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
        for (const auto& tick : pane.axis->getTicks())
            drawGridLine (g, { 0, getWidth() }, static_cast<int> (std::lround (tick.y)));
        if (! pane.hidesCandles())
            pane.view->paint (g);
    }
    void resized() override { pane.view->setBounds (getLocalBounds()); }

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
    setOpaque (! colourProvider);                        // a picture without transparent parts is copied, not mixed in
    range = std::make_unique<CCalc_MaxMinValue>();
    range->listener = this;
    data = std::make_unique<CK_Data> (range.get());
    view = std::make_unique<CK_View<CK_Data>> (*data);
    axis = std::make_unique<CY_BasicCoordinate> (*data);
    surface = std::make_unique<ViewContext> (*this);
    view->colourProvider = axis->colourProvider = colourProvider;
    addAndMakeVisible (*surface);
    addAndMakeVisible (*axis);
}

void CK_MainBlock::createDrawingLayer()
{
    drawings = std::make_unique<CLine_Manager>();
    drawings->requestScreenPoint = [this] (KeyPoint& point) { getPoints().keyPointToScreen (point); };
    drawings->requestChartPoint = [this] (KeyPoint& point, bool snap) { getPoints().screenToKeyPoint (point, snap); };
    drawings->requestBarPoint = [this] (KeyPoint& point) { getPoints().snapPointToBar (point); };
    drawings->requestBarStep = [this] { return BarStep { view->getSlots().getStep(), view->getSlots().gap }; };
    drawings->requestBarsBetween = [this] (juce::Point<float> from, juce::Point<float> to) { return getPoints().collectBarRects (from, to); };
    addAndMakeVisible (*drawings);
    tellDrawings();
    resized();
}

void CK_MainBlock::tellDrawings()
{
    if (drawings == nullptr)
        return;
    drawings->setPeriod (data->getPeriod());
    drawings->setRecoveryRight (data->getAdjustMode());
    drawings->switchSecurity (data->getCode());
}

// ---------------------------------------------------------------------------------------------------------------------
// Security, period and display

void CK_MainBlock::setStockPeriod (const juce::String& code, int period)
{
    if ((code == data->getCode() || code.isEmpty()) && period == data->getPeriod())
        return;
    const int before = data->getPeriod();
    data->setCode (code);
    data->setPeriod (period);
    securityChanged (data->getPeriod() != before);
    tellMisfit();
}

void CK_MainBlock::setPeriod (int period) { setStockPeriod (data->getCode(), period); }

void CK_MainBlock::setAdjustMode (int mode)
{
    if (mode == data->getAdjustMode())
        return;
    data->setAdjustMode (mode);
    securityChanged (true);
}

void CK_MainBlock::securityChanged (bool othersToo)
{
    data->subscribe (data->getConfiguredBarCount());

    changeOverlays (othersToo);
    tellDrawings();
    relayout (CGraphBasicData::newBars);
    if (data->size() == 0)
        data->changed.call (CGraphBasicData::newBars);   // the former bars are gone, whenever others come
}

void CK_MainBlock::setVisibleBarCount (int count) { data->setConfiguredBarCount (count); }

void CK_MainBlock::setCoordinateType (int type)
{
    view->scaleType = type;
    for (auto& overlay : overlays)
        overlay->getView().scaleType = type;
    for (auto& indicator : indicators)
        indicator->setScaleType (type);
    axis->setCoordinateType (type);
    updateScales();
}

void CK_MainBlock::setCandleStyles (CandleStyles styles)
{
    view->styles = styles;
    for (auto& indicator : indicators)
        indicator->setBarStyles (styles);
    repaint();
}

CandleStyles CK_MainBlock::getCandleStyles() const { return view->styles; }

void CK_MainBlock::setActive (bool shouldBeActive)
{
    if (! shouldBeActive)                                // the keys are meant for another pane now
    {
        for (auto& indicator : indicators)
            indicator->selectLine (false);
        if (drawings != nullptr)
            drawings->deselect();
    }
    if (std::exchange (active, shouldBeActive) != shouldBeActive)
        repaint();
}

// ---------------------------------------------------------------------------------------------------------------------
// Layout

juce::Rectangle<int> CK_MainBlock::getChartArea() const
{
    return { chartLeft, 0, std::max (getWidth() - axis->getAxisLabelWidth(), 0), getHeight() };
}

void CK_MainBlock::resized()
{
    if (axis == nullptr)
        return;
    const auto area = getChartArea();
    axis->setBounds (getLocalBounds().withLeft (std::min (area.getRight(), getWidth())));
    surface->setBounds (area);
    for (auto& overlay : overlays)
        overlay->setBounds (area);
    for (auto& indicator : indicators)
        indicator->setBounds (area);
    if (drawings != nullptr)
        drawings->setBounds (area);
}

void CK_MainBlock::relayout (int event)
{
    for (auto& indicator : indicators)
        indicator->refresh (event);
    for (auto& overlay : overlays)
        overlay->getData().align();
    updateScales();
}

void CK_MainBlock::onMaxMinChanged (CCalc_MaxMinValue&)
{
    updateScales();
    if (listener != nullptr)
        listener->mainScaleChanged();
}

void CK_MainBlock::updateScales()
{
    range->applied();
    axis->updateRange();
    view->relayout();
    for (auto& overlay : overlays)
        overlay->relayout();
    for (auto& indicator : indicators)
        indicator->relayoutView();
    if (drawings != nullptr)
        drawings->relayoutLines();
    repaint();
}

int CK_MainBlock::indexAtX (float x) const { return view->indexAtX (x - static_cast<float> (chartLeft)); }

juce::Point<float> CK_MainBlock::pointOfIndex (int slot) const
{
    const auto& bars = view->getBars();
    if (slot < 0 || slot >= static_cast<int> (bars.size()))
        return { -1, -1 };
    const auto& bar = bars[static_cast<size_t> (slot)];
    return { bar.highPoint.x + chartLeft, bar.closePoint.y };
}

// ---------------------------------------------------------------------------------------------------------------------
// Keys, mouse, painting

bool CK_MainBlock::keyPressed (const juce::KeyPress& key)
{
    if (key == juce::KeyPress::upKey)
        data->zoomIn();
    else if (key == juce::KeyPress::downKey)
        data->zoomOut();
    else if (key == juce::KeyPress::deleteKey)
    {
        if (drawings == nullptr || ! (drawings->hasSelectedLine() || drawings->isEditingLine()))
            return removeSelectedIndicator();
        drawings->onToolCommand (deleteOne);
        return true;
    }
    else if (key == juce::KeyPress::tabKey)
    {
        toggleIndicators();
        return true;
    }
    return false;
}

void CK_MainBlock::mouseMove (const juce::MouseEvent& event)
{
    axis->showCursorValueAt (event.getEventRelativeTo (axis.get()).position);
    for (auto& indicator : indicators)
        indicator->mouseMove (event.getEventRelativeTo (indicator.get()));
}

void CK_MainBlock::mouseExit (const juce::MouseEvent& event)
{
    axis->hideCursorValue();
    for (auto& indicator : indicators)
        indicator->mouseExit (event.getEventRelativeTo (indicator.get()));
}

void CK_MainBlock::mouseDown (const juce::MouseEvent& event)
{
    if (drawings != nullptr && ! event.mods.isPopupMenu())                       // a right click asks for the selected drawing's menu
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

void CK_MainBlock::paintOverChildren (juce::Graphics& g)
{
    if (! colourProvider)
    {
        g.setColour (getSkinColour (skin::kline::grid));
        g.fillRect (0, 0, getWidth(), 1);
        if (data != nullptr && data->hasFailed())
            drawFailure (g, getChartArea());
    }
    if (active && axis != nullptr)
    {
        g.setColour (askColour (colourProvider, skin::kline::activeAxis));
        g.drawRect (axis->getBounds());
    }
}
