// The account dialogs as a user has them: texts typed into fields by their hints, buttons pressed by their captions, against
// the market data library's own account server.
#pragma once

#include <gtest/gtest.h>

#include "Login/AccountForm.h"
#include "QZ_Common/Json.h"
#include "tests/support/Exchange.h"
#include "tests/support/MessageLoop.h"
#include "widgets/Dialogs.h"

namespace login_test
{
constexpr int serverTime = 30000;                        // its first answers wait for slow password hashes

template <typename Wanted> Wanted* find (juce::Component& parent, const std::function<bool (Wanted&)>& fits)
{
    for (auto* child : parent.getChildren())
    {
        if (! child->isVisible())
            continue;
        if (auto* found = dynamic_cast<Wanted*> (child); found != nullptr && fits (*found))
            return found;
        if (auto* found = find<Wanted> (*child, fits))
            return found;
    }
    return nullptr;
}

inline FormField* findField (juce::Component& parent, const juce::String& hint)
{
    return find<FormField> (parent, [&] (FormField& field) { return field.getEditor().getTextToShowWhenEmpty().startsWith (hint); });
}

inline void type (juce::Component& parent, const juce::String& hint, const juce::String& text)
{
    auto* field = findField (parent, hint);
    ASSERT_NE (field, nullptr) << hint;
    field->getEditor().setText (text);
}

inline juce::String textIn (juce::Component& parent, const juce::String& hint)
{
    auto* field = findField (parent, hint);
    return field != nullptr ? field->getPassword() : "no field"_s + hint;
}

inline void press (juce::Component& parent, const juce::String& caption)
{
    auto* button = find<juce::Button> (parent, [&] (juce::Button& candidate)
    {
        return candidate.getButtonText() == caption && candidate.isEnabled();
    });
    ASSERT_NE (button, nullptr) << caption;
    if (auto* toggle = dynamic_cast<juce::ToggleButton*> (button))
        toggle->setToggleState (true, juce::sendNotificationSync);
    else
        button->onClick();
}

// True when the text stands somewhere in the dialog.
inline bool shows (juce::Component& parent, const juce::String& text)
{
    return find<juce::Label> (parent, [&] (juce::Label& label) { return label.getText() == text; }) != nullptr;
}

// Runs the steps in the dialog of that title, as soon as a modal call opens it. Steps may wait.
class InDialog : private juce::Timer
{
public:
    InDialog (const juce::String& dialogTitle, std::function<void (juce::Component&)> actions)
        : title (dialogTitle), steps (std::move (actions))
    {
        startTimer (20);
    }
    ~InDialog() override { EXPECT_TRUE (done) << title << " was not opened"; }

private:
    void timerCallback() override
    {
        auto* dialog = juce::Component::getCurrentlyModalComponent();
        if (dialog == nullptr || dialog->getName() != title)
            return;
        stopTimer();
        done = true;
        steps (*dialog);
    }

    const juce::String title;
    std::function<void (juce::Component&)> steps;
    bool done = false;
};
}
