#include "shell/StatusArea.h"

#include "constants/FunctionKeys.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int editorWidth = 175, editorHeight = 20, lastMinute = 10080;
}

StatusArea::StatusArea()
{
    setOpaque (true);
    editor.setBorder ({});
    editor.setIndents (4, 0);
    editor.setFont (makeYaHeiFont (14.0f));
    editor.setKeyboardSpirit (&searchList);
    editor.listener = this;
    searchList.listener = this;
    MyEditor::statusSearchEditor = &editor;
    addAndMakeVisible (editor);
    lookAndFeelChanged();
    startTimer (1000);
}

void StatusArea::lookAndFeelChanged()
{
    const auto textColour = findColour (skin::statusBar::searchText);
    editor.setColour (juce::TextEditor::backgroundColourId, findColour (skin::statusBar::searchField));
    editor.setColour (juce::TextEditor::textColourId, textColour);
    editor.setColour (juce::TextEditor::outlineColourId, findColour (skin::window::border));
    editor.setColour (juce::CaretComponent::caretColourId, textColour);
    editor.applyColourToAllText (textColour);
    editor.setTextToShowWhenEmpty ("代码/名称/简拼"_s, textColour.withMultipliedAlpha (0.6f));
    editor.applyFontToAllText (makeYaHeiFont (14.0f));
}

bool StatusArea::offerKey (const juce::KeyPress& key)
{
    const auto character = key.getTextCharacter();
    if (editor.hasKeyboardFocus (true) || ! editor.grabFocusOnKey || character >= 128 || ! juce::CharacterFunctions::isLetterOrDigit (character))
        return false;
    editor.grabKeyboardFocus();
    editor.setText (juce::String::charToString (character));
    editor.moveCaretToEnd();
    return true;
}

void StatusArea::placePopup() { searchList.place (editor, { 300, 270 }, true); }

bool StatusArea::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    placePopup();
    return searchList.handleKey (key, text);
}

void StatusArea::editorClicked()
{
    constexpr int allButFunctions = 15;
    placePopup();
    searchList.loadHistory (allButFunctions);
}

void StatusArea::onItemChosen (const v1::ObjInfo& found, const juce::String&)
{
    editor.showText ({});
    editor.giveFocusBack();
    const auto code = juce::String::fromUTF8 (found.code.c_str());
    if (found.kind == FunctionKeyKind)
        CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::runFunctionKey).to ("MAINCOMPONENT").from ("KEYBOARDSPIRIT").set ("FunctionKey", code));
    else if (found.kind == IndicatorKind && onIndicatorChosen)
        onIndicatorChosen (juce::String::fromUTF8 (found.name.c_str()));
    else
        postOpenStockCommand ({ .sender = "KEYBOARDSPIRIT", .code = code });
}

void StatusArea::timerCallback()
{
    repaint (clockArea);
    if (++seconds % 60 == 0 && onMinuteTick)
        onMinuteTick ((seconds / 60 - 1) % (lastMinute + 1));
}

void StatusArea::resized()
{
    auto area = getLocalBounds().withTrimmedRight (8);
    clockArea = area.removeFromRight (90);
    editor.setBounds (area.removeFromRight (editorWidth).withSizeKeepingCentre (editorWidth, editorHeight));
}

void StatusArea::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::statusBar::background));
    g.setColour (findColour (skin::statusBar::clock));
    g.setFont (makeYaHeiFont (17.0f));
    g.drawText (juce::Time (dvex::marketTime() * 1000).formatted ("%H:%M:%S"), clockArea, juce::Justification::centredRight);
}
