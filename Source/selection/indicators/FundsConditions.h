// The conditions of one kind of funds: 综合优选 as a switch, which leaves the choice to the server, and two to tick.
#pragma once

#include "widgets/Placeholders.h"
#include "widgets/Toggles.h"

class CAppendCondition : public juce::Component
{
public:
    struct State
    {
        bool isFirstOn = false, isSecondOn = false, serverChoosesShares = false;  // the last: 综合优选, without the others
        bool operator== (const State&) const = default;
    };

    CAppendCondition();

    void show (int kindOfFunds, const State& state);                             // reports nothing
    std::function<void (const State& state)> onChange;                           // by the user

    static juce::StringArray getNamesOfConditions (int kindOfFunds, const State& conditions);

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    CImageButton serverChoice;
    juce::Label serverChoiceCaption, otherConditionsCaption;
    QuestionComponent questionMark;
    CToggleButton first { {} }, second { {} };
};
