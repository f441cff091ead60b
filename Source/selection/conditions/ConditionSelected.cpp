#include "selection/conditions/ConditionSelected.h"

#include "QZ_Common/MessageThread.h"
#include "selection/conditions/ParameterBox.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 60, optionsHeight = 80;
}

// A chosen condition: its group with a cross that removes the condition, and below what it says. A click on that opens the box with its values.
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
    addMouseListener (this, true);                       // the cross shows while the mouse is over any part of the row
}

CSelectedListItem::~CSelectedListItem() { removeMouseListener (this); }

void CSelectedListItem::mouseEnter (const juce::MouseEvent&) { groupChip->showCross (true); }

// The mouse has left a part of the row. If it has gone to another part of the same row, the cross stays.
void CSelectedListItem::mouseExit (const juce::MouseEvent&) { groupChip->showCross (isMouseOver (true)); }

void CSelectedListItem::resized()
{
    constexpr int left = 15, indent = 30, lineHeight = 22;
    groupChip->setBounds (left, 12, groupChip->getPreferredWidth(), lineHeight);
    const int width = getTextWidth (description.getFont(), description.getButtonText()) + 11;
    description.setBounds (left + indent, groupChip->getBottom() + 2, std::min (width, getWidth() - left - indent), lineHeight);
}

//======================================================================================================================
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
    viewport.setViewedComponent (&layer, false);
    viewport.setScrollBarsShown (true, false);
    viewport.setScrollBarThickness (13);
    addAndMakeVisible (viewport);
    CConditionSelected::lookAndFeelChanged();
}

CConditionSelected::~CConditionSelected()
{
    if (callOut != nullptr)
        callOut->dismiss();
}

void CConditionSelected::lookAndFeelChanged()
{
    const auto colour = findColour (skin::selection::optionText);
    satisfyLabel.setColour (juce::Label::textColourId, colour);
    stLabel.setColour (juce::Label::textColourId, colour);
    showConditions();
}

// Sets whether shares in special treatment (ST) are picked, too, and whether a share must fulfil all conditions or only one.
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
        const auto sameName = std::ranges::find (conditions, condition.name, &st_condition::name);
        if (sameName != conditions.end())
            *sameName = condition;
        else
            conditions.push_back (condition);
    }
    showConditions();
    if (! added.empty())
        scrollTo (added.back().name);
}

// Scrolls the list no further than it takes to show the whole row of a condition. The condition that was added last stands on top.
void CConditionSelected::scrollTo (const juce::String& name)
{
    const auto condition = std::ranges::find (conditions, name, &st_condition::name);
    const auto rowsAbove = conditions.end() - condition - 1;
    const int rowTop = static_cast<int> (rowsAbove) * rowHeight, rowBottom = rowTop + rowHeight;
    const int leastY = rowBottom - viewport.getHeight(), largestY = rowTop;
    viewport.setViewPosition (0, std::min (largestY, std::max (leastY, viewport.getViewPositionY())));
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

// Makes a row for each condition. The one that was added last stands on top.
void CConditionSelected::showConditions()
{
    rows.clear();
    for (auto condition = conditions.rbegin(); condition != conditions.rend(); ++condition)
    {
        auto& row = rows.emplace_back (std::make_unique<CSelectedListItem> (*condition, findColour (skin::selection::text)));
        row->onDelete = [this, name = condition->name]
        {
            callLater (*this, [this, name] { remove (name); });                  // later: the row is still handling the click on its cross
        };
        row->onClick = [this, shown = *condition] (juce::Rectangle<int> area) { edit (shown, area); };
        layer.addAndMakeVisible (*row);
    }
    resized();
}

// Opens a box where the user can change the values of a condition. Its row may go while the box is open, so the box reports to this list.
void CConditionSelected::edit (const st_condition& condition, juce::Rectangle<int> screenArea)
{
    auto box = std::make_unique<CParameterSetBox> (condition);
    box->onResult = [self = SafePointer (this)] (bool confirmed, const st_condition& edited)
    {
        if (self == nullptr)
            return;
        if (self->callOut != nullptr)
            self->callOut->dismiss();
        const bool isStillChosen = std::ranges::find (self->conditions, edited.name, &st_condition::name) != self->conditions.end();
        if (confirmed && isStillChosen)
            self->addOrReplace (edited);
    };
    const auto list = viewport.getScreenBounds();
    const bool isInLowerHalf = screenArea.getY() > list.getCentreY();
    callOut = CFixDockCallOutBox::launch (std::move (box), { .target = screenArea.getIntersection (list),
                                                             .placement = isInLowerHalf ? CallOut::rightHigher : CallOut::rightLower,
                                                             .fill = findColour (skin::selection::dialog),
                                                            .outline = findColour (skin::selection::dialogOutline), .inset = 16 });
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
    const auto placeQuestion = [&] (juce::Label& label, CRadioButton& first, CRadioButton& second)
    {
        constexpr int labelWidth = 90, buttonWidth = 105, lineHeight = 20;
        const auto line = options.removeFromTop (30).withHeight (lineHeight);
        label.setBounds (line.withWidth (labelWidth));
        first.setBounds (line.getX() + labelWidth, line.getY(), first.getPreferredWidth(), lineHeight);
        second.setBounds (line.getX() + labelWidth + buttonWidth, line.getY(), second.getPreferredWidth(), lineHeight);
    };
    placeQuestion (satisfyLabel, allButton, anyButton);
    placeQuestion (stLabel, stYesButton, stNoButton);

    viewport.setBounds (area);
    const int heightOfRows = static_cast<int> (rows.size()) * rowHeight;
    const int scrollBarWidth = heightOfRows > area.getHeight() ? viewport.getScrollBarThickness() : 0;
    layer.setSize (area.getWidth() - scrollBarWidth, std::max (heightOfRows, area.getHeight()));
    for (int y = 0; const auto& row : rows)
    {
        row->setBounds (0, y, layer.getWidth(), rowHeight);
        y += rowHeight;
    }
}
