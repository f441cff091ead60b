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
constexpr int editorWidth = 175, editorHeight = 20, clockWidth = 110, upperHeight = 20, margin = 12, minutesOfWeek = 10080;
constexpr const char* shownIndices[] { "SH000001", "SZ399001", "SZ399006", "SH000300" };

juce::Font getSearchFont() { return makeYaHeiFont (16.0f).withHorizontalScale (0.9f); }

juce::String getMarketTime() { return juce::Time (dvex::marketTime() * 1000).formatted ("%Y-%m-%d %H:%M"); }

// Some accounts have a mark beside their level, for which the notice has other texts. The page calls it isYiYuan.
void openRiskNotice()
{
    constexpr int allMarks = 0xe00, yiYuanMark = 0x400;
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool isYiYuan = user != nullptr && (user->level & allMarks) == yiYuanMark;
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

// A key was typed somewhere in the window. If it can begin the name or code of a share, it goes into the search field. True: it did.
bool StatusComponent::offerKey (const juce::KeyPress& key)
{
    if (editor.hasKeyboardFocus (true) || ! editor.grabFocusOnKey || ! MyEditor::beginsSearch (key))
        return false;
    editor.focusBeforeSearch = getCurrentlyFocusedComponent();
    editor.grabKeyboardFocus();
    editor.selectAll();

    // An input method gets the key once more, to turn it into Chinese characters. Without an input method the field gets the key itself.
    const bool isKeyRepeated = platform::InputMethod::repeatKey();
    if (! isKeyRepeated)
        editor.insertTextAtCaret (juce::String::charToString (key.getTextCharacter()));
    return true;
}

void StatusComponent::placePopup() { searchList.place (editor, { 300, 270 }, true); }

bool StatusComponent::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    placePopup();
    return searchList.handleKey (key, text);
}

// A click into the empty field shows what the user has searched for before.
void StatusComponent::editorClicked()
{
    placePopup();
    searchList.loadHistory (pickedShares | pickedSectors | pickedIndicators | pickedIndices);
}

// The user has chosen what he searched for: a function of the program, an indicator, or a share, which the page then shows.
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
    const auto text = connected ? getMarketTime() : "行情已断开"_s;
    if (text != clockText)
        repaint (clockArea);
    clockText = text;
}

// Runs each second. Whole minutes are reported, and numbered from 0. After a week the numbers begin anew.
void StatusComponent::timerCallback()
{
    refreshClock();
    ++seconds;
    const bool isMinuteOver = seconds % 60 == 0;
    if (! isMinuteOver || ! onMinuteTick)
        return;
    const int minute = seconds / 60 - 1;
    onMinuteTick (minute % (minutesOfWeek + 1));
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
    // The link has a margin at both sides of its text, and the left one reaches to the edge of the strip.
    const int riskTextWidth = getTextWidth (riskLink.getFont(), riskLink.getButtonText());
    riskLink.setBounds (area.removeFromLeft (riskTextWidth + margin).withLeft (0));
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
