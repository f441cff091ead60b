// The chart's cross-hair, mouse and keys.
#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/page/ChartMenus.h"
#include "K_Chart/page/KChart.h"
#include "K_Chart/series/BarPeriods.h"
#include "shell/framework/PageCommands.h"

namespace
{
constexpr int bigStep = 10;                              // bars, with Ctrl
constexpr int belowNewsMarks = 18;

int numberOf (const juce::KeyPress& key)                 // 1 to 9 in either row; 0 none
{
    const int code = key.getKeyCode();
    if (code >= '1' && code <= '9')
        return code - '0';
    if (code > juce::KeyPress::numberPad0 && code <= juce::KeyPress::numberPad9)
        return code - juce::KeyPress::numberPad0;
    return 0;
}
}

// ---------------------------------------------------------------------------------------------------------------------
// Cross-hair

void QZ_KChart::showCrossHair (int slot)
{
    if (isLite && ! hasIndexList)
        return;

    const auto& data = pricePane.getData();
    const int last = data.getLastIndex() - data.getFirstIndex();
    if (last < 0)
        return;
    crossHairAtMouse = slot < 0;
    if (! crossHair.isVisible())                         // else it may have been dragged elsewhere
        barWindow->setTopLeftPosition (crossHair.getBounds().getPosition().translated (0, belowNewsMarks));
    crossHair.setVisible (true);
    crossHair.toFront (false);
    barWindow->setVisible (true);
    barWindow->toFront (false);
    if (crossHairAtMouse)
        return crossHair.setPosition (crossHair.getMouseXYRelative().toFloat());
    pricePane.getData().setAnchorOffset (juce::jmin (slot, last));
    placeCrossHair();
}

void QZ_KChart::hideCrossHair()
{
    crossHair.setVisible (false);
    barWindow->setVisible (false);
    pricePane.getData().setAnchorOffset (-1);
    hideCursorLabels();
}

void QZ_KChart::moveCrossHair (int bars)
{
    auto& data = pricePane.getData();
    const int last = data.getLastIndex() - data.getFirstIndex(), slot = data.getAnchorOffset() + bars;
    crossHairAtMouse = false;
    data.setAnchorOffset (juce::jlimit (0, std::max (last, 0), slot));
    if (slot < 0 || slot > last)
    {
        pricePane.scrollBars (bars, true);
        data.setAnchorOffset (slot < 0 ? 0 : data.getLastIndex() - data.getFirstIndex());
    }
    placeCrossHair();
}

// The bar stays the same while the chart moves under it; so the line follows. With other bars the line keeps its place.
void QZ_KChart::placeCrossHair()
{
    if (! crossHair.isVisible())
        return;
    auto onPane = pricePane.pointOfIndex (getData().getAnchorOffset());
    if (onPane.x < 0)
    {
        crossHair.setPosition (crossHair.getPosition()); // finds the bar that stands there now
        onPane = pricePane.pointOfIndex (getData().getAnchorOffset());
        if (onPane.x < 0 || crossHairAtMouse)
            return;
    }
    auto position = crossHair.getLocalPoint (&pricePane, onPane);
    if (crossHairAtMouse)
        position.y = crossHair.getPosition().y;
    crossHair.setPosition (position);
}

void QZ_KChart::onReticleMoved (juce::Point<float>& position)
{
    auto onPage = getLocalPoint (&crossHair, position);
    const int slot = pricePane.indexAtX ((int) onPage.x - pricePane.getX());
    pricePane.getData().setAnchorOffset (slot);
    if (slot >= 0)
    {
        onPage.x = getLocalPoint (&pricePane, pricePane.pointOfIndex (slot)).x;
        position.x = crossHair.getLocalPoint (this, onPage).x;
    }
    barWindow->update();
    showCursorLabels (onPage);
}

void QZ_KChart::refreshCursorLabels()
{
    if (crossHair.isVisible())
        placeCrossHair();
    else if (! showsCursorLabels)
        return;
    else if (const auto mouse = getMouseXYRelative(); crossHair.getBounds().contains (mouse))
        showAxisLabels (mouse.toFloat());
    else
        hideCursorLabels();
}

void QZ_KChart::mainScaleChanged()
{
    legend.updateLegend();
    refreshCursorLabels();
}

void QZ_KChart::showCursorLabels (juce::Point<float> position)
{
    showAxisLabels (position);
    legend.updateLegend();
    for (const auto& pane : indicators.getPanes())
        pane->refreshLegend();
}

void QZ_KChart::showAxisLabels (juce::Point<float> position)
{
    showsCursorLabels = true;
    timeAxis->showCursorTimeAt (position.x - (float) timeAxis->getX());
    auto& axis = pricePane.getPriceAxis();
    if (isOnPricePane (position.toInt()))
        axis.showCursorValueAt (axis.getLocalPoint (this, position));
    else
        axis.hideCursorValue();
    for (const auto& pane : indicators.getPanes())
        if (! pane->getBounds().contains (position.toInt()))
            pane->hideVernier();
}

void QZ_KChart::hideCursorLabels()
{
    showsCursorLabels = false;
    timeAxis->hideCursorTime();
    pricePane.getPriceAxis().hideCursorValue();
    legend.updateLegend();
    for (const auto& pane : indicators.getPanes())
    {
        pane->hideVernier();
        pane->refreshLegend();
    }
}

int QZ_KChart::findPane (juce::Point<int> position) const
{
    const auto& panes = indicators.getPanes();
    for (size_t i = 0; i < panes.size(); ++i)
        if (panes[i]->getBounds().contains (position))
            return (int) i;
    return -2;
}

// The panes let the mouse through, so that range selection and cross-hair work over all of them.
void QZ_KChart::passMouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (this).getPosition();
    for (const auto& pane : indicators.getPanes())
        if (pane->getBounds().contains (position))
            pane->mouseMove (event.getEventRelativeTo (pane.get()));
        else
            pane->mouseExit (event.getEventRelativeTo (pane.get()));
}

void QZ_KChart::openMinutes (int slot)
{
    const auto& data = pricePane.getData();
    if (const auto time = data.getBarTime (data.getFirstIndex() + slot); slot >= 0 && time > 0)
        minuteDialog.show (getStockCode(), time);
}

// ---------------------------------------------------------------------------------------------------------------------
// Mouse

void QZ_KChart::mouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (this).getPosition();
    if (std::exchange (lastMouse, position) == position)
        return;

    passMouseMove (event);
    const bool onBorder = paneLayout.findBorder (paneArea, position.y) > 0;
    setMouseCursor (onBorder ? juce::MouseCursor::UpDownResizeCursor : juce::MouseCursor::NormalCursor);
    if (! crossHair.getBounds().contains (position))
    {
        if (! crossHair.isVisible())
            hideCursorLabels();
        return;
    }
    if (! crossHair.isVisible())
        return showCursorLabels (position.toFloat());
    crossHairAtMouse = true;
    crossHair.setPosition ((position - crossHair.getBounds().getPosition()).toFloat());
}

void QZ_KChart::mouseExit (const juce::MouseEvent&)
{
    const auto mouse = getMouseXYRelative();             // may still be on a button of a pane
    if (! crossHair.isVisible() && ! (reallyContains (mouse, true) && paneArea.contains (mouse.y)))
        hideCursorLabels();
}

void QZ_KChart::mouseDown (const juce::MouseEvent& event)
{
    BaseComponent::mouseDown (event);
    if (isForDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (this).position;
    if (const int index = findPane (position.toInt()); index >= 0)
    {
        auto& pane = *indicators.getPanes()[(size_t) index];
        pane.mouseDown (event.getEventRelativeTo (&pane));
        indicators.select (&pane);
    }
    else if (isOnPricePane (position.toInt()))
    {
        pricePane.mouseDown (event.getEventRelativeTo (&pricePane));
        indicators.select (nullptr);
    }
    draggedBorder = event.mods.isLeftButtonDown() ? paneLayout.findBorder (paneArea, (int) position.y) : 0;
    if (draggedBorder == 0 && event.mods.isLeftButtonDown() && crossHair.getBounds().toFloat().contains (position))
        range->beginAt (position);
}

void QZ_KChart::mouseDrag (const juce::MouseEvent& event)
{
    if (isForDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (this).position;
    if (draggedBorder > 0)
    {
        paneLayout.dragBorder (paneArea, draggedBorder, (int) position.y);
        return layoutPanes();
    }
    if (event.mods.isLeftButtonDown())
        range->dragTo (position);
    if (crossHair.isVisible())
        mouseMove (event);
}

void QZ_KChart::mouseUp (const juce::MouseEvent& event)
{
    if (isForDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (this).position;
    if (event.mods.isPopupMenu())
        return showContextMenu (position.toInt());
    if (std::exchange (draggedBorder, 0) > 0 || ! range->endAt (position))
        return;

    CBuryPopupMenu menu (this);
    menu.addItem (chartMenu::zoomToRange, "放大"_s);
    menu.addItem (chartMenu::rangeStatistics, "区间统计"_s);
    menu.showAsync ({}, [alive = SafePointer<QZ_KChart> (this)] (int id)
    {
        if (alive != nullptr)
            id == 0 ? alive->range->cancel() : alive->menuItemChosen (id);
    });
}

void QZ_KChart::mouseDoubleClick (const juce::MouseEvent& event)
{
    if (isForDrawings (event))
        return;
    const auto position = event.getEventRelativeTo (this).position;
    if (! event.mods.isLeftButtonDown() || ! crossHair.getBounds().toFloat().contains (position))
        return;
    const auto toggleCrossHair = [this] { crossHair.isVisible() ? hideCrossHair() : showCrossHair(); };
    if (hasIndexList)
        return toggleCrossHair();
    if (isLite)
    {
        if (getStockCode().isNotEmpty())
            openStockKLine ({ .sender = getComponentName(), .params = params }, makeKChartParams (pricePane.getData().getPeriod(), {}));
        return;
    }
    if (const int pane = findPane (position.toInt()); pane >= 0)
    {
        paneLayout.toggleEnlarged (pane + 1);
        return layoutPanes();
    }
    if (! isOnPricePane (position.toInt()))
        return;

    // The candle itself opens its day; beside it, but in its column, the cross-hair comes and goes.
    const auto& view = pricePane.getView();
    const auto onView = position - pricePane.getPosition().toFloat() - pricePane.getChartArea().getPosition().toFloat();
    const int slot = view.getSlots().getSlot (onView.x);
    if (slot < 0 || slot >= (int) view.getBars().size())
        return;
    const auto& bar = view.getBars()[(size_t) slot];
    if (onView.y >= bar.highPoint.y && onView.y <= bar.lowPoint.y)
        openMinutes (slot);
    else
        toggleCrossHair();
}

void QZ_KChart::mouseWheelMove (const juce::MouseEvent&, const juce::MouseWheelDetails& wheel)
{
    if (wheel.deltaY != 0.0f && ! isCell)                // NOLINT: nothing turned
        stepSecurity (wheel.deltaY > 0.0f ? -1 : 1);
}

// ---------------------------------------------------------------------------------------------------------------------
// Keys

bool QZ_KChart::keyPressed (const juce::KeyPress& key)
{
    if (arrowKeyPressed (key) || controlKeyPressed (key))
        return true;

    const int code = key.getKeyCode();
    auto& data = pricePane.getData();
    if (key == juce::KeyPress::pageUpKey || key == juce::KeyPress::pageDownKey)
        return stepSecurity (key == juce::KeyPress::pageUpKey ? -1 : 1), true;
    if (code == juce::KeyPress::F8Key || code == '[')
        return selectPeriod ((data.getPeriod() + 1) % (quarterBars + 1)), true;
    if (code == ']')
        return selectPeriod (data.getPeriod() - 1), true;
    if (auto& palette = *CDrawLineTools::getInstance(); key == juce::KeyPress::escapeKey && palette.isVisible() && palette.getParentComponent() == this)
        return palette.setVisible (false), true;
    if (key == juce::KeyPress::escapeKey && crossHair.isVisible())
        return hideCrossHair(), true;
    if (key == juce::KeyPress::spaceKey && crossHair.isVisible())
        return openMinutes (data.getAnchorOffset()), true;
    if (key == juce::KeyPress::tabKey)
        return pricePane.keyPressed (key);

    if (getStockCode().isEmpty())
        return false;
    if (key == juce::KeyPress::deleteKey && pricePane.keyPressed (key))
        return true;
    if (key == juce::KeyPress::deleteKey || key == juce::KeyPress::insertKey)
        return changeGroup (GroupName (getMyStockGroupName()), key == juce::KeyPress::insertKey);
    if (key == juce::KeyPress::returnKey || code == juce::KeyPress::F5Key)
    {
        if (isLite)
            openStockKLine ({ .sender = getComponentName(), .params = params }, makeKChartParams (data.getPeriod(), {}));
        else
            openStockDetail (StockView::minute);
        return true;
    }
    if (code == juce::KeyPress::F10Key && ! isLite && ! data.getSecurity().isIndex())
        return openStockDetail (StockView::companyData), true;
    return false;
}

bool QZ_KChart::arrowKeyPressed (const juce::KeyPress& key)
{
    auto& data = pricePane.getData();
    const int code = key.getKeyCode(), last = data.getLastIndex() - data.getFirstIndex();
    if (code == juce::KeyPress::leftKey || code == juce::KeyPress::rightKey)
    {
        if (isLite && ! hasIndexList)
            return false;
        const int step = key.getModifiers() == juce::ModifierKeys (juce::ModifierKeys::ctrlModifier) ? bigStep : 1;
        const int opened = minuteDialog.isOpen() ? data.indexOfTime (minuteDialog.getTime()) - data.getFirstIndex() : -1;
        if (! crossHair.isVisible() && opened >= 0 && opened <= last)
            showCrossHair (opened);                      // on from the day that is open
        if (! crossHair.isVisible())
            showCrossHair (code == juce::KeyPress::leftKey ? std::max (last, 0) : 0);
        else
            moveCrossHair (code == juce::KeyPress::leftKey ? -step : step);
        if (minuteDialog.isOpen())
            openMinutes (data.getAnchorOffset());
        return true;
    }
    if (code == juce::KeyPress::upKey || code == juce::KeyPress::downKey)
    {
        pricePane.keyPressed (key);
        return true;
    }
    if ((code == juce::KeyPress::homeKey || code == juce::KeyPress::endKey) && crossHair.isVisible())
    {
        showCrossHair (code == juce::KeyPress::homeKey ? 0 : std::max (last, 0));
        return true;
    }
    return false;
}

bool QZ_KChart::controlKeyPressed (const juce::KeyPress& key)
{
    if (key.getModifiers().isAltDown())
    {
        const int number = numberOf (key);
        if (number > 0 && ! isLite)
            setPaneCount (number - 1);
        return number > 0 && ! isLite;
    }
    if (! key.getModifiers().isCtrlDown())
        return false;
    switch (juce::CharacterFunctions::toLowerCase ((juce::juce_wchar) key.getKeyCode()))
    {
        case 'n': setAdjustMode (notAdjusted); return true;
        case 'v': setAdjustMode (adjustedForward); return true;
        case 'b': setAdjustMode (adjustedBackward); return true;
        default:  return false;
    }
}
