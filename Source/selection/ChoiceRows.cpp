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

// For how many choices side by side the row is made wide enough. If there are several lines, this is one more than were
// counted for the first line, where a limit also counts the title.
static int countColumns (const std::vector<int>& choicesInLines)
{
    const bool hasOneLine = choicesInLines.size() == 1;
    return hasOneLine ? choicesInLines.front() : choicesInLines.front() + 1;
}

// Finds the size that this row of choices needs if it may be `width` wide. Choices that don't fit form further lines.
juce::Point<int> CResizableArea::getSizeForWidth (int width) const
{
    if (choices.empty() || width < cellWidth)
        return {};
    const auto choicesInLines = countChoicesInLines (width);
    const int numLines = static_cast<int> (choicesInLines.size());
    const int neededWidth = rightOfTitle + countColumns (choicesInLines) * cellWidth;
    const int neededHeight = numLines * lineHeight + (numLines - 1) * lineGap;
    return { juce::jmin (neededWidth, width), neededHeight };
}

// Whether the last line holds as many choices as a line may have. Without a limit (0), a line is never full.
static bool isLastLineFull (const std::vector<int>& choicesInLines, int limit)
{
    if (limit == 0)
        return false;

    // The title counts as a choice of the first line.
    const bool isFirstLine = choicesInLines.size() == 1;
    const int mostChoices = isFirstLine ? limit - 1 : limit;
    return choicesInLines.back() >= mostChoices;
}

// Wraps the choices into lines that are at most `width` wide, and returns how many choices each line holds.
std::vector<int> CResizableArea::countChoicesInLines (int width) const
{
    std::vector<int> counts { 0 };
    for (const auto& choice : choices)
    {
        const int left = rightOfTitle + counts.back() * cellWidth;
        const int right = left + choice.button->getSuitWidth();
        const bool needsNewLine = right > width || isLastLineFull (counts, maxPerLine);
        if (needsNewLine)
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
