// Small parts of the lists: the invitation of an empty watch list and the caption strip.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

class CAddMyStockComponent : public juce::Component      // "暂无股票 点击添加"
{
public:
    CAddMyStockComponent();

    std::function<void()> onAdd;

    void paint (juce::Graphics&) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    juce::ImageButton button;
};

class CTextLabel : public juce::Component
{
public:
    explicit CTextLabel (const juce::String& text);

    void setText (const juce::String& newText);

    void paint (juce::Graphics&) override;

private:
    juce::String text;
};
