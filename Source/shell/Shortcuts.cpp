// Function keys and typed shortcuts of the frame.
#include "QZ_Common/Securities.h"
#include "constants/Product.h"
#include "shell/FrameActions.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageTitles.h"

namespace
{
const char* const senderName = "MainComponent";

// The boards of the ranking pages, in the order of their shortcuts.
enum Board { allShares, shanghaiA, shanghaiB, shenzhenA, shenzhenB, smallCompanies, growthCompanies };
constexpr const char* boardCodes[] { "qz_1_sec_8", "SHind365", "SHind366", "SZI00051", "SZI00132", "SZI00052", "SZI00131" };

// Each ranking page has a shortcut for each of its boards: 60 for the first board, 61 for the second.
struct Ranking { const char* page; int firstShortcut, numBoards; };
constexpr Ranking rankings[] { { "ranklist.json", 1, 7 }, { "increase_ranks.json", 60, 7 }, { "rank_9.json", 80, 5 } };

constexpr int firstPeriodShortcut = 91, lastPeriodShortcut = 98;                 // bars of a minute ... a month, in the order of BarPeriod

// What a menu entry for this page would be.
stMenuItem pageEntry (const char* page, const char* block = "")
{
    return { .menu_name = pageTitleOf (page), .page_name = page, .page_block = block };
}
}

// Opens one of the ranking pages with the shares of a board.
void FrameActions::openRanking (const juce::String& page, size_t board)
{
    pages.openPage ({ .file = page, .params = { .code = DefaultStockCode, .sourceLinkage = boardCodes[board] } });
}

// The user has typed a shortcut into the search field. Shortcuts that don't exist do nothing.
void FrameActions::runFunctionKey (const juce::String& typedText)
{
    const auto openIndex = [] (const char* index) { openStockMinute ({ .sender = senderName, .params = { .code = index } }); };
    const std::pair<const char*, std::function<void()>> shortcuts[]
    {
        { "03", [&] { openIndex ("SH000001"); } },
        { "04", [&] { openIndex ("SZ399001"); } },
        { "05", [&] { keyPressed (juce::KeyPress (juce::KeyPress::F5Key)); } },
        { "06", [&] { keyPressed (juce::KeyPress (juce::KeyPress::F6Key)); } },
        { "10", [&] { keyPressed (juce::KeyPress (juce::KeyPress::F10Key)); } },
        { "K", [&] { openKLine ({}); } },
        { "615", [&] { runMenuEntry (pageEntry ("block_rank.json"), {}); } },
        { "802", [&] { openRanking ("rank_9.json", smallCompanies); } },
        { "803", [&] { openRanking ("rank_9.json", growthCompanies); } },
        { "998", [&] { runMenuEntry (pageEntry ("hushen_list.json", "qz_1_sec_7"), {}); } },     // indices of Shenzhen
        { "999", [&] { runMenuEntry (pageEntry ("hushen_list.json", "qz_1_sec_6"), {}); } },     // indices of Shanghai
    };
    for (const auto& [shortcut, run] : shortcuts)
        if (typedText.equalsIgnoreCase (shortcut))
            return run();

    const bool isNumber = typedText.isNotEmpty() && typedText.containsOnly ("0123456789");
    if (! isNumber)
        return;
    const int number = typedText.getIntValue();
    for (const auto& ranking : rankings)
        if (const int board = number - ranking.firstShortcut; board >= 0 && board < ranking.numBoards)
            return openRanking (ranking.page, (size_t) board);
    if (number >= firstPeriodShortcut && number <= lastPeriodShortcut)
        showPeriod (number);
}

// Shows the K-line chart with bars of another period. If it is on show already, it knows the shortcut itself.
void FrameActions::showPeriod (int shortcut)
{
    const auto changePeriod = ComponentCommand (HubCommand::changePeriod).to ("KChart").set ("shortcut", juce::String (shortcut));
    if (pages.getStockView() == StockView::kLine)
        CComponentMgr::getInstance()->postToComponent (changePeriod);
    else
        openKLine (makeKChartParams (shortcut - firstPeriodShortcut, {}));
}

// Shows the K-line chart of the security on show, if there is one. The parameters may name a period and an indicator.
void FrameActions::openKLine (const juce::var& parameters)
{
    if (pages.isStockPageShown())
        openStockDetail (StockView::kLine, {}, parameters);
    else if (auto* panel = pages.getMainPanel(); panel != nullptr && panel->getStockCode().isNotEmpty())
        openStockKLine ({ .sender = senderName, .params = pages.getParamsOfShownPage() }, parameters);
}

//======================================================================================================================
// Offers a key to the search field, the panel in use, the other panels of the page and the frame, until one takes it. False: nobody has.
bool FrameActions::keyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    const bool mayBeText = ! modifiers.isCtrlDown() && ! modifiers.isAltDown();  // Shift may be held, for capitals
    return (mayBeText && owner.searchTakesKey (key))
           || takeKeyForPanelInUse (key.getKeyCode())
           || pages.getContent().dispatchToActive (key)
           || takeKeyForFrame (key);
}

// F10 shows a company's data, Insert and Delete change the watch list. They mean the security in the panel that the user works with, and no other.
bool FrameActions::takeKeyForPanelInUse (int keyCode)
{
    const auto* partInUse = BaseContent::getPartWithKeyboard();
    auto* panel = partInUse != nullptr ? partInUse->getPanel() : nullptr;
    if (panel == nullptr)
        return false;

    const bool showsSecurity = panel->getStockCode().isNotEmpty();
    if (keyCode == juce::KeyPress::F10Key && showsSecurity)
    {
        showCompanyData (*panel);
        return true;
    }
    const bool changesWatchList = keyCode == juce::KeyPress::insertKey || keyCode == juce::KeyPress::deleteKey;
    return changesWatchList && ! showsSecurity;          // there is nothing to add or to remove
}

// Keys that mean the same on every page. Escape isn't taken on the home page, where nothing lies behind.
bool FrameActions::takeKeyForFrame (const juce::KeyPress& key)
{
    const int code = key.getKeyCode();
    if (code == juce::KeyPress::escapeKey)
        return pages.goBack();

    if (key.getModifiers().isCtrlDown() && (code == 'F' || code == 'f'))
        formulas.openFormulaManager();
    else if (code == juce::KeyPress::F1Key)
        runMenuEntry (pageEntry ("timedetail.json"), {});
    else if (code == juce::KeyPress::F2Key)
        runMenuEntry (pageEntry ("pricedetail.json"), {});
    else if (code == juce::KeyPress::F3Key)
        runFunctionKey ("03");
    else if (code == juce::KeyPress::F4Key)
        runFunctionKey ("04");
    else if (code == juce::KeyPress::returnKey || code == juce::KeyPress::F5Key)
        switchMinuteAndKLine();
    else if (code == juce::KeyPress::F6Key)
        openMyStockPage ({ .sender = "MAINCOMPONENT", .params = { .sourceLinkage = getMyStockGroupName(),
                                                                  .typeLinkage = ComponentParams::watchListGroup } });
    else if (auto* panel = pages.getMainPanel(); code == juce::KeyPress::F10Key && panel != nullptr)
        showCompanyData (*panel);
    return true;
}

// Changes from the minute chart to the K-line chart, and from any other view to the minute chart.
void FrameActions::switchMinuteAndKLine()
{
    if (const auto view = pages.getStockView())
        openStockDetail (view == StockView::minute ? StockView::kLine : StockView::minute);
    else if (pages.getMainPanel() != nullptr)
        openStockMinute ({ .sender = "MAINCOMPONENT", .params = pages.getParamsOfShownPage() });
}

// Shows the data of the company whose share is on show in this panel. An index has no company.
void FrameActions::showCompanyData (BaseComponent& panel)
{
    const auto params = panel.getComponentParams();
    if (params.code.isEmpty() || findSecurity (params.code).isIndex())
        return;
    if (pages.isStockPageShown())
        openStockDetail (StockView::companyData);
    else
        openStockF10 ({ .sender = "MAINCOMPONENT", .params = params });
}
