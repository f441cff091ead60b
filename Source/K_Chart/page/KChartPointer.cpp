// The chart's mouse and keys.
#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/page/ChartMenus.h"
#include "K_Chart/page/KChart.h"
#include "K_Chart/series/BarPeriods.h"
#include "shell/framework/PageCommands.h"

namespace
{
constexpr int bigStep = 10;                              // bars, with Ctrl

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
// Mouse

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

void QZ_KChart::mouseMove (const juce::MouseEvent& event)
{
    const auto position = event.getEventRelativeTo (this).getPosition();
    if (std::exchange (lastMouse, position) == position)
        return;

    passMouseMove (event);
    const bool onBorder = paneLayout.findBorder (paneArea, position.y) > 0;
    setMouseCursor (onBorder ? juce::MouseCursor::UpDownResizeCursor : juce::MouseCursor::NormalCursor);
    cursor->mouseMoved (position);
}

void QZ_KChart::mouseExit (const juce::MouseEvent&)
{
    const auto mouse = getMouseXYRelative();             // may still be on a button of a pane
    if (! (reallyContains (mouse, true) && paneArea.contains (mouse.y)))
        cursor->mouseLeft();
}

// Escape hides the cross-hair or the tools, and doesn't leave the page.
void QZ_KChart::keepKeyboard()
{
    if ((cursor->isCrossHairOn() || hasDrawingTools()) && isShowing() && ! hasKeyboardFocus (true))
        grabKeyboardFocus();
}

bool QZ_KChart::hasDrawingTools() const
{
    const auto* palette = CDrawLineTools::getInstanceWithoutCreating();
    return palette != nullptr && palette->isVisible() && palette->getParentComponent() == this;
}

void QZ_KChart::mouseDown (const juce::MouseEvent& event)
{
    BaseComponent::mouseDown (event);
    keepKeyboard();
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
    if (draggedBorder == 0 && event.mods.isLeftButtonDown() && cursor->getArea().toFloat().contains (position))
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
    if (cursor->isCrossHairOn())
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
    if (! event.mods.isLeftButtonDown() || ! cursor->getArea().toFloat().contains (position))
        return;
    const auto toggleCrossHair = [this]
    {
        cursor->isCrossHairOn() ? cursor->hideCrossHair() : cursor->showCrossHair();
        keepKeyboard();
    };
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

void QZ_KChart::mouseWheelMove (const juce::MouseEvent& event, const juce::MouseWheelDetails& wheel)
{
    if (isInColumn)
        return BaseComponent::mouseWheelMove (event, wheel);
    if (wheel.deltaY != 0.0f && ! isCell)                // NOLINT: nothing turned
        stepSecurity (wheel.deltaY > 0.0f ? -1 : 1);
}

// ---------------------------------------------------------------------------------------------------------------------
// Keys

bool QZ_KChart::keyPressed (const juce::KeyPress& key)
{
    if (arrowKeyPressed (key))
        return keepKeyboard(), true;
    if (controlKeyPressed (key))
        return true;

    const int code = key.getKeyCode();
    auto& data = pricePane.getData();
    if (! isInColumn && (key == juce::KeyPress::pageUpKey || key == juce::KeyPress::pageDownKey))
        return stepSecurity (key == juce::KeyPress::pageUpKey ? -1 : 1), true;
    if (code == juce::KeyPress::F8Key || code == '[')
        return selectPeriod ((data.getPeriod() + 1) % (quarterBars + 1)), true;
    if (code == ']')
        return selectPeriod (data.getPeriod() - 1), true;
    if (key == juce::KeyPress::escapeKey && hasDrawingTools())
        return CDrawLineTools::getInstance()->setVisible (false), true;
    if (key == juce::KeyPress::escapeKey && cursor->isCrossHairOn())
        return cursor->hideCrossHair(), true;
    if (key == juce::KeyPress::spaceKey && cursor->isCrossHairOn())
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
        if (! cursor->isCrossHairOn() && opened >= 0 && opened <= last)
            cursor->showCrossHair (opened);              // on from the day that is open
        if (! cursor->isCrossHairOn())
            cursor->showCrossHair (code == juce::KeyPress::leftKey ? std::max (last, 0) : 0);
        else
            cursor->moveCrossHair (code == juce::KeyPress::leftKey ? -step : step);
        if (minuteDialog.isOpen())
            openMinutes (data.getAnchorOffset());
        return true;
    }
    if (code == juce::KeyPress::upKey || code == juce::KeyPress::downKey)
    {
        pricePane.keyPressed (key);
        return true;
    }
    if ((code == juce::KeyPress::homeKey || code == juce::KeyPress::endKey) && cursor->isCrossHairOn())
    {
        cursor->showCrossHair (code == juce::KeyPress::homeKey ? 0 : std::max (last, 0));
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
