// Mouse events for widgets that are on no screen.
#pragma once

struct MousePress
{
    juce::Point<int> from {}, to {};                     // to: where it is released
    juce::ModifierKeys modifiers = juce::ModifierKeys::leftButtonModifier;
};

inline juce::MouseEvent makeMouseEvent (juce::Component& component, juce::Point<int> position, juce::Point<int> down, juce::ModifierKeys modifiers,
                                      int clicks = 1)
{
    const auto now = juce::Time::getCurrentTime();
    return { juce::Desktop::getInstance().getMainMouseSource(), position.toFloat(), modifiers, 0.0f, 0.0f, 0.0f, 0.0f, 0.0f,
             &component, &component, now, down.toFloat(), now, clicks, position != down };
}

// Only what is visible is found.
inline juce::Component* findAt (juce::Component& parent, juce::Point<int> position)
{
    parent.setVisible (true);
    return parent.getComponentAt (position);
}

inline juce::Button& findButtonAt (juce::Component& parent, juce::Point<int> position)
{
    return dynamic_cast<juce::Button&> (*findAt (parent, position));
}

// To the component that is at the position, as the toolkit would send it.
inline void press (juce::Component& parent, const MousePress& mouse)
{
    auto* target = findAt (parent, mouse.from);
    ASSERT_NE (target, nullptr);
    const auto down = target->getLocalPoint (&parent, mouse.from), up = target->getLocalPoint (&parent, mouse.to);

    target->mouseDown (makeMouseEvent (*target, down, down, mouse.modifiers));
    if (up != down)
        target->mouseDrag (makeMouseEvent (*target, up, down, mouse.modifiers));
    target->mouseUp (makeMouseEvent (*target, up, down, mouse.modifiers));
}

// As from the desktop, so that the keyboard follows the mouse.
inline void clickOnScreen (juce::Component& part, int button = juce::ModifierKeys::leftButtonModifier, int millisecondsHeld = 0)
{
    const auto place = part.getTopLevelComponent()->getLocalPoint (&part, part.getLocalBounds().getCentre()).toFloat();
    const auto start = juce::Time::currentTimeMillis();
    for (const auto& [buttons, time] : { std::pair (button, start), std::pair (0, start + millisecondsHeld) })
        part.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, place, buttons, 0, 0, time);
}

inline void click (juce::Component& parent, juce::Point<int> position, juce::ModifierKeys modifiers = juce::ModifierKeys::leftButtonModifier)
{
    press (parent, { position, position, modifiers });
}
