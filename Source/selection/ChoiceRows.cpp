#include "selection/ChoiceRows.h"

#include "constants/Literals.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int titleX = 20, titleWidth = 74, titleGap = 13, lineHeight = 18, lineGap = 15;
constexpr int firstX = titleX + titleWidth + titleGap;
constexpr int stMargin = 15;
constexpr int radioGroup = 999, includeGroup = 100110;   // of radio buttons; each row has groups of its own
}

CResizableArea::CResizableArea (const juce::String& itsTitle, int itsCellWidth) : title ({}, itsTitle), cellWidth (itsCellWidth)
{
    title.setFont (makeYaHeiFont (20.0f));
    title.setBorderSize ({});
    title.setJustificationType (juce::Justification::centredLeft);
    title.setColour (juce::Label::textColourId, getSkinColour (skin::selection::accent));        // the same in both skins
    addAndMakeVisible (title);
}

void CResizableArea::add (const ChoiceItem& item, CSuitSize& button)
{
    choices.push_back ({ item.key.isNotEmpty() ? item.key : item.text + item.subText, &button });
}

juce::StringArray CResizableArea::getChoices() const
{
    juce::StringArray chosen;
    for (size_t i = 0; i < choices.size(); ++i)
        if (isOn (i))
            chosen.add (choices[i].key);
    return chosen;
}

void CResizableArea::setChoices (const juce::StringArray& chosen)
{
    for (size_t i = 0; i < choices.size(); ++i)
        setOn (i, chosen.contains (choices[i].key));
}

void CResizableArea::setChoicesEnabled (bool enabled)
{
    for (size_t i = 0; i < choices.size(); ++i)
        enable (i, enabled);
}

juce::Point<int> CResizableArea::getSizeForWidth (int width) const
{
    if (choices.empty() || width < cellWidth)
        return {};

    int x = firstX, lines = 1, inLine = 0, firstLineWidth = 0;
    for (const auto& choice : choices)
    {
        const bool fits = x + choice.place->getSuitWidth() <= width;
        if (! fits || ++inLine == maxPerLine)
        {
            if (lines == 1)
                firstLineWidth = x + cellWidth;          // with this choice: resized() places it there if it fits
            x = firstX;
            ++lines;
            inLine = 0;
        }
        x += cellWidth;
    }
    return { juce::jmin (lines > 1 ? firstLineWidth : x, width), lines * (lineHeight + lineGap) - lineGap };
}

void CResizableArea::resized()
{
    if (getWidth() < cellWidth)
        return;
    title.setBounds (titleX, 0, titleWidth, lineHeight);

    const int start = firstX + (isSingleChoice() ? 0 : 3);
    int x = start, y = 0;
    for (const auto& choice : choices)
    {
        const int width = choice.place->getSuitWidth();
        if (x + width > getWidth())
        {
            x = start;
            y += lineHeight + lineGap;
        }
        choice.place->setSuitBounds (x, y, width, lineHeight);
        x += cellWidth;
    }
}

void CResizableArea::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

//======================================================================================================================
CRadioChoice::CRadioChoice (const juce::String& itsTitle, const std::vector<ChoiceItem>& items, int pitch) : CResizableArea (itsTitle, pitch)
{
    for (const auto& item : items)
    {
        auto button = std::make_unique<CImgRadioButton> (radioGroup, false, item.text, item.subText);
        button->setFont (makeYaHeiFont (20.0f));
        button->addToParent (this);
        add (item, *button);
        buttons.push_back (std::move (button));
    }
}

//======================================================================================================================
CToggleChoice::CToggleChoice (const juce::String& itsTitle, const std::vector<ChoiceItem>& items, int pitch) : CResizableArea (itsTitle, pitch)
{
    for (const auto& item : items)
    {
        auto button = std::make_unique<CToggleButton> (item.text, item.subText, item.key);
        button->setFont (makeYaHeiFont (20.0f));
        addAndMakeVisible (*button);
        add (item, *button);
        buttons.push_back (std::move (button));
    }
    CToggleChoice::lookAndFeelChanged();
}

void CToggleChoice::lookAndFeelChanged()
{
    for (auto& button : buttons)
        button->setColour (juce::ToggleButton::textColourId, getSkinColour (skin::selection::text));
}

//======================================================================================================================
STCondition_Component::STCondition_Component()
    : caption ({}, "包含ST股："_s), yes (includeGroup, false, "是"_s), no (includeGroup, true, "否"_s)
{
    caption.setFont (makeYaHeiFont (20.0f));
    caption.setBorderSize ({ 0, titleX - stMargin, 0, 0 });
    caption.setJustificationType (juce::Justification::centredLeft);
    addAndMakeVisible (caption);
    for (auto* choice : { &yes, &no })
    {
        choice->setFont (makeYaHeiFont (20.0f));
        choice->addToParent (this);
        choice->onClick = [this] { runCallback (onIncludeSTChanged, isIncludeST()); };
    }
    STCondition_Component::lookAndFeelChanged();
}

void STCondition_Component::setIncludeST (bool include)
{
    yes.setToggleState (include);
    no.setToggleState (! include);
}

void STCondition_Component::lookAndFeelChanged() { caption.setColour (juce::Label::textColourId, getSkinColour (skin::selection::accent)); }

void STCondition_Component::resized()
{
    const auto area = getLocalBounds().reduced (stMargin, 1);
    caption.setBounds (area.withWidth (93));
    yes.setBounds (area.getX() + 93, area.getY(), 90, area.getHeight());
    no.setBounds (area.getX() + 183, area.getY(), 50, area.getHeight());
}
