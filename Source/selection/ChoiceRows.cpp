#include "selection/ChoiceRows.h"

#include "constants/Literals.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

static constexpr int titleX = 20, titleWidth = 74, titleGap = 13, lineHeight = 18, lineGap = 15;
static constexpr int rightOfTitle = titleX + titleWidth + titleGap;
static constexpr int choiceRadioGroup = 999, stRadioGroup = 100110;
static constexpr bool isOffAtFirst = false, isOnAtFirst = true;

// A row of choices with a title at the left.
CResizableArea::CResizableArea (const juce::String& itsTitle, int itsCellWidth) : title ({}, itsTitle), cellWidth (itsCellWidth)
{
    title.setFont (makeYaHeiFont (20.0f));
    title.setBorderSize ({});
    title.setJustificationType (juce::Justification::centredLeft);
    title.setColour (juce::Label::textColourId, getSkinColour (skin::selection::accent));
    addAndMakeVisible (title);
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

// The size that the row needs within this width.
juce::Point<int> CResizableArea::getSizeForWidth (int width) const
{
    if (choices.empty() || width < cellWidth)
        return {};
    const auto choicesInLines = countChoicesInLines (width);
    const int numLines = static_cast<int> (choicesInLines.size());
    const int mostInLine = numLines == 1 ? choicesInLines.front() : choicesInLines.front() + 1;     // The title counts as a choice of the first line.
    const int neededWidth = rightOfTitle + mostInLine * cellWidth;       // All lines begin to the right of the title.
    return { juce::jmin (neededWidth, width), numLines * lineHeight + (numLines - 1) * lineGap };
}

// Wraps the choices into lines, which all begin to the right of the title, and returns how many each line holds.
std::vector<int> CResizableArea::countChoicesInLines (int width) const
{
    std::vector<int> counts { 0 };
    for (const auto& choice : choices)
    {
        const int limit = counts.size() == 1 ? maxPerLine - 1 : maxPerLine;      // In the first line, the title counts as a choice.
        const bool isBelowLimit = maxPerLine == 0 || counts.back() < limit;      // 0: no limit
        const int x = rightOfTitle + counts.back() * cellWidth;
        const bool fitsIntoLine = isBelowLimit && x + choice.button->getSuitWidth() <= width;
        if (! fitsIntoLine)
            counts.push_back (0);
        ++counts.back();
    }
    return counts;
}

// Places the title at the left, and beside it the choices in columns.
void CResizableArea::resized()
{
    if (getWidth() < cellWidth)
        return;
    title.setBounds (titleX, 0, titleWidth, lineHeight);
    constexpr int checkBoxIndent = 3;
    const int firstColumnX = isSingleChoice() ? rightOfTitle : rightOfTitle + checkBoxIndent;
    int x = firstColumnX, y = 0;
    for (const auto& choice : choices)
    {
        const int width = choice.button->getSuitWidth();
        const bool isLineFull = x + width > getWidth();
        if (isLineFull)
        {
            x = firstColumnX;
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
        auto button = std::make_unique<CImgRadioButton> (choiceRadioGroup, isOffAtFirst, item.text, item.subText);
        button->setFont (makeYaHeiFont (20.0f));
        button->addToParent (this);
        choices.push_back ({ .key = item.text, .button = button.get() });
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
        choices.push_back ({ .key = item.key.isNotEmpty() ? item.key : item.text + item.subText, .button = button.get() });
        buttons.push_back (std::move (button));
    }
    lookAndFeelChanged();
}

void CToggleChoice::lookAndFeelChanged()
{
    for (auto& button : buttons)
        button->setColour (juce::ToggleButton::textColourId, getSkinColour (skin::selection::text));
}

// The row that asks whether shares in special treatment (ST) are picked, too. At first they aren't.
STCondition_Component::STCondition_Component()
    : caption ({}, "包含ST股："_s), yes (stRadioGroup, isOffAtFirst, "是"_s), no (stRadioGroup, isOnAtFirst, "否"_s)
{
    caption.setFont (makeYaHeiFont (20.0f));
    caption.setBorderSize ({});
    caption.setJustificationType (juce::Justification::centredLeft);
    addAndMakeVisible (caption);
    for (auto* choice : { &yes, &no })
    {
        choice->setFont (makeYaHeiFont (20.0f));
        choice->addToParent (this);
        choice->onClick = [this] { runCallback (onIncludeSTChanged, isIncludeST()); };
    }
    lookAndFeelChanged();
}

void STCondition_Component::setIncludeST (bool include)
{
    yes.setToggleState (include);
    no.setToggleState (! include);
}

void STCondition_Component::lookAndFeelChanged() { caption.setColour (juce::Label::textColourId, getSkinColour (skin::selection::accent)); }

void STCondition_Component::resized()
{
    constexpr int y = 1, captionWidth = 88, yesWidth = 90, noWidth = 50;
    constexpr int yesX = titleX + captionWidth, noX = yesX + yesWidth;
    const int height = getHeight() - 2 * y;
    caption.setBounds (titleX, y, captionWidth, height);
    yes.setBounds (yesX, y, yesWidth, height);
    no.setBounds (noX, y, noWidth, height);
}
