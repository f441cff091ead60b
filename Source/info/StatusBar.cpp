#include "info/StatusBar.h"

#include "QZ_Common/UserManager.h"
#include "constants/FunctionKeys.h"
#include "constants/Servers.h"
#include "platform/input_method/InputMethod.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageCommands.h"
#include "web/WebWindows.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int searchWidth = 175, searchHeight = 20, clockWidth = 110, upperHeight = 20, margin = 12;
constexpr const char* shownIndices[] { "SH000001", "SZ399001", "SZ399006", "SH000300" };

juce::Font getSearchFont() { return makeYaHeiFont (16.0f).withHorizontalScale (0.9f); }

juce::String getMarketTime() { return juce::Time (dvex::marketTime() * 1000).formatted ("%Y-%m-%d %H:%M"); }

// Opens the notice on risks, a web page that comes with the program. Accounts with the mark YiYuan, which are for
// trying the program out, see another text there.
void openRiskNotice()
{
    // The number with the level of an account has some bits for marks. YiYuan must be the only mark.
    constexpr int allMarks = 0xe00, yiYuan = 0x400;
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
    const bool isYiYuan = user != nullptr && (user->level & allMarks) == yiYuan;

    // WebDialog replaces what is between two #, by the folder of such pages and by the name of the program's colours.
    const auto address = juce::String ("#localfile#/Risk_Warning.html?isYiYuan=") + (isYiYuan ? "true" : "false") + "&style=#style#";
    WebDialog::getInstance()->showUrl (address, BaseAddress::none, "风险提示"_s);
}

void runFunctionWithShortcut (const juce::String& shortcut)
{
    CComponentMgr::getInstance()->postToComponent (toMainContent (HubCommand::runFunctionKey).from ("KEYBOARDSPIRIT").set ("FunctionKey", shortcut));
}
}

// Creates the status bar at the bottom of the window. It has a search field, some indices (averages of many share
// prices), a link to a notice on risks, headlines that run by, and a clock.
StatusComponent::StatusComponent() : riskLink ("【风险提示】"_s)
{
    setOpaque (true);

    // While the user types into the search field, `searchList` shows what he may mean.
    searchField.setBorder ({});
    searchField.setFont (getSearchFont());
    searchField.setKeyboardSpirit (&searchList);
    searchField.listener = this;
    searchList.listener = this;

    // The field also takes what he types elsewhere in the window. Through this pointer, the search field of a page stops
    // that while he types into it.
    MyEditor::statusSearchEditor = &searchField;
    addAndMakeVisible (searchField);

    for (const auto* code : shownIndices)
        addAndMakeVisible (*indices.emplace_back (std::make_unique<Quote_Label> (code)));
    riskLink.onClick = openRiskNotice;
    addAndMakeVisible (riskLink);

    // A click on a headline opens its article.
    news.onArticle = [] (const juce::String& address) { WebDialog::getInstance()->showUrl (address, BaseAddress::news); };
    addAndMakeVisible (news);
    lookAndFeelChanged();

    // From now on, timerCallback() refreshes the clock each second.
    refreshClock();
    startTimer (1000);
}

void StatusComponent::lookAndFeelChanged()
{
    const auto textColour = findColour (skin::statusBar::searchText);
    searchField.setColour (juce::TextEditor::backgroundColourId, findColour (skin::statusBar::searchField));
    searchField.setColour (juce::TextEditor::textColourId, textColour);
    searchField.setColour (juce::TextEditor::outlineColourId, findColour (skin::window::border));
    searchField.setColour (juce::CaretComponent::caretColourId, textColour);
    searchField.applyColourToAllText (textColour);
    searchField.setTextToShowWhenEmpty ("代码/名称/简拼"_s, textColour.withMultipliedAlpha (0.6f));
    searchField.applyFontToAllText (getSearchFont());
}

// Types the latest key into a text field. An input method gets it first, to make Chinese characters of it.
static void typeLatestKey (juce::TextEditor& field, const juce::KeyPress& key)
{
    const bool hasInputMethodTakenKey = platform::InputMethod::offerLatestKey();
    if (! hasInputMethodTakenKey)
        field.insertTextAtCaret (juce::String::charToString (key.getTextCharacter()));
}

// Begins a search with a key that was typed elsewhere in the window. False: the key can't begin a search.
bool StatusComponent::tryToBeginSearch (const juce::KeyPress& key)
{
    const bool isSearching = searchField.hasKeyboardFocus (true);
    if (isSearching || ! searchField.grabFocusOnKey || ! MyEditor::beginsSearch (key))
        return false;
    searchField.focusBeforeSearch = getCurrentlyFocusedComponent();
    searchField.grabKeyboardFocus();
    searchField.selectAll();
    typeLatestKey (searchField, key);
    return true;
}

void StatusComponent::placePopup() { searchList.place (searchField, { 300, 270 }, true); }

bool StatusComponent::editorKeyPressed (const juce::KeyPress& key, const juce::String& text)
{
    placePopup();
    return searchList.handleKey (key, text);
}

// A click into the empty field shows what the user has searched for before.
void StatusComponent::editorClicked() { placePopup(); searchList.loadHistory (pickedShares | pickedSectors | pickedIndicators | pickedIndices); }

// Opens the share, the indicator or the function of the program that the user has found.
void StatusComponent::onItemChosen (const v1::ObjInfo& found, const juce::String&)
{
    leaveSearchField();
    if (found.kind == FunctionKeyKind)
        runFunctionWithShortcut (found.code);
    else if (found.kind == IndicatorKind)
        runCallback (onIndicatorChosen, juce::String (found.name));
    else
        postOpenStockCommand ({ .sender = "KEYBOARDSPIRIT", .code = found.code });
}

// Empties the search field, and gives the keyboard to the page.
void StatusComponent::leaveSearchField()
{
    searchField.showText ({});
    searchField.focusBeforeSearch = nullptr;             // so that the page gets the keyboard
    searchField.giveFocusBack();
}

void StatusComponent::refreshClock()
{
    const auto text = isMarketConnected ? getMarketTime() : "行情已断开"_s;
    if (text != clockText)
        repaint (clockArea);
    clockText = text;
}

// Numbers the minute that has just ended. The first one since the program started is 0, and after 10080 the numbers begin with 0 again.
static int getNumberOfMinute (int secondsSinceStart)
{
    constexpr int numbersInUse = 10081;
    const int minutesBeforeThisOne = secondsSinceStart / 60 - 1;
    return minutesBeforeThisOne % numbersInUse;
}

// Is called each second. Refreshes the clock, and reports each full minute that has passed since the program started.
void StatusComponent::timerCallback()
{
    refreshClock();
    ++secondsSinceStart;
    if (secondsSinceStart % 60 == 0)
        runCallback (onMinuteTick, getNumberOfMinute (secondsSinceStart));
}

void StatusComponent::resized()
{
    constexpr int marginOfIndices = 20, gapBeforeClock = 5, gapBeforeSearch = 20, lineThickness = 2;
    auto lower = getLocalBounds();
    auto upper = lower.removeFromTop (upperHeight).reduced (marginOfIndices, 0);
    const int indexWidth = upper.getWidth() / static_cast<int> (indices.size());
    for (const auto& index : indices)
        index->setBounds (index == indices.back() ? upper : upper.removeFromLeft (indexWidth));
    lower = lower.withTrimmedTop (lineThickness).withTrimmedRight (margin);
    clockArea = lower.removeFromRight (clockWidth);
    lower.removeFromRight (gapBeforeClock);
    searchField.setBounds (lower.removeFromRight (searchWidth).withSizeKeepingCentre (searchWidth, searchHeight));
    lower.removeFromRight (gapBeforeSearch);
    const int riskTextWidth = getTextWidth (riskLink.getFont(), riskLink.getButtonText());
    riskLink.setBounds (lower.removeFromLeft (margin + riskTextWidth + margin));
    news.setBounds (lower);
}

void StatusComponent::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::statusBar::background));
    const int lineBelowIndices = news.getY() - 1;
    g.setColour (findColour (skin::window::background));
    g.fillRect (0, lineBelowIndices, getWidth(), 1);
    constexpr int red = skin::window::rise;
    g.setFont (makeYaHeiFont (16.0f));
    g.setColour (findColour (isMarketConnected ? skin::statusBar::clock : red));
    drawText (g, clockText, clockArea, juce::Justification::centredRight);
}
