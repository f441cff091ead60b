#include "selection/conditions/ConditionSelected.h"

#include "QZ_Common/MessageThread.h"
#include "selection/conditions/ParameterBox.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

static constexpr int rowHeight = 60, optionsHeight = 80;

// Makes a row in the list of the conditions that the user has chosen for his search for shares. With a cross, he can
// remove the condition. A click on its description opens a box, where he can change its values.
CSelectedListItem::CSelectedListItem (const st_condition& condition, juce::Colour textColour)
    : groupChip (std::make_unique<COffButton> (condition.getGroupText(), juce::Colours::red)), description (condition.getDescription())
{
    groupChip->onOff = [this] (const juce::String&) { runCallback (onDelete); };
    description.setFont (makeYaHeiFont (20.0f));
    description.setJustification (juce::Justification::centredLeft);
    for (const int id : { skin::button::fill, skin::button::fillHover })
        description.setColour (id, juce::Colours::transparentBlack);
    for (const int id : { skin::button::text, skin::button::textHover, skin::button::textOn })
        description.setColour (id, textColour);
    description.onClick = [this] { runCallback (onClick, description.getScreenBounds()); };
    addAndMakeVisible (*groupChip);
    addAndMakeVisible (description);

    // The cross shows while the mouse is over any part of the row.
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

// The panel 已选条件 (chosen conditions) lists the conditions by which the user searches for shares.
CConditionSelected::CConditionSelected() : CBaseConditionCom ("已选条件"_s), satisfyLabel ({}, "满足方式："_s), stLabel ({}, "包含ST股："_s)
{
    // Two questions stand above the list. Must a share fulfil all conditions, or any of them? And does the user also
    // want shares with "ST" (special treatment) in their names, of which the exchange warns?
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

    // The list scrolls up and down. Its rows are in `rowArea`, which is a member: the viewport mustn't delete it.
    constexpr bool isDeletedByViewport = false, scrollsVertically = true, scrollsHorizontally = false;
    viewport.setViewedComponent (&rowArea, isDeletedByViewport);
    viewport.setScrollBarsShown (scrollsVertically, scrollsHorizontally);
    viewport.setScrollBarThickness (13);
    addAndMakeVisible (viewport);

    // Sets the colours of the present skin.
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

// Sets the options of a search for shares: whether it includes those with the exchange's risk warning ("ST" in their
// names), and whether a share must fulfil all conditions or only one of them.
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

// Scrolls the list of the chosen conditions just as far as needed to see the whole row of one of them.
void CConditionSelected::scrollTo (const juce::String& name)
{
    const int rowTop = getRowTop (name), rowBottom = rowTop + rowHeight;
    int topOfVisiblePart = viewport.getViewPositionY();
    if (rowBottom > topOfVisiblePart + viewport.getHeight())
        topOfVisiblePart = rowBottom - viewport.getHeight();
    if (rowTop < topOfVisiblePart)
        topOfVisiblePart = rowTop;
    viewport.setViewPosition (0, topOfVisiblePart);
}

// Returns how far below the top of the list the row of a condition begins.
int CConditionSelected::getRowTop (const juce::String& name) const
{
    // The newest condition is the last one in `conditions`, but the first one in the list.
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

// Makes a row for each condition by which the user searches for shares. The newest condition stands at the top.
void CConditionSelected::showConditions()
{
    rows.clear();
    for (auto condition = conditions.rbegin(); condition != conditions.rend(); ++condition)
    {
        auto& row = rows.emplace_back (std::make_unique<CSelectedListItem> (*condition, findColour (skin::selection::text)));

        // remove() also deletes the row. So it is called only after the click, which the row is still handling.
        row->onDelete = [this, name = condition->name] { callLater (*this, [this, name] { remove (name); }); };

        // A click on the description of the condition opens a box beside it, where the user can change the values.
        row->onClick = [this, shown = *condition] (juce::Rectangle<int> descriptionOnScreen) { edit (shown, descriptionOnScreen); };
        rowArea.addAndMakeVisible (*row);
    }
    placeRows();
}

// Opens a box in which the user can change the values of a condition that he has chosen for his search for shares. The
// box stands beside the description of the condition.
void CConditionSelected::edit (const st_condition& condition, juce::Rectangle<int> descriptionOnScreen)
{
    const auto listOnScreen = viewport.getScreenBounds();
    const bool opensUpwards = descriptionOnScreen.getY() > listOnScreen.getCentreY();
    const auto placement = opensUpwards ? CallOut::rightHigher : CallOut::rightLower;

    // Part of the description may be scrolled out of sight. The box points at the rest.
    const CallOut besideDescription { .target = descriptionOnScreen.getIntersection (listOnScreen), .placement = placement };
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

// Places the rows of the chosen conditions below each other, in a list that can be scrolled.
void CConditionSelected::placeRows()
{
    // If the rows are higher than the list, its scroll bar takes some of their width.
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
