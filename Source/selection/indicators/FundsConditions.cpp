#include "selection/indicators/FundsConditions.h"

#include "constants/ConstantText.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int switchPicture = 60;
const auto serverChoiceName = "综合优选"_s;

constexpr struct { ConstantText first, second; } conditionNames[]            // of executives, seats at the exchange, and the main force
{
    { "高管连续增持", "高管集中增持" }, { "短期高胜率席位最新买入", "中期高胜率席位20天内买入" }, { "主力火速增持", "主力主导增持" }
};
}

// Creates the switch 综合优选, with which the server chooses the shares, and toggles for two conditions, which get their names in show().
CAppendCondition::CAppendCondition() : questionMark ("打开开关特色指标与其他条件不可使用，为您智能筛选优质股票。"_s)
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
    questionMark.setMouseCursor (juce::MouseCursor::PointingHandCursor);
    addAndMakeVisible (questionMark);                    // shows its text while the mouse is over it
    for (auto* toggle : { &first, &second })
    {
        toggle->setFont (font);
        addAndMakeVisible (toggle);
    }
    const auto report = [this] { runCallback (onChange, State { first.getToggleState(), second.getToggleState(), serverChoice.getToggleState() }); };
    for (auto* button : std::initializer_list<juce::Button*> { &serverChoice, &first, &second })
        button->onClick = report;
    lookAndFeelChanged();
}

// The page lists shares that a kind of investors (`kindOfFunds`) buys, such as company executives. These buttons show
// how the user has narrowed the list: by two conditions, or by a switch that lets the server choose the shares.
void CAppendCondition::show (int kindOfFunds, const State& state)
{
    // Each kind has two conditions of its own.
    first.setButtonText (conditionNames[kindOfFunds].first);
    second.setButtonText (conditionNames[kindOfFunds].second);
    serverChoice.setToggleState (state.serverChoosesShares, juce::dontSendNotification);
    first.setToggleState (state.isFirstOn, juce::dontSendNotification);
    second.setToggleState (state.isSecondOn, juce::dontSendNotification);

    // The conditions don't count while the server chooses.
    first.setEnabled (! state.serverChoosesShares);
    second.setEnabled (! state.serverChoosesShares);

    // The new names need other widths.
    resized();
}

// The names of the conditions that the user has switched on for a kind of funds.
juce::StringArray CAppendCondition::getNamesOfConditions (int kindOfFunds, const State& conditions)
{
    if (conditions.serverChoosesShares)
        return { serverChoiceName };
    juce::StringArray names;
    if (conditions.isFirstOn)
        names.add (conditionNames[kindOfFunds].first);
    if (conditions.isSecondOn)
        names.add (conditionNames[kindOfFunds].second);
    return names;
}

void CAppendCondition::resized()
{
    auto area = getLocalBounds().withTrimmedLeft (20);
    const auto takeFromLeft = [&area] (int width, int gapBehind)
    {
        const auto place = area.removeFromLeft (width);
        area.removeFromLeft (gapBehind);
        return place;
    };
    const auto getCaptionWidth = [] (const juce::Label& label) { return getTextWidth (label.getFont(), label.getText()) + 2; };

    const auto picture = findPicture (switchPicture);
    serverChoice.setBounds (takeFromLeft (picture.getWidth(), 10).withSizeKeepingCentre (picture.getWidth(), picture.getHeight()));
    serverChoiceCaption.setBounds (takeFromLeft (getCaptionWidth (serverChoiceCaption), 10));
    questionMark.setBounds (takeFromLeft (18, 25).withSizeKeepingCentre (18, 18));
    otherConditionsCaption.setBounds (takeFromLeft (getCaptionWidth (otherConditionsCaption), 8));
    first.setBounds (takeFromLeft (first.getSuitWidth(), 20));
    second.setBounds (takeFromLeft (second.getSuitWidth(), 0));
}

void CAppendCondition::lookAndFeelChanged()
{
    if (const auto pictures = findPictures (switchPicture); ! pictures.empty())
    {
        const auto &on = pictures[0], &off = pictures[1];
        serverChoice.setImages (off, on);
    }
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
