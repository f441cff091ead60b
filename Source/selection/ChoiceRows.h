// Rows of choices that wrap to the width they get: one choice at a time, or any number of them.
#pragma once

#include <memory>
#include <vector>

#include "widgets/Toggles.h"

struct ChoiceItem
{
    juce::String text {};
    juce::String subText {};                             // in single-choice rows the plate beside the text, else a second caption
    juce::String key {};                                 // what a check box is known by; empty: both texts
};

class CResizableArea : public juce::Component
{
public:
    CResizableArea (const juce::String& title, int cellWidth);

    virtual bool isSingleChoice() const = 0;

    juce::StringArray getChoices() const;                // keys of those that are on, in the row's order
    void setChoices (const juce::StringArray& chosen);   // all others off; reports nothing
    void setChoicesEnabled (bool enabled);

    juce::Point<int> getSizeForWidth (int width) const;  // (0, 0) when nothing fits
    int maxPerLine = 0;                                  // with the title; only getSizeForWidth uses it; 0: as many as fit

    void paint (juce::Graphics& g) override;
    void resized() override;

protected:
    struct Choice
    {
        juce::String key;
        CSuitSize* button = nullptr;
    };

    virtual bool isOn (size_t index) const = 0;
    virtual void setOn (size_t index, bool on) = 0;
    virtual void enable (size_t index, bool enabled) = 0;

    std::vector<Choice> choices;

private:
    std::vector<int> countChoicesInLines (int width) const;

    juce::Label title;
    const int cellWidth;
};

class CRadioChoice : public CResizableArea
{
public:
    CRadioChoice (const juce::String& title, const std::vector<ChoiceItem>& items, int cellWidth);
    bool isSingleChoice() const override { return true; }

private:
    bool isOn (size_t index) const override { return buttons[index]->getToggleState(); }
    void setOn (size_t index, bool on) override { buttons[index]->setToggleState (on); }
    void enable (size_t index, bool enabled) override { buttons[index]->setEnabled (enabled); }

    std::vector<std::unique_ptr<CImgRadioButton>> buttons;
};

class CToggleChoice : public CResizableArea
{
public:
    CToggleChoice (const juce::String& title, const std::vector<ChoiceItem>& items, int cellWidth);
    bool isSingleChoice() const override { return false; }
    void lookAndFeelChanged() override;

private:
    bool isOn (size_t index) const override { return buttons[index]->getToggleState(); }
    void setOn (size_t index, bool on) override { buttons[index]->setToggleState (on, juce::dontSendNotification); }
    void enable (size_t index, bool enabled) override { buttons[index]->setEnabled (enabled); }

    std::vector<std::unique_ptr<CToggleButton>> buttons;
};

// 包含ST股: 是 or 否
class STCondition_Component : public juce::Component
{
public:
    STCondition_Component();

    bool isIncludeST() const { return yes.getToggleState(); }
    void setIncludeST (bool include);                    // reports nothing
    std::function<void (bool include)> onIncludeSTChanged;

    void lookAndFeelChanged() override;
    void resized() override;

private:
    juce::Label caption;
    CRadioButton yes, no;
};
