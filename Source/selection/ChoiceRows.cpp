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
constexpr int choiceRadioGroup = 999, stRadioGroup = 100110;                     // each row has groups of its own
}

// A row of choices with a title at the left. The choices are added later.
CResizableArea::CResizableArea (const juce::String& itsTitle, int itsCellWidth) : title ({}, itsTitle), cellWidth (itsCellWidth)
{
    title.setFont (makeYaHeiFont (20.0f));
    title.setBorderSize ({});
    title.setJustificationType (juce::Justification::centredLeft);
    title.setColour (juce::Label::textColourId, getSkinColour (skin::selection::accent));        // the same in both skins
    addAndMakeVisible (title);
}

// A choice without a key is known by its texts.
void CResizableArea::add (const ChoiceItem& item, CSuitSize& button)
{
    choices.push_back ({ item.key.isNotEmpty() ? item.key : item.text + item.subText, &button });
}

// The keys of the choices that are on.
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

// The size of the row when its choices wrap at `width`.
juce::Point<int> CResizableArea::getSizeForWidth (int width) const
{
    if (choices.empty() || width < cellWidth)            // no choice fits
        return {};

    int x = firstX, lineCount = 1, choicesInLine = 0, firstLineWidth = 0;
    for (const auto& choice : choices)
    {
        ++choicesInLine;
        const bool fits = x + choice.button->getSuitWidth() <= width;
        if (! fits || choicesInLine == maxPerLine)
        {
            // The first line is wide enough for this choice, too. If the window has the room, resized() still places the choice there.
            if (lineCount == 1)
                firstLineWidth = x + cellWidth;
            x = firstX;
            ++lineCount;
            choicesInLine = 0;
        }
        x += cellWidth;
    }
    const int neededWidth = lineCount > 1 ? firstLineWidth : x;
    return { juce::jmin (neededWidth, width), lineCount * lineHeight + (lineCount - 1) * lineGap };
}

// The title stands at the left, and the choices wrap beside it.
void CResizableArea::resized()
{
    if (getWidth() < cellWidth)                          // no choice fits
        return;
    title.setBounds (titleX, 0, titleWidth, lineHeight);

    constexpr int checkBoxIndent = 3;                    // radio buttons have none
    const int lineStart = isSingleChoice() ? firstX : firstX + checkBoxIndent;
    int x = lineStart, y = 0;
    for (const auto& choice : choices)
    {
        const int width = choice.button->getSuitWidth();
        if (x + width > getWidth())
        {
            x = lineStart;
            y += lineHeight + lineGap;
        }
        choice.button->setSuitBounds (x, y, width, lineHeight);
        x += cellWidth;
    }
}

void CResizableArea::paint (juce::Graphics& g) { g.fillAll (findColour (skin::window::background)); }

// A row of choices of which only one can be on. At first, none is.
CRadioChoice::CRadioChoice (const juce::String& itsTitle, const std::vector<ChoiceItem>& items, int itsCellWidth)
    : CResizableArea (itsTitle, itsCellWidth)
{
    for (const auto& item : items)
    {
        auto button = std::make_unique<CImgRadioButton> (choiceRadioGroup, false, item.text, item.subText);
        button->setFont (makeYaHeiFont (20.0f));
        button->addToParent (this);
        add (item, *button);
        buttons.push_back (std::move (button));
    }
}

// A row of choices of which any number can be on.
CToggleChoice::CToggleChoice (const juce::String& itsTitle, const std::vector<ChoiceItem>& items, int itsCellWidth)
    : CResizableArea (itsTitle, itsCellWidth)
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

// The row that asks whether shares in special treatment (ST) are picked, too. At first they aren't.
STCondition_Component::STCondition_Component()
    : caption ({}, "包含ST股："_s), yes (stRadioGroup, false, "是"_s), no (stRadioGroup, true, "否"_s)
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
    auto area = getLocalBounds().reduced (stMargin, 1);
    caption.setBounds (area.removeFromLeft (93));
    yes.setBounds (area.getX(), area.getY(), 90, area.getHeight());
    no.setBounds (area.getX() + 90, area.getY(), 50, area.getHeight());
}
