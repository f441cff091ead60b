#include "widgets/CallOutBox.h"

#include "widgets/Dialogs.h"

namespace
{
constexpr int dismissCommand = 0x4f83a04b;
constexpr int checkInterval = 100;                       // milliseconds
constexpr int numKeyboardChecks = 9;
constexpr float corner = 4.0f, arrowBase = 8.0f;         // half of the arrow's foot

enum class Side { right, left, below, above };           // of the target: where the box stands

// Placements come in pairs for each side.
constexpr Side getSide (CallOut::Placement placement) { return (Side) (placement / 2); }
constexpr CallOut::Placement getOpposite (CallOut::Placement placement) { return (CallOut::Placement) (placement ^ 2); }

// The area of a box that stands beside its target, without the arrow. At the right and left, a fifth of a "lower" box lies above the target's middle
// and four fifths below; of a "higher" box, four fifths lie above.
juce::Rectangle<int> placeBeside (juce::Rectangle<int> target, CallOut::Placement placement, int distance, juce::Point<int> size)
{
    const int right = target.getRight() + distance, left = target.getX() - distance - size.x;
    const int lower = target.getCentreY() - size.y / 5, higher = target.getCentreY() + size.y / 5 - size.y;
    const int below = target.getBottom() + distance, above = target.getY() - distance - size.y;
    const int withSameLeftEdge = target.getX(), withSameRightEdge = target.getRight() - size.x;
    const auto at = [size] (int x, int y) { return juce::Rectangle<int> (x, y, size.x, size.y); };
    switch (placement)
    {
        case CallOut::rightLower:     return at (right, lower);
        case CallOut::rightHigher:    return at (right, higher);
        case CallOut::leftLower:      return at (left, lower);
        case CallOut::leftHigher:     return at (left, higher);
        case CallOut::belowFromLeft:  return at (withSameLeftEdge, below);
        case CallOut::belowFromRight: return at (withSameRightEdge, below);
        case CallOut::aboveFromLeft:  return at (withSameLeftEdge, above);
        case CallOut::aboveFromRight: default: return at (withSameRightEdge, above);
    }
}

// True if a box on this side of its target ends within the room. Only the edge away from the target counts, as the box can be pushed back elsewhere.
bool hasRoomOnSide (juce::Rectangle<int> box, Side side, juce::Rectangle<int> room)
{
    switch (side)
    {
        case Side::right: return box.getRight() <= room.getRight();
        case Side::left:  return box.getX() >= room.getX();
        case Side::below: return box.getBottom() <= room.getBottom();
        case Side::above: default: return box.getY() >= room.getY();
    }
}

// The window of a box has room for an arrow, too, which leads back to the target: at the left of a box that stands at the target's right.
juce::Rectangle<int> addRoomForArrow (juce::Rectangle<int> box, Side sideOfTarget, int arrowLength)
{
    switch (sideOfTarget)
    {
        case Side::right: return box.withLeft (box.getX() - arrowLength);
        case Side::left:  return box.withRight (box.getRight() + arrowLength);
        case Side::below: return box.withTop (box.getY() - arrowLength);
        case Side::above: default: return box.withBottom (box.getBottom() + arrowLength);
    }
}

// The tip of the arrow that leads from a box back to its target: at the left edge of the window if the box stands at the target's right. It points
// at the target's middle, as far as the box reaches. All coordinates count from the window's corner.
juce::Point<float> findArrowTip (juce::Rectangle<float> box, Side sideOfTarget, juce::Rectangle<float> window, juce::Point<float> targetCentre)
{
    const auto nearest = box.reduced (corner + arrowBase).getConstrainedPoint (targetCentre);    // the arrow's foot stays off the round corners
    switch (sideOfTarget)
    {
        case Side::right: return { 0, nearest.y };
        case Side::left:  return { window.getWidth(), nearest.y };
        case Side::below: return { nearest.x, 0 };
        case Side::above: default: return { nearest.x, window.getHeight() };
    }
}

// The line around a box, and around its arrow if it has one. All coordinates count from the window's corner.
juce::Path makeOutline (juce::Rectangle<int> box, Side sideOfTarget, juce::Rectangle<int> window, juce::Point<int> targetCentre, bool hasArrow)
{
    juce::Path outline;
    const auto frame = box.toFloat().reduced (0.5f);     // along the middle of its outer pixels
    if (hasArrow)
    {
        const auto tip = findArrowTip (frame, sideOfTarget, window.toFloat(), targetCentre.toFloat());
        outline.addBubble (frame, window.toFloat(), tip, corner, arrowBase);
    }
    else
        outline.addRoundedRectangle (frame, corner);
    return outline;
}
}

// Opens a box, which deletes itself when it is closed.
juce::Component::SafePointer<CFixDockCallOutBox> CFixDockCallOutBox::launch (std::unique_ptr<juce::Component> content, const CallOut& options)
{
    auto* box = new CFixDockCallOutBox (std::move (content), options);
    const juce::Component::SafePointer<CFixDockCallOutBox> handle (box);
    box->setVisible (true);
    constexpr bool deletesItself = true;
    const bool takesKeyboard = box->isShowing();         // not within a parent that is hidden itself
    box->enterModalState (takesKeyboard, nullptr, deletesItself);
    box->keyboardChecksLeft = takesKeyboard ? numKeyboardChecks : 0;
    box->startTimer (checkInterval);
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
        setAlwaysOnTop (isAnyWindowOnTop());             // or the box would open behind such a window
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

// Puts the box beside its target. If there isn't enough room on the side that its placement asks for, it stands on the opposite side.
void CFixDockCallOutBox::updatePosition()
{
    const auto room = getRoom();
    const auto target = options.parent != nullptr ? options.parent->getLocalArea (nullptr, options.target) : options.target;
    const int shownArrow = isOpaque() ? 0 : juce::roundToInt (arrowLength);      // an opaque window would fill the room beside the arrow, too
    const auto placeAt = [&] (CallOut::Placement placement)
    {
        const juce::Point<int> size (content->getWidth() + 2 * options.inset, content->getHeight() + 2 * options.inset);
        return placeBeside (target, placement, shownArrow + juce::roundToInt (targetGap), size);
    };
    const auto hasRoom = [&] (CallOut::Placement placement) { return hasRoomOnSide (placeAt (placement), getSide (placement), room); };

    auto placement = options.placement;
    if (! hasRoom (placement) && hasRoom (getOpposite (placement)))
        placement = getOpposite (placement);

    const auto side = getSide (placement);
    const auto box = (placeAt (placement) + offset.roundToInt()).constrainedWithin (room);
    const auto window = addRoomForArrow (box, side, shownArrow);
    body = box - window.getPosition();                   // from now on, coordinates count from the window's corner
    outline = makeOutline (body, side, window.withZeroOrigin(), target.getCentre() - window.getPosition(), shownArrow > 0);
    setBounds (window);
    resized();
    repaint();
}

void CFixDockCallOutBox::resized()
{
    content->setTopLeftPosition (body.reduced (options.inset).getPosition());
}

// The box follows the size of its content.
void CFixDockCallOutBox::childBoundsChanged (juce::Component*)
{
    if (content != nullptr && content->getLocalBounds() != body.reduced (options.inset).withZeroOrigin())
        updatePosition();
}

void CFixDockCallOutBox::paint (juce::Graphics& g)
{
    g.setColour (options.fill);
    if (isOpaque())                                      // the outline's round corners would have to be transparent
        g.fillAll (options.fill.withAlpha (1.0f));
    else
        g.fillPath (outline);
}

void CFixDockCallOutBox::paintOverChildren (juce::Graphics& g)
{
    // The content may reach to the edge, so the outline is drawn over it.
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
    const bool isOpen = isCurrentlyModal (false);        // perhaps below another modal window
    if (! isOpen)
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

// Called when a mouse button is pressed outside the box. On the target, which opened the box, that only closes it: once the button is released,
// as the same click would otherwise open the box again. Anywhere else, the press closes the box and does its own work, too.
void CFixDockCallOutBox::inputAttemptWhenModal()
{
    const bool isOnTarget = options.target.contains (juce::Desktop::getMousePosition());
    if (! isOnTarget)
        return close();

    // The second click of the double click that opened the box doesn't close it.
    const bool endsDoubleClick = juce::Desktop::getInstance().getMainMouseSource().getNumberOfMultipleClicks() >= 2;
    if (! endsDoubleClick)
        closesOnRelease = true;
}

// Looks ten times a second whether the box has to close, and right after it has opened whether another window has taken its keyboard.
void CFixDockCallOutBox::timerCallback()
{
    if (closesOnRelease && ! isMouseButtonDownAnywhere())
        return close();

    const bool hasJustOpened = keyboardChecksLeft > 0;
    if (hasJustOpened)
    {
        --keyboardChecksLeft;
        takeKeyboardBack();
    }

    // The box closes when another program comes to the front. Without a window manager no program is ever "in front", so the box first has to
    // have had the keyboard.
    hadFocus = hadFocus || hasKeyboardFocus (true);
    if (hadFocus && ! juce::Process::isForegroundProcess())
        dismiss();
}

// Shortly after a click has opened the box, the window manager may give the keyboard to the clicked window. The toolkit doesn't notice that: it
// may still believe that the content has the keyboard.
void CFixDockCallOutBox::takeKeyboardBack()
{
    auto* window = getPeer();
    if (window == nullptr || window->isFocused() || ! juce::Process::isForegroundProcess())
        return;
    if (content->hasKeyboardFocus (true))
        window->grabFocus();
    else
        content->grabKeyboardFocus();
}
