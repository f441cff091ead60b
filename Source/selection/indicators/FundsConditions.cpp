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

// Creates a row of choices above a list of shares. Two toggles, which show() names, are conditions that the shares must
// fulfil. With the switch 综合优选 (best overall), the user lets the server choose the shares instead.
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

    // Explains the switch while the mouse is over it.
    questionMark.setMouseCursor (juce::MouseCursor::PointingHandCursor);
    addAndMakeVisible (questionMark);

    for (auto* toggle : { &first, &second })
    {
        toggle->setFont (font);
        addAndMakeVisible (toggle);
    }

    // A click on any of the three tells the page the state of all.
    const auto reportState = [this]
    {
        runCallback (onChange, State { .isFirstOn = first.getToggleState(), .isSecondOn = second.getToggleState(),
                                       .serverChoosesShares = serverChoice.getToggleState() });
    };
    for (auto* button : std::initializer_list<juce::Button*> { &serverChoice, &first, &second })
        button->onClick = reportState;

    // Sets the picture of the switch, and all colours.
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

// A page lists the shares that one kind of investors (funds) buys, such as executives. For each kind, the user can
// narrow the list by two conditions. Returns the names of those that he has switched on.
juce::StringArray CAppendCondition::getNamesOfConditions (int kindOfFunds, const State& conditions)
{
    // Instead, he can let the server choose the shares. This can't be combined with the conditions.
    if (conditions.serverChoosesShares)
        return { serverChoiceName };

    juce::StringArray names;
    if (conditions.isFirstOn)
        names.add (conditionNames[kindOfFunds].first);
    if (conditions.isSecondOn)
        names.add (conditionNames[kindOfFunds].second);
    return names;
}

// Places the parts of this row from left to right: a switch with its caption and a question mark that explains it, then
// the caption 其它条件 (other conditions) and two toggles for these.
void CAppendCondition::resized()
{
    constexpr int leftMargin = 20, questionMarkSize = 18;
    auto area = getLocalBounds().withTrimmedLeft (leftMargin);
    const auto takeFromLeft = [&area] (int width, int gapBehind)
    {
        const auto place = area.removeFromLeft (width);
        area.removeFromLeft (gapBehind);
        return place;
    };
    const auto getCaptionWidth = [] (const juce::Label& label)
    {
        constexpr int spareWidth = 2;
        return getTextWidth (label.getFont(), label.getText()) + spareWidth;
    };

    // The switch is as large as its picture.
    const auto picture = findPicture (switchPicture);
    serverChoice.setBounds (takeFromLeft (picture.getWidth(), 10).withSizeKeepingCentre (picture.getWidth(), picture.getHeight()));
    serverChoiceCaption.setBounds (takeFromLeft (getCaptionWidth (serverChoiceCaption), 10));
    questionMark.setBounds (takeFromLeft (questionMarkSize, 25).withSizeKeepingCentre (questionMarkSize, questionMarkSize));

    otherConditionsCaption.setBounds (takeFromLeft (getCaptionWidth (otherConditionsCaption), 8));
    first.setBounds (takeFromLeft (first.getSuitWidth(), 20));
    second.setBounds (takeFromLeft (second.getSuitWidth(), 0));
}

// Called at the beginning, and when the program changes its skin, that is, its colours and pictures. Gives the parts of
// this row their new look.
void CAppendCondition::lookAndFeelChanged()
{
    // `serverChoice` is a switch with a picture for each state. While the program ends, there are no pictures any more.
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
