#include "info/StatusBar.h"

#include "QZ_Common/UserManager.h"
#include "constants/FunctionKeys.h"
#include "constants/Servers.h"
#include "platform/input_method/InputMethod.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageCommands.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int editorWidth = 175, editorHeight = 20, clockWidth = 110, upperHeight = 20, margin = 12, lastMinute = 10080;
constexpr const char* shownIndices[] { "SH000001", "SZ399001", "SZ399006", "SH000300" };

juce::Font getSearchFont() { return makeYaHeiFont (16.0f).withHorizontalScale (0.9f); }

juce::String getMarketTime() { return juce::Time (dvex::marketTime() * 1000).formatted ("%Y-%m-%d %H:%M"); }

// The notice has other texts for users whose level has the mark 0x400, but neither 0x200 nor 0x800.
void openRiskNotice()
{
    constexpr int upperMarks = 0xe00, yiYuanMark = 0x400;
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool isYiYuan = user != nullptr && (user->level & upperMarks) == yiYuanMark;
    WebDialog::getInstance()->showUrl ("#localfile#/Risk_Warning.html?isYiYuan=" + juce::String (isYiYuan ? "true" : "false")
                                           + "&style=#style#", BaseAddress::none, "风险提示"_s);
}
}

StatusComponent::StatusComponent() : riskLink ("【风险提示】"_s)
{
    setOpaque (true);
    editor.setBorder ({});
    editor.setFont (getSearchFont());
    editor.setKeyboardSpirit (&searchList);
    editor.listener = this;
    searchList.listener = this;
    MyEditor::statusSearchEditor = &editor;
    addAndMakeVisible (editor);

    for (const auto* code : shownIndices)
        addAndMakeVisible (*indices.emplace_back (std::make_unique<Quote_Label> (code)));
    riskLink.onClick = openRiskNotice;
    addAndMakeVisible (riskLink);
    news.onArticle = [] (const juce::String& address) { WebDialog::getInstance()->showUrl (address, BaseAddress::news); };
    addAndMakeVisible (news);
    lookAndFeelChanged();
    refreshClock();
    startTimer (1000);
}

void StatusComponent::lookAndFeelChanged()
{
    const auto textColour = findColour (skin::statusBar::searchText);
    editor.setColour (juce::TextEditor::backgroundColourId, findColour (skin::statusBar::searchField));
    editor.setColour (juce::TextEditor::textColourId, textColour);
    editor.setColour (juce::TextEditor::outlineColourId, findColour (skin::window::border));
    editor.setColour (juce::CaretComponent::caretColourId, textColour);
    editor.applyColourToAllText (textColour);
    editor.setTextToShowWhenEmpty ("代码/名称/简拼"_s, textColour.withMultipliedAlpha (0.6f));
    editor.applyFontToAllText (getSearchFont());
}

bool StatusComponent::offerKey (const juce::KeyPress& key)
{
    if (editor.hasKeyboardFocus (true) || ! editor.grabFocusOnKey || ! MyEditor::beginsSearch (key))
        return false;
    editor.focusBeforeSearch = getCurrentlyFocusedComponent();
    editor.grabKeyboardFocus();
    editor.selectAll();
    if (! platform::InputMethod::repeatKey())
        editor.insertTextAtCaret (juce::String::charToString (key.getTextCharacter()));
    return true;
}

void StatusComponent::placePopup() { searchList.place (editor, { 300, 270 }, true); }

bool StatusComponent::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    placePopup();
    return searchList.handleKey (key, text);
}

void StatusComponent::editorClicked()
{
    constexpr int allButFunctions = 15;
    placePopup();
    searchList.loadHistory (allButFunctions);
}

void StatusComponent::onItemChosen (const v1::ObjInfo& found, const juce::String&)
{
    editor.showText ({});
    editor.focusBeforeSearch = nullptr;                          // the next keys are for what was found, not for the list where the search began
    editor.giveFocusBack();
    const auto code = juce::String (found.code);
    if (found.kind == FunctionKeyKind)
        CComponentMgr::getInstance()->postToComponent (toMainContent (HubCommand::runFunctionKey).from ("KEYBOARDSPIRIT").set ("FunctionKey", code));
    else if (found.kind == IndicatorKind && onIndicatorChosen)
        onIndicatorChosen (juce::String (found.name));
    else
        postOpenStockCommand ({ .sender = "KEYBOARDSPIRIT", .code = code });
}

void StatusComponent::setConnected (bool isConnected)
{
    connected = isConnected;
    refreshClock();
}

void StatusComponent::refreshClock()
{
    if (const auto text = connected ? getMarketTime() : "行情已断开"_s; std::exchange (clockText, text) != text)
        repaint (clockArea);
}

void StatusComponent::timerCallback()
{
    refreshClock();
    if (++seconds % 60 != 0 || ! onMinuteTick)
        return;
    const int minute = seconds / 60 - 1;                 // the first one is 0
    onMinuteTick (minute % (lastMinute + 1));
}

void StatusComponent::resized()
{
    auto area = getLocalBounds();
    auto upper = area.removeFromTop (upperHeight).reduced (20, 0);
    const int width = upper.getWidth() / static_cast<int> (indices.size());
    for (const auto& index : indices)
        index->setBounds (index == indices.back() ? upper : upper.removeFromLeft (width));

    area = area.withTrimmedTop (2).reduced (margin, 0);
    clockArea = area.removeFromRight (clockWidth);
    area.removeFromRight (5);
    editor.setBounds (area.removeFromRight (editorWidth).withSizeKeepingCentre (editorWidth, editorHeight));
    area.removeFromRight (20);
    // The margins at both sides belong to the link, whose text stands in the middle.
    riskLink.setBounds (area.removeFromLeft (getTextWidth (riskLink.getFont(), riskLink.getButtonText()) + margin).withLeft (0));
    news.setBounds (area);
}

void StatusComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::statusBar::background));
    g.setColour (findColour (skin::window::background));
    g.fillRect (0, news.getY() - 1, getWidth(), 1);
    g.setFont (makeYaHeiFont (16.0f));
    g.setColour (findColour (connected ? skin::statusBar::clock : skin::window::rise));
    drawText (g, clockText, clockArea, juce::Justification::centredRight);
}
