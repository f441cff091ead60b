#include "selection/conditions/ConditionSelected.h"

#include "QZ_Common/MessageThread.h"
#include "selection/conditions/ParameterBox.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

static constexpr int rowHeight = 60, optionsHeight = 80;

// Makes a row in the list of the conditions that the user has chosen for his search for shares. The row consists of
// `groupChip`, a small button with the name of the condition's group, and of the condition's `description`.
CSelectedListItem::CSelectedListItem (const st_condition& condition, juce::Colour textColour)
    : groupChip (std::make_unique<COffButton> (condition.getGroupText(), juce::Colours::red)), description (condition.getDescription())
{
    // While the mouse is over the row, `groupChip` shows a cross. A click on the cross removes the condition.
    groupChip->onOff = [this] (const juce::String&) { runCallback (onDelete); };

    // The description looks like plain text. A click on the text opens a box, where the user can change the condition.
    description.setFont (makeYaHeiFont (20.0f));
    description.setJustification (juce::Justification::centredLeft);
    for (const int id : { skin::button::fill, skin::button::fillHover })
        description.setColour (id, juce::Colours::transparentBlack);
    for (const int id : { skin::button::text, skin::button::textHover, skin::button::textOn })
        description.setColour (id, textColour);
    description.onClick = [this] { runCallback (onClick, description.getScreenBounds()); };
    addAndMakeVisible (*groupChip);
    addAndMakeVisible (description);

    // The row must know when the mouse is over one of its parts, to show the cross.
    constexpr bool alsoOverParts = true;
    addMouseListener (this, alsoOverParts);
}

CSelectedListItem::~CSelectedListItem() { removeMouseListener (this); }

void CSelectedListItem::mouseEnter (const juce::MouseEvent&) { groupChip->showCross (true); }

// The mouse has left a part of the row. If it has gone to another part of the same row, the cross stays.
void CSelectedListItem::mouseExit (const juce::MouseEvent&) { groupChip->showCross (isMouseOver (true)); }

void CSelectedListItem::resized()
{
    constexpr int left = 15, indent = 30, lineHeight = 22;
    groupChip->setBounds (left, 12, groupChip->getPreferredWidth(), lineHeight);
    const int neededWidth = getTextWidth (description.getFont(), description.getButtonText()) + 11;
    const int availableWidth = getWidth() - left - indent;
    description.setBounds (left + indent, groupChip->getBottom() + 2, std::min (neededWidth, availableWidth), lineHeight);
}

// The panel 已选条件 lists the chosen conditions. Above them, the user decides whether a share must fulfil all, and may be in special treatment (ST).
CConditionSelected::CConditionSelected() : CBaseConditionCom ("已选条件"_s), satisfyLabel ({}, "满足方式："_s), stLabel ({}, "包含ST股："_s)
{
    for (auto* label : { &satisfyLabel, &stLabel })
    {
        label->setFont (makeYaHeiFont (17.5f));
        label->setBorderSize ({});
        addAndMakeVisible (*label);
    }
    for (auto* button : { &allButton, &anyButton, &stYesButton, &stNoButton })
    {
        button->addToParent (this);
        button->setFont (makeYaHeiFont (17.5f));
    }
    viewport.setViewedComponent (&rowArea, false);
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (13);
    addAndMakeVisible (viewport);
    lookAndFeelChanged();
}

CConditionSelected::~CConditionSelected() { closeBox (callOut); }

void CConditionSelected::lookAndFeelChanged()
{
    const auto colour = findColour (skin::selection::optionText);
    satisfyLabel.setColour (juce::Label::textColourId, colour);
    stLabel.setColour (juce::Label::textColourId, colour);
    showConditions();
}

// Sets whether shares in special treatment (ST) are picked, too, and whether a share must fulfil all conditions or only one of them.
void CConditionSelected::setOptions (bool includeST, bool allSatisfy)
{
    stYesButton.setToggleState (includeST);
    stNoButton.setToggleState (! includeST);
    allButton.setToggleState (allSatisfy);
    anyButton.setToggleState (! allSatisfy);
}

void CConditionSelected::addOrReplace (const st_condition& condition) { addList ({ condition }); }

// Adds conditions to those that are chosen. A condition replaces the one that has the same name.
void CConditionSelected::addList (const std::vector<st_condition>& added)
{
    for (const auto& condition : added)
    {
        const auto withSameName = std::ranges::find (conditions, condition.name, &st_condition::name);
        if (withSameName != conditions.end())
            *withSameName = condition;
        else
            conditions.push_back (condition);
    }
    showConditions();
    if (! added.empty())
        scrollTo (added.back().name);
}

// Scrolls the list until the whole row of a condition is visible.
void CConditionSelected::scrollTo (const juce::String& name)
{
    const int rowTop = getRowTop (name), rowBottom = rowTop + rowHeight;
    int position = viewport.getViewPositionY();
    if (rowBottom > position + viewport.getHeight())
        position = rowBottom - viewport.getHeight();
    if (rowTop < position)
        position = rowTop;
    viewport.setViewPosition (0, position);
}

// Where the row of a condition begins in the list, which shows the newest condition first.
int CConditionSelected::getRowTop (const juce::String& name) const
{
    const auto condition = std::ranges::find (conditions, name, &st_condition::name);
    const auto newerConditions = conditions.end() - condition - 1;
    return static_cast<int> (newerConditions) * rowHeight;
}

void CConditionSelected::clear()
{
    conditions.clear();
    showConditions();
}

void CConditionSelected::remove (const juce::String& name)
{
    std::erase_if (conditions, [&] (const auto& condition) { return condition.name == name; });
    showConditions();
}

// Makes a row for each condition. The condition that was added last stands on top.
void CConditionSelected::showConditions()
{
    rows.clear();
    for (auto condition = conditions.rbegin(); condition != conditions.rend(); ++condition)
    {
        auto& row = rows.emplace_back (std::make_unique<CSelectedListItem> (*condition, findColour (skin::selection::text)));
        row->onDelete = [this, name = condition->name] { callLater (*this, [this, name] { remove (name); }); };
        row->onClick = [this, shown = *condition] (juce::Rectangle<int> descriptionOnScreen) { edit (shown, descriptionOnScreen); };
        rowArea.addAndMakeVisible (*row);
    }
    placeRows();
}

// Opens a box beside the description of a condition, where the user can change its values.
void CConditionSelected::edit (const st_condition& condition, juce::Rectangle<int> descriptionOnScreen)
{
    const auto list = viewport.getScreenBounds();
    const bool opensUpwards = descriptionOnScreen.getY() > list.getCentreY();
    const auto placement = opensUpwards ? CallOut::rightHigher : CallOut::rightLower;
    const CallOut besideDescription { .target = descriptionOnScreen.getIntersection (list), .placement = placement };
    callOut = openParameterBox (*this, condition, besideDescription, [this] (const st_condition& edited)
    {
        const bool isStillChosen = std::ranges::find (conditions, edited.name, &st_condition::name) != conditions.end();
        if (isStillChosen)
            addOrReplace (edited);
    });
}

void CConditionSelected::paint (juce::Graphics& g)
{
    CBaseConditionCom::paint (g);
    g.setColour (findColour (skin::window::separator));
    g.fillRect (viewport.getBounds().withHeight (1).translated (0, -1));
}

void CConditionSelected::resized()
{
    CBaseConditionCom::resized();
    auto area = getContentArea();
    auto options = area.removeFromTop (optionsHeight).withTrimmedTop (10).withTrimmedLeft (8);
    const auto placeQuestion = [&] (juce::Label& question, CRadioButton& firstAnswer, CRadioButton& secondAnswer)
    {
        constexpr int lineHeight = 20, firstAnswerX = 90, secondAnswerX = 195;
        const auto line = options.removeFromTop (30).withHeight (lineHeight);
        question.setBounds (line.withWidth (firstAnswerX));
        firstAnswer.setBounds (line.getX() + firstAnswerX, line.getY(), firstAnswer.getPreferredWidth(), lineHeight);
        secondAnswer.setBounds (line.getX() + secondAnswerX, line.getY(), secondAnswer.getPreferredWidth(), lineHeight);
    };
    placeQuestion (satisfyLabel, allButton, anyButton);
    placeQuestion (stLabel, stYesButton, stNoButton);
    viewport.setBounds (area);
    placeRows();
}

// Places the rows of the chosen conditions below each other. If they are higher than the list, its scroll bar takes some of their width.
void CConditionSelected::placeRows()
{
    const int heightOfRows = static_cast<int> (rows.size()) * rowHeight;
    const bool needsScrollBar = heightOfRows > viewport.getHeight();
    const int scrollBarWidth = needsScrollBar ? viewport.getScrollBarThickness() : 0;
    rowArea.setSize (viewport.getWidth() - scrollBarWidth, std::max (heightOfRows, viewport.getHeight()));
    for (int y = 0; const auto& row : rows)
    {
        row->setBounds (0, y, rowArea.getWidth(), rowHeight);
        y += rowHeight;
    }
}
