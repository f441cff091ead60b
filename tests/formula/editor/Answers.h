// Answers the dialogs that a test meets, in their order, and remembers what they said.
#pragma once

#include "widgets/Dialogs.h"

class Answers final : private juce::Timer
{
public:
    explicit Answers (std::vector<std::function<void (CQZCommonDialog&)>> newSteps) : steps (std::move (newSteps)) { startTimer (5); }
    explicit Answers (int result) : Answers ({ [result] (CQZCommonDialog& dialog) { dialog.exitModalState (result); } }) {}

    juce::StringArray said;

private:
    void timerCallback() override
    {
        auto* dialog = dynamic_cast<CQZCommonDialog*> (juce::Component::getCurrentlyModalComponent());
        if (dialog == nullptr || dialog == answered || (size_t) said.size() >= steps.size())
            return;
        answered = dialog;
        said.add (dialog->getContentComponent()->getTitle());
        steps[(size_t) said.size() - 1] (*dialog);
    }

    std::vector<std::function<void (CQZCommonDialog&)>> steps;
    juce::Component::SafePointer<juce::Component> answered;
};
