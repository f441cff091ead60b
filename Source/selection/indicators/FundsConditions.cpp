#include "selection/indicators/FundsConditions.h"

#include "constants/ConstantText.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int switchPicture = 60;
const auto serverChoiceName = "综合优选"_s;

constexpr struct { ConstantText first, second; } conditionNames[]
{
    { "高管连续增持", "高管集中增持" }, { "短期高胜率席位最新买入", "中期高胜率席位20天内买入" }, { "主力火速增持", "主力主导增持" }
};
}

// Buttons: 综合优选, with which the server chooses the shares, and two conditions that can be ticked instead.
CAppendCondition::CAppendCondition() : question ("打开开关特色指标与其他条件不可使用，为您智能筛选优质股票。"_s)
{
    serverChoice.setClickingTogglesState (true);
    addAndMakeVisible (serverChoice);

    const auto font = makeYaHeiFont (20.0f);
    for (auto* label : { &serverChoiceCaption, &otherConditionsCaption })
    {
        label->setFont (font);
        label->setBorderSize ({});
        addAndMakeVisible (label);
    }
    serverChoiceCaption.setText (serverChoiceName, juce::dontSendNotification);
    otherConditionsCaption.setText ("其它条件："_s, juce::dontSendNotification);
    question.setMouseCursor (juce::MouseCursor::PointingHandCursor);
    addAndMakeVisible (question);
    for (auto* toggle : { &first, &second })
    {
        toggle->setFont (font);
        addAndMakeVisible (toggle);
    }
    for (auto* button : std::initializer_list<juce::Button*> { &serverChoice, &first, &second })
        button->onClick = [this] { reportUserChoice(); };
    lookAndFeelChanged();
}

// Shows the two conditions of a kind of funds, and which are on. While the server chooses the shares, no condition can be ticked.
void CAppendCondition::show (int fundsType, const State& state)
{
    const auto type = static_cast<size_t> (fundsType);
    if (type < std::size (conditionNames))
    {
        first.setButtonText (conditionNames[type].first);
        second.setButtonText (conditionNames[type].second);
    }
    serverChoice.setToggleState (state.serverChooses, juce::dontSendNotification);
    first.setToggleState (state.first, juce::dontSendNotification);
    second.setToggleState (state.second, juce::dontSendNotification);
    first.setEnabled (! state.serverChooses);
    second.setEnabled (! state.serverChooses);
    resized();
}

void CAppendCondition::reportUserChoice()
{
    if (onChange)
        onChange ({ first.getToggleState(), second.getToggleState(), serverChoice.getToggleState() });
}

juce::StringArray CAppendCondition::getNames (int fundsType, const State& state)
{
    const auto type = static_cast<size_t> (fundsType);
    juce::StringArray names;
    if (state.serverChooses)
        names.add (serverChoiceName);
    else if (type < std::size (conditionNames))
    {
        if (state.first)
            names.add (conditionNames[type].first);
        if (state.second)
            names.add (conditionNames[type].second);
    }
    return names;
}

void CAppendCondition::resized()
{
    auto area = getLocalBounds().withTrimmedLeft (20);
    const auto placeFromLeft = [&area] (juce::Component& child, int width, int gap)
    {
        child.setBounds (area.removeFromLeft (width));
        area.removeFromLeft (gap);
    };
    const auto getCaptionWidth = [] (const juce::Label& label) { return getTextWidth (label.getFont(), label.getText()) + 2; };

    const auto picture = findPicture (switchPicture);
    serverChoice.setBounds (area.removeFromLeft (picture.getWidth()).withSizeKeepingCentre (picture.getWidth(), picture.getHeight()));
    area.removeFromLeft (10);
    placeFromLeft (serverChoiceCaption, getCaptionWidth (serverChoiceCaption), 10);
    question.setBounds (area.removeFromLeft (18).withSizeKeepingCentre (18, 18));
    area.removeFromLeft (25);
    placeFromLeft (otherConditionsCaption, getCaptionWidth (otherConditionsCaption), 8);
    placeFromLeft (first, first.getSuitWidth(), 20);
    placeFromLeft (second, second.getSuitWidth(), 0);
}

void CAppendCondition::lookAndFeelChanged()
{
    if (const auto pictures = findPictures (switchPicture); pictures.size() >= 2)
        serverChoice.setImages (pictures[1], pictures[0]);
    serverChoiceCaption.setColour (juce::Label::textColourId, findColour (skin::selection::text));
    otherConditionsCaption.setColour (juce::Label::textColourId, findColour (skin::selection::accent));
    for (auto* toggle : { &first, &second })
        toggle->setColour (juce::ToggleButton::textColourId, findColour (skin::selection::text));
}

void CAppendCondition::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (skin::window::separator));
    g.fillRect (0, 0, getWidth(), 1);
    g.fillRect (0, getHeight() - 1, getWidth(), 1);
}
