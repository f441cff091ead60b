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

// A box, such as a calendar, opens beside its target, for instance a button. This is the area of the box.
juce::Rectangle<int> placeBeside (juce::Rectangle<int> target, CallOut::Placement placement, int distance, juce::Point<int> size)
{
    const juce::Rectangle<int> box (size.x, size.y);
    const int right = target.getRight() + distance, left = target.getX() - distance;
    const int below = target.getBottom() + distance, above = target.getY() - distance;

    // At the right or left of the target, a box can have a "lower" or a "higher" placement: four fifths of the box lie
    // below the middle of the target, or four fifths lie above the middle.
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

// A box will open beside its target, such as a button, and must stay within a room, such as the screen. `box` is the
// area planned for it, and `side` says where this area lies. This tells whether the edge farthest from the target is
// within the room: a box at the right of its target, for instance, must not reach beyond the right edge of the screen.
// On the other sides, the box can still be pushed back into the room.
bool isFarEdgeInRoom (juce::Rectangle<int> box, BoxSide side, juce::Rectangle<int> room)
{
    switch (side)
    {
        case BoxSide::rightOfTarget: return box.getRight() <= room.getRight();
        case BoxSide::leftOfTarget:  return box.getX() >= room.getX();
        case BoxSide::belowTarget:   return box.getBottom() <= room.getBottom();
        case BoxSide::aboveTarget: default: return box.getY() >= room.getY();
    }
}

// A box opens beside its target, such as a button, and must stay within a room, such as the screen. It gets the wanted
// placement, or the opposite one if there is room only on that side of the target.
CallOut::Placement choosePlacement (CallOut::Placement wanted, juce::Rectangle<int> target, int distance, juce::Point<int> size,
                                    juce::Rectangle<int> room)
{
    const auto opposite = getOpposite (wanted);
    const bool fits = isFarEdgeInRoom (placeBeside (target, wanted, distance, size), getSide (wanted), room);
    const bool fitsOpposite = isFarEdgeInRoom (placeBeside (target, opposite, distance, size), getSide (opposite), room);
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

// A box opens beside its target, such as a button, and points at the target with an arrow. `boxWithArrow` is the area
// of the box, enlarged towards the target by the length of the arrow. This finds the point at which the arrow ends.
juce::Point<float> findArrowTip (juce::Rectangle<float> box, BoxSide side, juce::Rectangle<float> boxWithArrow, juce::Point<float> targetCentre)
{
    // The arrow stands opposite the middle of the target, or as near to it as the round corners of the box allow.
    const auto nearestInBox = box.reduced (corner + halfArrowWidth).getConstrainedPoint (targetCentre);

    // The tip lies on that edge of the enlarged area which is turned towards the target.
    switch (side)
    {
        case BoxSide::rightOfTarget: return { boxWithArrow.getX(), nearestInBox.y };
        case BoxSide::leftOfTarget:  return { boxWithArrow.getRight(), nearestInBox.y };
        case BoxSide::belowTarget:   return { nearestInBox.x, boxWithArrow.getY() };
        case BoxSide::aboveTarget: default: return { nearestInBox.x, boxWithArrow.getBottom() };
    }
}

// Makes the outline of a small box that opens beside its target, such as a button. An arrow points from the box at the
// middle of the target. `box` is the area without the arrow, and `boxWithArrow` the area with it; if there is no arrow,
// both are equal. `side` tells on which side of the target the box lies.
juce::Path makeOutline (juce::Rectangle<float> box, BoxSide side, juce::Rectangle<float> boxWithArrow, juce::Point<float> targetCentre)
{
    // The outline will be drawn as a line that is one pixel wide. At the very edge of the box, the outer half of the
    // line would be cut off. So the outline runs half a pixel further inside.
    constexpr float halfLineWidth = 0.5f;
    const auto slightlySmallerBox = box.reduced (halfLineWidth);

    juce::Path outline;
    const bool hasArrow = boxWithArrow != box;
    if (hasArrow)
    {
        // A "bubble" is a rounded rectangle with an arrow.
        const auto arrowTip = findArrowTip (slightlySmallerBox, side, boxWithArrow, targetCentre);
        outline.addBubble (slightlySmallerBox, boxWithArrow, arrowTip, corner, halfArrowWidth);
    }
    else
        outline.addRoundedRectangle (slightlySmallerBox, corner);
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

// Places the box beside its target, such as the button that opened it, and then moves it by `offset`.
// If there is only room on the opposite side of the target, the box goes there.
void CFixDockCallOutBox::updatePosition()
{
    // The box must stay within this area: its parent or, if it has none, the screen.
    const auto room = getRoom();

    // The target is given in screen coordinates. A box within a parent is placed in the coordinates of the parent.
    const auto target = options.parent != nullptr ? options.parent->getLocalArea (nullptr, options.target) : options.target;

    // Between the box and the target lie the arrow, if there is one, and a gap.
    const int shownArrowLength = hasArrow() ? juce::roundToInt (arrowLength) : 0;
    const int distance = shownArrowLength + juce::roundToInt (targetGap);

    const int margins = 2 * options.inset;
    const juce::Point<int> size (content->getWidth() + margins, content->getHeight() + margins);
    const auto placement = choosePlacement (options.placement, target, distance, size, room);
    const auto box = placeBeside (target, placement, distance, size) + offset.roundToInt();
    moveTo (box.constrainedWithin (room), placement, shownArrowLength, target);
}

// A box, such as a calendar, opens beside its target, for instance a button. This component consists of the box and an
// arrow that points at the target. `box` and `target` are areas of the parent or, without a parent, of the screen.
void CFixDockCallOutBox::moveTo (juce::Rectangle<int> box, CallOut::Placement placement, int shownArrowLength, juce::Rectangle<int> target)
{
    const auto side = getSide (placement);
    const auto boxWithArrow = addRoomForArrow (box, side, shownArrowLength);

    // Within this component, coordinates begin at its upper left corner. "Local" areas have these coordinates.
    const auto upperLeft = boxWithArrow.getPosition();
    const auto localBox = box - upperLeft, localBoxWithArrow = boxWithArrow - upperLeft;
    const auto localTargetCentre = (target - upperLeft).getCentre();
    outline = makeOutline (localBox.toFloat(), side, localBoxWithArrow.toFloat(), localTargetCentre.toFloat());
    setBounds (boxWithArrow);

    // The content, such as the calendar, stands in the box, a little away from its edges.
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

// Closes the box, so that the user can go on with the rest of the program. The toolkit then deletes the box.
void CFixDockCallOutBox::close()
{
    if (! isOpen())
        return;
    stopTimer();

    // The content wouldn't notice that the box around it is hidden. So it is hidden itself: a calendar, for instance,
    // then reports that it was closed.
    content->setVisible (false);
    setVisible (false);

    constexpr int noResult = 0;
    exitModalState (noResult);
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

// The user has pressed the mouse on the button that opened this box. The box closes when he releases the mouse:
// if it closed at once, the button would get the click, too, and open the box again.
void CFixDockCallOutBox::closeWhenClickEnds()
{
    // The first click of a double click has just opened the box. The second one leaves it open.
    const bool isSecondOfDoubleClick = juce::Desktop::getInstance().getMainMouseSource().getNumberOfMultipleClicks() >= 2;
    if (! isSecondOfDoubleClick)
        closesOnMouseRelease = true;
}

// While the box is open, this is called ten times a second. It closes the box when the user turns to another program, or
// has once more clicked the button that opened it.
void CFixDockCallOutBox::timerCallback()
{
    // closesOnMouseRelease is true if the user has pressed the mouse on the button once more. The box stays open until
    // he releases the mouse, as the button would otherwise get this click, too, and open the box again.
    if (closesOnMouseRelease && ! isMouseButtonDownAnywhere())
        return close();

    // The click that opened the box may have given the keyboard to the window with the button. In its first second, the
    // box takes the keyboard back.
    keepKeyboardAfterOpening();

    // On a desktop without a window manager, no program ever counts as being in front, and the box never gets the
    // keyboard. So only a box that has had the keyboard is closed when this program isn't in front.
    constexpr bool orItsContent = true;
    if (hasKeyboardFocus (orItsContent))
        hasHadKeyboard = true;
    if (hasHadKeyboard && ! juce::Process::isForegroundProcess())
        close();
}

// When a click has opened the box, the desktop may still give the keyboard to the window that was clicked.
// In its first second, the box takes the keyboard back.
void CFixDockCallOutBox::keepKeyboardAfterOpening()
{
    // The timer calls this ten times a second, until no ticks are left.
    if (keyboardTicksLeft == 0)
        return;
    --keyboardTicksLeft;

    // If the user has turned to another program, that one keeps the keyboard.
    auto* window = getPeer();
    const bool hasLostKeyboard = window != nullptr && ! window->isFocused() && juce::Process::isForegroundProcess();
    if (! hasLostKeyboard)
        return;

    // The toolkit may not have noticed the loss, and still believe that the keyboard belongs to the content of the box.
    // content->grabKeyboardFocus() would do nothing then, so the window itself asks the desktop for the keyboard.
    constexpr bool orPartOfIt = true;
    const bool isLossUnnoticed = content->hasKeyboardFocus (orPartOfIt);
    if (isLossUnnoticed)
        window->grabFocus();
    else
        content->grabKeyboardFocus();
}
