#include "widgets/CallOutBox.h"

#include "widgets/Dialogs.h"

namespace
{
constexpr int dismissCommand = 0x4f83a04b;
constexpr int tickInterval = 100;                        // milliseconds
constexpr int ticksToKeepKeyboard = 9;                   // after the box has opened
constexpr float corner = 4.0f, halfArrowWidth = 8.0f;

enum class BoxSide { rightOfTarget, leftOfTarget, belowTarget, aboveTarget };

// There are two placements for each side: two at the right, then two at the left, two below and two above. Opposite sides differ in the second bit.
constexpr BoxSide getSide (CallOut::Placement placement) { return (BoxSide) (placement / 2); }
constexpr CallOut::Placement getOpposite (CallOut::Placement placement) { return (CallOut::Placement) (placement ^ 2); }

// The area of a box beside its target.
juce::Rectangle<int> placeBeside (juce::Rectangle<int> target, CallOut::Placement placement, int distance, juce::Point<int> size)
{
    const juce::Rectangle<int> box (size.x, size.y);
    const int right = target.getRight() + distance, left = target.getX() - distance;
    const int below = target.getBottom() + distance, above = target.getY() - distance;
    // Four fifths of a lower box lie below the middle of the target, and four fifths of a higher box lie above it.
    const int topOfLowerBox = target.getCentreY() - size.y / 5, bottomOfHigherBox = target.getCentreY() + size.y / 5;
    switch (placement)
    {
        case CallOut::rightLower:     return box.withX (right).withY (topOfLowerBox);
        case CallOut::rightHigher:    return box.withX (right).withBottomY (bottomOfHigherBox);
        case CallOut::leftLower:      return box.withRightX (left).withY (topOfLowerBox);
        case CallOut::leftHigher:     return box.withRightX (left).withBottomY (bottomOfHigherBox);
        case CallOut::belowFromLeft:  return box.withX (target.getX()).withY (below);
        case CallOut::belowFromRight: return box.withRightX (target.getRight()).withY (below);
        case CallOut::aboveFromLeft:  return box.withX (target.getX()).withBottomY (above);
        case CallOut::aboveFromRight: default: return box.withRightX (target.getRight()).withBottomY (above);
    }
}

// True if there is enough room on this side of the target: a box at the right, for example, must not reach beyond the right edge of the room.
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

// The wanted placement, or the opposite one if there is room only on that side of the target.
CallOut::Placement choosePlacement (CallOut::Placement wanted, juce::Rectangle<int> target, int distance, juce::Point<int> size,
                                    juce::Rectangle<int> room)
{
    const auto opposite = getOpposite (wanted);
    const bool fits = hasRoomOnSide (placeBeside (target, wanted, distance, size), getSide (wanted), room);
    const bool fitsOpposite = hasRoomOnSide (placeBeside (target, opposite, distance, size), getSide (opposite), room);
    return ! fits && fitsOpposite ? opposite : wanted;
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

// Where the arrow of a box ends: as near to the middle of the target as the round corners of the box allow.
juce::Point<float> findArrowTip (juce::Rectangle<float> box, BoxSide side, juce::Rectangle<float> boxWithArrow, juce::Point<float> targetCentre)
{
    const auto nearest = box.reduced (corner + halfArrowWidth).getConstrainedPoint (targetCentre);
    switch (side)
    {
        case BoxSide::rightOfTarget: return { boxWithArrow.getX(), nearest.y };
        case BoxSide::leftOfTarget:  return { boxWithArrow.getRight(), nearest.y };
        case BoxSide::belowTarget:   return { nearest.x, boxWithArrow.getY() };
        case BoxSide::aboveTarget: default: return { nearest.x, boxWithArrow.getBottom() };
    }
}

// The outline of a box. If the area around the box has room for an arrow, an arrow points from the box at the target.
juce::Path makeOutline (juce::Rectangle<float> box, BoxSide side, juce::Rectangle<float> area, juce::Point<float> targetCentre)
{
    constexpr float halfLineWidth = 0.5f;
    const auto frame = box.reduced (halfLineWidth);
    const bool hasRoomForArrow = area != box;
    juce::Path outline;
    if (hasRoomForArrow)
        outline.addBubble (frame, area, findArrowTip (frame, side, area, targetCentre), corner, halfArrowWidth);
    else
        outline.addRoundedRectangle (frame, corner);
    return outline;
}
}

// Opens a box that closes by itself when the user turns to something else.
juce::Component::SafePointer<CFixDockCallOutBox> CFixDockCallOutBox::launch (std::unique_ptr<juce::Component> content, const CallOut& options)
{
    const juce::Component::SafePointer<CFixDockCallOutBox> box (new CFixDockCallOutBox (std::move (content), options));
    box->open();
    return box;
}

// Opens the box. If it is on the screen, it takes the keyboard, and for a second takes it back from any other window of the program.
void CFixDockCallOutBox::open()
{
    setVisible (true);
    constexpr bool isDeletedWhenClosed = true;
    const bool isOnScreen = isShowing();
    enterModalState (isOnScreen, nullptr, isDeletedWhenClosed);
    if (isOnScreen)
        keyboardTicksLeft = ticksToKeepKeyboard;
    startTimer (tickInterval);                           // the timer also closes the box when the user turns to another program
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

// Puts the box beside its target, on a side where there is enough room, and moves it by the offset.
void CFixDockCallOutBox::updatePosition()
{
    const auto room = getRoom();
    // The target is given in screen coordinates. A box within a parent is placed in the coordinates of the parent.
    const auto target = options.parent != nullptr ? options.parent->getLocalArea (nullptr, options.target) : options.target;
    const int shownArrowLength = hasArrow() ? juce::roundToInt (arrowLength) : 0;
    const int distance = shownArrowLength + juce::roundToInt (targetGap);
    const juce::Point<int> size (content->getWidth() + 2 * options.inset, content->getHeight() + 2 * options.inset);
    const auto placement = choosePlacement (options.placement, target, distance, size, room);
    const auto box = placeBeside (target, placement, distance, size) + offset.roundToInt();
    moveTo (box.constrainedWithin (room), placement, shownArrowLength, target);
}

// Moves the box, and makes its arrow point at the target.
void CFixDockCallOutBox::moveTo (juce::Rectangle<int> box, CallOut::Placement placement, int shownArrowLength, juce::Rectangle<int> target)
{
    const auto side = getSide (placement);
    const auto bounds = addRoomForArrow (box, side, shownArrowLength);
    const auto localBox = box - bounds.getPosition(), localTarget = target - bounds.getPosition();
    outline = makeOutline (localBox.toFloat(), side, bounds.withZeroOrigin().toFloat(), localTarget.getCentre().toFloat());
    setBounds (bounds);
    content->setTopLeftPosition (localBox.reduced (options.inset).getPosition());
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

bool CFixDockCallOutBox::hitTest (int x, int y) { return isOpaque() || outline.contains ((float) x + 0.5f, (float) y + 0.5f); }

void CFixDockCallOutBox::dismiss() { postCommandMessage (dismissCommand); }

void CFixDockCallOutBox::handleCommandMessage (int command)
{
    if (command == dismissCommand)
        close();
}

// Closes the box, which then deletes itself. The content is hidden first, so that it notices its end: a calendar reports that it was closed.
void CFixDockCallOutBox::close()
{
    if (! isOpen())
        return;
    stopTimer();
    content->setVisible (false);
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

// Closes the box after a click outside it.
void CFixDockCallOutBox::inputAttemptWhenModal()
{
    const bool isOnOpeningButton = options.target.contains (juce::Desktop::getMousePosition());
    if (isOnOpeningButton)
        closeWhenClickEnds();                            // If the box closed at once, the button would get this click, and open it again.
    else
        close();
}

// The user has clicked the button that opened the box. The box closes when he releases the mouse.
void CFixDockCallOutBox::closeWhenClickEnds()
{
    const bool isSecondOfDoubleClick = juce::Desktop::getInstance().getMainMouseSource().getNumberOfMultipleClicks() >= 2;
    if (! isSecondOfDoubleClick)                         // The first click of a double click has just opened the box, which stays open.
        closesOnMouseRelease = true;
}

// Closes the box when the mouse is released after a click that shall close it, or when the user turns from the box to another program.
// Without a window manager, no program is ever in front, and the box never gets the keyboard: it stays open then.
void CFixDockCallOutBox::timerCallback()
{
    if (closesOnMouseRelease && ! isMouseButtonDownAnywhere())
        return close();
    keepKeyboardAfterOpening();
    if (hasKeyboardFocus (true))
        hadKeyboard = true;
    if (hadKeyboard && ! juce::Process::isForegroundProcess())
        close();
}

// In its first second, the box takes the keyboard back if another window of the program has got it.
void CFixDockCallOutBox::keepKeyboardAfterOpening()
{
    if (keyboardTicksLeft == 0)                          // the first second is over
        return;
    --keyboardTicksLeft;
    auto* window = getPeer();
    const bool hasLostKeyboard = window != nullptr && ! window->isFocused() && juce::Process::isForegroundProcess();
    if (! hasLostKeyboard)
        return;
    if (content->hasKeyboardFocus (true))                // The toolkit hasn't noticed the loss: content->grabKeyboardFocus() would do nothing.
        window->grabFocus();
    else
        content->grabKeyboardFocus();
}
