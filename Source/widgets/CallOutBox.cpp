#include "widgets/CallOutBox.h"

#include "widgets/Dialogs.h"

namespace
{
constexpr int dismissCommand = 0x4f83a04b;
constexpr int frontCheckInterval = 100;
constexpr float corner = 4.0f, arrowBase = 8.0f;         // half of the arrow's foot

enum Side { right, left, below, above };                 // each with two placements, in the same order
constexpr Side sideOf (int placement)        { return (Side) (std::clamp (placement, 0, 7) / 2); }
constexpr bool isAtOtherEdge (int placement) { return placement % 2 == 1; }
constexpr Side opposite (Side side)          { return (Side) (side ^ 1); }

// The body on one side of the target. Below and above, their left edges are equal, with otherEdge their right ones. To the right and left, a
// fifth of the body lies above the target's middle, with otherEdge four fifths.
juce::Rectangle<int> placeBeside (juce::Rectangle<int> target, Side side, bool otherEdge, int distance, int width, int height)
{
    const int x = otherEdge ? target.getRight() - width : target.getX();
    const int y = target.getCentreY() + (otherEdge ? height / 5 - height : -height / 5);
    switch (side)
    {
        case right: return { target.getRight() + distance, y, width, height };
        case left:  return { target.getX() - distance - width, y, width, height };
        case below: return { x, target.getBottom() + distance, width, height };
        case above: default: return { x, target.getY() - distance - height, width, height };
    }
}

bool fits (juce::Rectangle<int> body, Side side, juce::Rectangle<int> room)
{
    switch (side)
    {
        case right: return body.getRight() <= room.getRight();
        case left:  return body.getX() >= room.getX();
        case below: return body.getBottom() <= room.getBottom();
        case above: default: return body.getY() >= room.getY();
    }
}

// The window holds the body and the arrow beside it.
juce::Rectangle<int> addArrow (juce::Rectangle<int> body, Side side, int length)
{
    switch (side)
    {
        case right: return body.withLeft (body.getX() - length);
        case left:  return body.withRight (body.getRight() + length);
        case below: return body.withTop (body.getY() - length);
        case above: default: return body.withBottom (body.getBottom() + length);
    }
}

// The arrow points at the target's middle, as far as the body reaches. Coordinates count from the window's corner.
juce::Point<float> findTip (juce::Rectangle<float> body, Side side, juce::Rectangle<float> window, juce::Point<float> middle)
{
    const auto tip = body.reduced (corner + arrowBase).getConstrainedPoint (middle);
    switch (side)
    {
        case right: return { 0, tip.y };
        case left:  return { window.getWidth(), tip.y };
        case below: return { tip.x, 0 };
        case above: default: return { tip.x, window.getHeight() };
    }
}
}

juce::Component::SafePointer<CFixDockCallOutBox> CFixDockCallOutBox::launch (std::unique_ptr<juce::Component> content, const CallOut& options)
{
    // Modal components delete themselves when they are dismissed.
    auto* box = new CFixDockCallOutBox (std::move (content), options);
    const juce::Component::SafePointer<CFixDockCallOutBox> handle (box);
    box->setVisible (true);
    box->takesKeyboard = box->isShowing();
    box->enterModalState (box->takesKeyboard, nullptr, true);
    box->startTimer (frontCheckInterval);
    return handle;
}

CFixDockCallOutBox::CFixDockCallOutBox (std::unique_ptr<juce::Component> newContent, const CallOut& newOptions)
    : content (std::move (newContent)), options (newOptions)
{
    addAndMakeVisible (*content);
    if (options.parent != nullptr)
        options.parent->addChildComponent (this);
    else
    {
        setAlwaysOnTop (isAnyWindowOnTop());
        setOpaque (! juce::Desktop::canUseSemiTransparentWindows());
        addToDesktop (juce::ComponentPeer::windowIsTemporary);
    }
    setWantsKeyboardFocus (true);
    updatePosition();
}

juce::Rectangle<int> CFixDockCallOutBox::getRoom() const
{
    if (options.parent != nullptr)
        return options.parent->getLocalBounds();
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForRect (options.target);
    return display != nullptr ? display->userArea : juce::Rectangle<int> (0, 0, 1920, 1080);
}

void CFixDockCallOutBox::updatePosition()
{
    const auto room = getRoom();
    const auto target = options.parent != nullptr ? options.parent->getLocalArea (nullptr, options.target) : options.target;
    const int arrow = isOpaque() ? 0 : juce::roundToInt (arrowLength);       // without a compositor, an arrow would stand in a filled strip

    const int width = content->getWidth() + 2 * options.inset, height = content->getHeight() + 2 * options.inset;
    const auto placeAt = [&] (Side side)
    {
        return placeBeside (target, side, isAtOtherEdge (options.placement), arrow + juce::roundToInt (targetGap), width, height);
    };
    auto side = sideOf (options.placement);
    if (! fits (placeAt (side), side, room) && fits (placeAt (opposite (side)), opposite (side), room))
        side = opposite (side);
    const auto place = (placeAt (side) + tipOffset.roundToInt()).constrainedWithin (room);
    const auto bounds = addArrow (place, side, arrow);

    body = place - bounds.getPosition();
    const auto frame = body.toFloat().reduced (0.5f);    // along the middle of its outer pixels
    outline.clear();
    if (arrow > 0)
    {
        const auto window = bounds.withZeroOrigin().toFloat();
        const auto middle = (target.getCentre() - bounds.getPosition()).toFloat();
        outline.addBubble (frame, window, findTip (frame, side, window, middle), corner, arrowBase);
    }
    else
        outline.addRoundedRectangle (frame, corner);

    setBounds (bounds);
    resized();
    repaint();
}

void CFixDockCallOutBox::resized()
{
    content->setTopLeftPosition (body.reduced (options.inset).getPosition());
}

void CFixDockCallOutBox::childBoundsChanged (juce::Component*)
{
    if (content != nullptr && content->getLocalBounds() != body.reduced (options.inset).withZeroOrigin())
        updatePosition();
}

void CFixDockCallOutBox::paint (juce::Graphics& g)
{
    g.setColour (options.fill);
    if (isOpaque())                                      // then corners cannot be transparent
        g.fillAll (options.fill.withAlpha (1.0f));
    else
        g.fillPath (outline);
}

void CFixDockCallOutBox::paintOverChildren (juce::Graphics& g)
{
    // The content may reach to the edge.
    g.setColour (options.outline);
    if (isOpaque())
        g.drawRect (getLocalBounds());
    else
        g.strokePath (outline, juce::PathStrokeType (1.0f));
}

bool CFixDockCallOutBox::hitTest (int x, int y)
{
    return isOpaque() || outline.contains ((float) x + 0.5f, (float) y + 0.5f);
}

//==============================================================================
void CFixDockCallOutBox::dismiss()
{
    postCommandMessage (dismissCommand);
}

void CFixDockCallOutBox::handleCommandMessage (int command)
{
    if (command == dismissCommand)
        close();
}

void CFixDockCallOutBox::close()
{
    if (! isCurrentlyModal (false))
        return;
    stopTimer();
    content->setVisible (false);                         // tells the content that nobody sees it any more
    setVisible (false);
    exitModalState (0);                                  // deletes the box later
}

bool CFixDockCallOutBox::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::escapeKey)
        return false;
    dismiss();
    return true;
}

void CFixDockCallOutBox::inputAttemptWhenModal()
{
    // A click on the target only closes the box. It does so after the release: what follows the press would open the box again.
    // Any other click also does its own work.
    // The second half of a double click belongs to the first, which opened the box.
    if (options.target.contains (juce::Desktop::getMousePosition()))
    {
        if (juce::Desktop::getInstance().getMainMouseSource().getNumberOfMultipleClicks() < 2)
            closesOnRelease = true;
    }
    else
        close();
}

void CFixDockCallOutBox::timerCallback()
{
    if (closesOnRelease && ! isMouseButtonDownAnywhere())
        return close();

    // The window manager may only now give the focus to the window whose click opened the box, unnoticed by the toolkit.
    const bool isNew = takesKeyboard && focusChecks > 0;
    if (isNew)
        --focusChecks;
    if (auto* peer = getPeer(); isNew && peer != nullptr && ! peer->isFocused() && juce::Process::isForegroundProcess())
    {
        if (content->hasKeyboardFocus (true))
            peer->grabFocus();
        else
            content->grabKeyboardFocus();
    }

    // Without a window manager no program is ever "in front", so the box first has to have the focus.
    hadFocus = hadFocus || hasKeyboardFocus (true);
    if (hadFocus && ! juce::Process::isForegroundProcess())
        dismiss();
}
