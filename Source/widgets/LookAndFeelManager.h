// The skin of the program: which of the two is on, and the change from one to the other while windows are open.
#pragma once

#include <map>
#include <memory>

#include <juce_gui_basics/juce_gui_basics.h>

enum class Skin { black = 0, white = 1 };

class CLookAndFeelMgr
{
public:
    ~CLookAndFeelMgr();

    Skin getStyle() const { return style; }
    void setStyle (Skin skin);                           // stores it; all windows take it at once
    juce::String getStyleName() const;                   // "black", "white"
    juce::String getSkinPath() const;                    // full path of its picture folder
    juce::Colour getFormulaColour (int number) const;    // an RGB value that the skin may replace

    JUCE_DECLARE_SINGLETON (CLookAndFeelMgr, true)

private:
    CLookAndFeelMgr();
    void loadFormulaColours();

    Skin style = Skin::black;
    std::unique_ptr<juce::LookAndFeel> skins[2];
    std::map<juce::String, juce::Colour> formulaColours[2];

    JUCE_DECLARE_NON_COPYABLE (CLookAndFeelMgr)
};
