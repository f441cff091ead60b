#include "widgets/CallOutBox.h"

#include "widgets/Dialogs.h"

namespace
{
constexpr int dismissCommand = 0x4f83a04b;
constexpr int frontCheckInterval = 100;
constexpr float corner = 4.0f, arrowBase = 8.0f;         // half of the arrow's foot

enum Side { right, left, below, above };
constexpr Side sideOf (int placement) { return (Side) (std::clamp (placement, 0, 7) / 2); }
constexpr Side opposite (Side side)   { return (Side) (side ^ 1); }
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
    auto target = options.target;
    if (options.parent != nullptr)
        target = options.parent->getLocalArea (nullptr, target);

    const int width = content->getWidth() + 2 * options.inset, height = content->getHeight() + 2 * options.inset;
    const int arrow = isOpaque() ? 0 : juce::roundToInt (arrowLength);       // without a compositor it would stand in a filled strip
    const int distance = arrow + juce::roundToInt (targetGap);
    const juce::Point<int> offset = tipOffset.roundToInt();

    const auto placeAt = [&] (Side side) -> juce::Rectangle<int>
    {
        const bool second = options.placement % 2 == 1;
        if (side == right || side == left)
        {
            const int y = target.getCentreY() + (second ? height / 5 - height : -height / 5);
            return { side == right ? target.getRight() + distance : target.getX() - distance - width, y, width, height };
        }
        const int x = second ? target.getRight() - width : target.getX();
        return { x, side == below ? target.getBottom() + distance : target.getY() - distance - height, width, height };
    };
    const auto fits = [&] (Side side, juce::Rectangle<int> box)
    {
        return side == right ? box.getRight() <= room.getRight() : side == left ? box.getX() >= room.getX()
             : side == below ? box.getBottom() <= room.getBottom() : box.getY() >= room.getY();
    };

    auto side = sideOf (options.placement);
    if (! fits (side, placeAt (side)) && fits (opposite (side), placeAt (opposite (side))))
        side = opposite (side);
    const auto box = (placeAt (side) + offset).constrainedWithin (room);

    // The window holds the body and the arrow beside it.
    auto bounds = box;
    if (arrow > 0)
    {
        if (side == right) bounds = bounds.withLeft (box.getX() - arrow);
        if (side == left)  bounds = bounds.withRight (box.getRight() + arrow);
        if (side == below) bounds = bounds.withTop (box.getY() - arrow);
        if (side == above) bounds = bounds.withBottom (box.getBottom() + arrow);
    }

    frame = (box - bounds.getPosition()).toFloat().reduced (0.5f);
    outline.clear();
    if (arrow > 0)
    {
        // The tip points at the target's middle, as far as the body reaches.
        const float foot = corner + arrowBase;
        const auto middle = (target.getCentre() - bounds.getPosition()).toFloat();
        juce::Point<float> tip (juce::jlimit (frame.getX() + foot, juce::jmax (frame.getX() + foot, frame.getRight() - foot), middle.x),
                                juce::jlimit (frame.getY() + foot, juce::jmax (frame.getY() + foot, frame.getBottom() - foot), middle.y));
        if (side == right) tip.x = 0;
        if (side == left)  tip.x = (float) bounds.getWidth();
        if (side == below) tip.y = 0;
        if (side == above) tip.y = (float) bounds.getHeight();
        outline.addBubble (frame, (box - bounds.getPosition()).getUnion ({ bounds.getWidth(), bounds.getHeight() }).toFloat(),
                           tip, corner, arrowBase);
    }
    else
        outline.addRoundedRectangle (frame, corner);

    setBounds (bounds);
    resized();
    repaint();
}

void CFixDockCallOutBox::resized()
{
    content->setTopLeftPosition (juce::roundToInt (frame.getX() - 0.5f) + options.inset, juce::roundToInt (frame.getY() - 0.5f) + options.inset);
}

void CFixDockCallOutBox::childBoundsChanged (juce::Component*)
{
    if (content != nullptr && (content->getWidth() + 2 * options.inset != juce::roundToInt (frame.getWidth() + 1)
                               || content->getHeight() + 2 * options.inset != juce::roundToInt (frame.getHeight() + 1)))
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
    if (auto* peer = getPeer(); takesKeyboard && focusChecks > 0 && --focusChecks > 0 && peer != nullptr && ! peer->isFocused()
                                && juce::Process::isForegroundProcess())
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
