#include "widgets/CallOutBox.h"

#include "widgets/Dialogs.h"

namespace
{
constexpr int dismissCommand = 0x4f83a04b;
constexpr int tickInterval = 100;                        // milliseconds
constexpr int ticksToKeepKeyboard = 9;                   // after a box has opened
constexpr float corner = 4.0f, halfArrowWidth = 8.0f;

enum class BoxSide { rightOfTarget, leftOfTarget, belowTarget, aboveTarget };

// There are two placements for each side: two at the right, then two at the left, two below and two above. Opposite sides differ in the second bit.
constexpr BoxSide getSide (CallOut::Placement placement) { return (BoxSide) (placement / 2); }
constexpr CallOut::Placement getOpposite (CallOut::Placement placement) { return (CallOut::Placement) (placement ^ 2); }

// The area of a box beside its target. A box at the right or left lies lower or higher than its target: four fifths of the box are below the middle
// of the target, or above it.
juce::Rectangle<int> placeBeside (juce::Rectangle<int> target, CallOut::Placement placement, int distance, juce::Point<int> size)
{
    const int right = target.getRight() + distance, left = target.getX() - distance - size.x;
    const int below = target.getBottom() + distance, above = target.getY() - distance - size.y;
    const int fifth = size.y / 5, fourFifths = size.y - fifth;
    const int lower = target.getCentreY() - fifth, higher = target.getCentreY() - fourFifths;
    const int fromLeftEdge = target.getX(), fromRightEdge = target.getRight() - size.x;
    const auto at = [size] (int x, int y) { return juce::Rectangle<int> (x, y, size.x, size.y); };
    switch (placement)
    {
        case CallOut::rightLower:     return at (right, lower);
        case CallOut::rightHigher:    return at (right, higher);
        case CallOut::leftLower:      return at (left, lower);
        case CallOut::leftHigher:     return at (left, higher);
        case CallOut::belowFromLeft:  return at (fromLeftEdge, below);
        case CallOut::belowFromRight: return at (fromRightEdge, below);
        case CallOut::aboveFromLeft:  return at (fromLeftEdge, above);
        case CallOut::aboveFromRight: default: return at (fromRightEdge, above);
    }
}

// True if the box ends within the room on the side away from its target. On the other sides, the box can still be pushed back into the room.
bool hasRoomOnSide (juce::Rectangle<int> box, BoxSide side, juce::Rectangle<int> room)
{
    switch (side)
    {
        case BoxSide::rightOfTarget: return box.getRight() <= room.getRight();
        case BoxSide::leftOfTarget:  return box.getX() >= room.getX();
        case BoxSide::belowTarget:   return box.getBottom() <= room.getBottom();
        case BoxSide::aboveTarget: default: return box.getY() >= room.getY();
    }
}

// The area of a box together with the arrow that leads from the box towards its target.
juce::Rectangle<int> addRoomForArrow (juce::Rectangle<int> box, BoxSide side, int arrowLength)
{
    switch (side)
    {
        case BoxSide::rightOfTarget: return box.withLeft (box.getX() - arrowLength);
        case BoxSide::leftOfTarget:  return box.withRight (box.getRight() + arrowLength);
        case BoxSide::belowTarget:   return box.withTop (box.getY() - arrowLength);
        case BoxSide::aboveTarget: default: return box.withBottom (box.getBottom() + arrowLength);
    }
}

// The tip of the arrow lies on the edge of the window, as near to the middle of the target as the round corners of the box allow.
juce::Point<float> findArrowTip (juce::Rectangle<float> box, BoxSide side, juce::Rectangle<float> window, juce::Point<float> targetCentre)
{
    const auto nearest = box.reduced (corner + halfArrowWidth).getConstrainedPoint (targetCentre);
    switch (side)
    {
        case BoxSide::rightOfTarget: return { window.getX(), nearest.y };
        case BoxSide::leftOfTarget:  return { window.getRight(), nearest.y };
        case BoxSide::belowTarget:   return { nearest.x, window.getY() };
        case BoxSide::aboveTarget: default: return { nearest.x, window.getBottom() };
    }
}

// The outline of a box, together with an arrow towards its target if the window is larger than the box.
juce::Path makeOutline (juce::Rectangle<float> box, BoxSide side, juce::Rectangle<float> window, juce::Point<float> targetCentre)
{
    const auto frame = box.reduced (0.5f);               // along the middle of the outer pixels
    const bool hasArrow = window != box;
    juce::Path outline;
    if (hasArrow)
        outline.addBubble (frame, window, findArrowTip (frame, side, window, targetCentre), corner, halfArrowWidth);
    else
        outline.addRoundedRectangle (frame, corner);
    return outline;
}
}

// Opens a box, which deletes itself when it is closed. In its first second, the box takes the keyboard back if another window gets the keyboard.
juce::Component::SafePointer<CFixDockCallOutBox> CFixDockCallOutBox::launch (std::unique_ptr<juce::Component> content, const CallOut& options)
{
    auto* box = new CFixDockCallOutBox (std::move (content), options);
    const juce::Component::SafePointer<CFixDockCallOutBox> handle (box);
    box->setVisible (true);
    constexpr bool deletesItself = true;
    const bool takesKeyboard = box->isShowing();         // not within a parent that is hidden itself
    box->enterModalState (takesKeyboard, nullptr, deletesItself);
    box->ticksLeftToKeepKeyboard = takesKeyboard ? ticksToKeepKeyboard : 0;
    box->startTimer (tickInterval);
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
        setOpaque (! juce::Desktop::canUseSemiTransparentWindows());     // an opaque box has neither round corners nor an arrow
        addToDesktop (juce::ComponentPeer::windowIsTemporary);
    }
    setWantsKeyboardFocus (true);
    updatePosition();
}

// What the box must not leave: its parent, or the screen on which the target lies.
juce::Rectangle<int> CFixDockCallOutBox::getRoom() const
{
    if (options.parent != nullptr)
        return options.parent->getLocalBounds();
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForRect (options.target);
    return display != nullptr ? display->userArea : juce::Rectangle<int> (0, 0, 1920, 1080);
}

// Puts the box beside its target. If there isn't enough room on the side that its placement asks for, the box stands on the opposite side.
void CFixDockCallOutBox::updatePosition()
{
    const auto room = getRoom();
    const auto target = options.parent != nullptr ? options.parent->getLocalArea (nullptr, options.target) : options.target;
    const int shownArrowLength = isOpaque() ? 0 : juce::roundToInt (arrowLength);        // an opaque box has no arrow
    const int distance = shownArrowLength + juce::roundToInt (targetGap);
    const juce::Point<int> size (content->getWidth() + 2 * options.inset, content->getHeight() + 2 * options.inset);

    auto side = getSide (options.placement);
    auto box = placeBeside (target, options.placement, distance, size);
    const auto oppositeSide = getSide (getOpposite (options.placement));
    const auto oppositeBox = placeBeside (target, getOpposite (options.placement), distance, size);
    if (! hasRoomOnSide (box, side, room) && hasRoomOnSide (oppositeBox, oppositeSide, room))
    {
        side = oppositeSide;
        box = oppositeBox;
    }
    box = (box + offset.roundToInt()).constrainedWithin (room);

    const auto window = addRoomForArrow (box, side, shownArrowLength);
    const auto boxInWindow = box - window.getPosition(), targetInWindow = target - window.getPosition();
    outline = makeOutline (boxInWindow.toFloat(), side, window.withZeroOrigin().toFloat(), targetInWindow.getCentre().toFloat());
    setBounds (window);
    content->setTopLeftPosition (boxInWindow.getPosition().translated (options.inset, options.inset));
    repaint();
}

// The content may have changed its size.
void CFixDockCallOutBox::childBoundsChanged (juce::Component*) { updatePosition(); }

void CFixDockCallOutBox::paint (juce::Graphics& g)
{
    if (isOpaque())                                      // an opaque box has no round corners
        return g.fillAll (options.fill.withAlpha (1.0f));
    g.setColour (options.fill);
    g.fillPath (outline);
}

// Draws the line around the box, also over the content, which may reach to the edge.
void CFixDockCallOutBox::paintOverChildren (juce::Graphics& g)
{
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

void CFixDockCallOutBox::dismiss() { postCommandMessage (dismissCommand); }

void CFixDockCallOutBox::handleCommandMessage (int command)
{
    if (command == dismissCommand)
        close();
}

// Closes the box, which is deleted a moment later.
void CFixDockCallOutBox::close()
{
    constexpr bool hasToBeForemost = false;
    const bool isOpen = isCurrentlyModal (hasToBeForemost);
    if (! isOpen)
        return;
    stopTimer();
    content->setVisible (false);                         // A calendar, for instance, reports that it was closed.
    setVisible (false);
    exitModalState (0);
}

bool CFixDockCallOutBox::keyPressed (const juce::KeyPress& key)
{
    if (key != juce::KeyPress::escapeKey)
        return false;
    dismiss();
    return true;
}

// Pressing a mouse button outside the box closes the box. On the target, which is usually the button that opens the box, the box closes only when the
// mouse button is released: otherwise the same click would open the box again.
void CFixDockCallOutBox::inputAttemptWhenModal()
{
    const bool isOnTarget = options.target.contains (juce::Desktop::getMousePosition());
    if (! isOnTarget)
        return close();

    // The first click of a double click has just opened the box. The second click doesn't close it.
    const bool isSecondClick = juce::Desktop::getInstance().getMainMouseSource().getNumberOfMultipleClicks() >= 2;
    if (! isSecondClick)
        closesOnRelease = true;
}

// Closes the box after a click on its target, and when another program comes to the front.
void CFixDockCallOutBox::timerCallback()
{
    if (closesOnRelease && ! isMouseButtonDownAnywhere())
        return close();

    // The window manager may give the keyboard to the window in which the user has just clicked to open the box.
    if (ticksLeftToKeepKeyboard > 0)
    {
        --ticksLeftToKeepKeyboard;
        takeLostKeyboardBack();
    }

    // Without a window manager, no program counts as being in front. The box doesn't get the keyboard then, and stays open.
    hadKeyboard = hadKeyboard || hasKeyboardFocus (true);
    const bool isOtherProgramInFront = hadKeyboard && ! juce::Process::isForegroundProcess();
    if (isOtherProgramInFront)
        close();
}

// Gives the keyboard to the box again if another window of this program has got it. The toolkit may not have noticed that, and still believe that the
// content has the keyboard.
void CFixDockCallOutBox::takeLostKeyboardBack()
{
    auto* window = getPeer();
    if (window == nullptr || window->isFocused() || ! juce::Process::isForegroundProcess())
        return;
    if (content->hasKeyboardFocus (true))
        window->grabFocus();
    else
        content->grabKeyboardFocus();
}
