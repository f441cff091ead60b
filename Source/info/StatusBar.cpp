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

    // The field also takes what he types elsewhere in the window. Through this pointer, other search fields stop that
    // while he types into them.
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

// The user can begin a search by typing anywhere in the window. This types his key into the search field.
// An input method, which makes Chinese characters of several keys, gets the key first.
static void typeLatestKey (juce::TextEditor& field, const juce::KeyPress& key)
{
    const bool hasInputMethodTakenKey = platform::InputMethod::offerLatestKey();
    if (! hasInputMethodTakenKey)
        field.insertTextAtCaret (juce::String::charToString (key.getTextCharacter()));
}

// The user can begin a search by typing anywhere in the window. Gets the keys that he presses, and takes him to the
// search field if the key can begin a search. Otherwise returns false, and the key has its usual effect.
bool StatusComponent::tryToBeginSearch (const juce::KeyPress& key)
{
    // grabFocusOnKey is false while he types into another search field.
    const bool isSearching = searchField.hasKeyboardFocus (true);
    if (isSearching || ! searchField.grabFocusOnKey || ! MyEditor::beginsSearch (key))
        return false;

    // After the search, the keyboard returns to where it was.
    searchField.focusBeforeSearch = getCurrentlyFocusedComponent();
    searchField.grabKeyboardFocus();

    // The key replaces what may still stand in the field.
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

// The user has searched for something and chosen a result: a function of the program, an indicator (a curve that is
// computed from prices), or anything that has a price itself, such as a share.
void StatusComponent::onItemChosen (const v1::ObjInfo& found, const juce::String&)
{
    leaveSearchField();

    // The code of a function is its shortcut, such as "06".
    if (found.kind == FunctionKeyKind)
        runFunctionWithShortcut (found.code);
    else if (found.kind == IndicatorKind)
        runCallback (onIndicatorChosen, juce::String (found.name));
    else
    {
        // By this sender, the main window knows that the share was searched for, and opens the page that shows it.
        postOpenStockCommand ({ .sender = "KEYBOARDSPIRIT", .code = found.code });
    }
}

// Ends a search: the search field becomes empty, and the page gets the keyboard.
void StatusComponent::leaveSearchField()
{
    searchField.showText ({});

    // Otherwise, giveFocusBack() would give the keyboard to whatever had it before the search, instead of to the page.
    searchField.focusBeforeSearch = nullptr;
    searchField.giveFocusBack();
}

void StatusComponent::refreshClock()
{
    const auto text = isMarketConnected ? getMarketTime() : "行情已断开"_s;
    if (text != clockText)
        repaint (clockArea);
    clockText = text;
}

// The program does some tasks every fifth minute, for example, or once a week. For this, it numbers the minutes since
// its start. This is the number of the minute that has just ended.
static int getNumberOfMinute (int secondsSinceStart)
{
    // The numbers begin with 0. After 10080, which is reached after a week, they begin with 0 again.
    constexpr int numbersInUse = 10081;
    const int minutesBeforeThisOne = secondsSinceStart / 60 - 1;
    return minutesBeforeThisOne % numbersInUse;
}

// Is called each second. Refreshes the clock, and reports each full minute since the start of the program: some tasks
// are done every minute, such as asking for new messages.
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
