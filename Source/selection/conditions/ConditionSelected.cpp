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

CSelectedListItem::CSelectedListItem (const st_condition& condition, juce::Colour textColour)
    : groupChip (std::make_unique<COffButton> (condition.getGroupText(), juce::Colours::red)), description (condition.getDescription())
{
    groupChip->onOff = [this] (const juce::String&) { runCallback (onDelete); };
    description.setFont (makeYaHeiFont (20.0f));
    description.setJustification (juce::Justification::centredLeft);
    for (const int id : { skin::button::fill, skin::button::fillOver })
        description.setColour (id, juce::Colours::transparentBlack);
    for (const int id : { skin::button::text, skin::button::textOver, skin::button::textOn })
        description.setColour (id, textColour);
    description.onClick = [this] { runCallback (onClick, description.getScreenBounds()); };
    addAndMakeVisible (*groupChip);
    addAndMakeVisible (description);
    addMouseListener (this, true);
}

CSelectedListItem::~CSelectedListItem() { removeMouseListener (this); }

void CSelectedListItem::mouseEnter (const juce::MouseEvent&) { groupChip->showCross (true); }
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

void CConditionSelected::setOptions (bool includeST, bool allSatisfy)
{
    (includeST ? stYesButton : stNoButton).setToggleState (true);
    (includeST ? stNoButton : stYesButton).setToggleState (false);
    (allSatisfy ? allButton : anyButton).setToggleState (true);
    (allSatisfy ? anyButton : allButton).setToggleState (false);
}

void CConditionSelected::addOrReplace (const st_condition& condition) { addList ({ condition }); }

void CConditionSelected::addList (const std::vector<st_condition>& added)
{
    for (const auto& condition : added)
    {
        const auto present = std::ranges::find (conditions, condition.name, &st_condition::name);
        if (present != conditions.end())
            *present = condition;
        else
            conditions.push_back (condition);
    }
    showConditions();
    if (! added.empty())
    {
        const auto changed = std::ranges::find (conditions, added.back().name, &st_condition::name);
        const int rowTop = static_cast<int> (conditions.end() - changed - 1) * rowHeight;
        const int leastY = rowTop + rowHeight - viewport.getHeight();            // from here to rowTop, the view shows the whole row
        viewport.setViewPosition (0, std::min (rowTop, std::max (leastY, viewport.getViewPositionY())));
    }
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

void CConditionSelected::showConditions()
{
    rows.clear();
    for (auto condition = conditions.rbegin(); condition != conditions.rend(); ++condition)
    {
        auto& row = rows.emplace_back (std::make_unique<CSelectedListItem> (*condition, findColour (skin::selection::text)));
        row->onDelete = [this, name = condition->name] { callLater (*this, [this, name] { remove (name); }); };
        row->onClick = [this, shown = *condition] (juce::Rectangle<int> area) { edit (shown, area); };
        layer.addAndMakeVisible (*row);
    }
    resized();
}

// The box reports to the list: the row may be another one by then.
void CConditionSelected::edit (const st_condition& condition, juce::Rectangle<int> screenArea)
{
    auto box = std::make_unique<CParameterSetBox> (condition);
    box->onResult = [self = SafePointer (this)] (bool confirmed, const st_condition& edited)
    {
        if (self == nullptr)
            return;
        if (self->callOut != nullptr)
            self->callOut->dismiss();
        const auto isSame = [&] (const st_condition& held) { return held.name == edited.name; };
        if (confirmed && std::ranges::any_of (self->conditions, isSame))         // it may have been removed meanwhile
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
    const auto place = [&] (juce::Label& label, CRadioButton& first, CRadioButton& second)
    {
        constexpr int labelWidth = 90, buttonWidth = 105, lineHeight = 20;
        const auto line = options.removeFromTop (30).withHeight (lineHeight);
        label.setBounds (line.withWidth (labelWidth));
        first.setBounds (line.getX() + labelWidth, line.getY(), first.getPreferredWidth(), lineHeight);
        second.setBounds (line.getX() + labelWidth + buttonWidth, line.getY(), second.getPreferredWidth(), lineHeight);
    };
    place (satisfyLabel, allButton, anyButton);
    place (stLabel, stYesButton, stNoButton);

    viewport.setBounds (area);
    const int height = static_cast<int> (rows.size()) * rowHeight;
    layer.setSize (area.getWidth() - (height > area.getHeight() ? viewport.getScrollBarThickness() : 0), std::max (height, area.getHeight()));
    for (int y = 0; const auto& row : rows)
    {
        row->setBounds (0, y, layer.getWidth(), rowHeight);
        y += rowHeight;
    }
}
