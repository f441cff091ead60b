// The conditions of one kind of funds: 综合优选 as a switch, which leaves the choice to the server, and two to tick.
#pragma once

#include "widgets/Placeholders.h"
#include "widgets/Toggles.h"

class CAppendCondition : public juce::Component
{
public:
    struct State
    {
        bool first = false, second = false, serverChooses = false;               // serverChooses: 综合优选, which the others can't go with
        bool operator== (const State&) const = default;
    };

    CAppendCondition();

    void show (int kindOfFunds, const State& state);                             // reports nothing
    std::function<void (const State& state)> onChange;                           // by the user

    static juce::StringArray getNamesOfChosen (int kindOfFunds, const State& state);

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    CImageButton serverChoice;
    juce::Label serverChoiceCaption, otherConditionsCaption;
    QuestionComponent explanation;
    CToggleButton first { {} }, second { {} };
};
