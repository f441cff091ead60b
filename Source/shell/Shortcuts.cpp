// Function keys and typed shortcuts of the frame.
#include "QZ_Common/Securities.h"
#include "constants/Product.h"
#include "shell/FrameActions.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageTitles.h"

namespace
{
const char* const mainContentName = "MAINCOMPONENT";
const char* const sameSecurity = "";                     // as the code for openStockDetail
const char *const shanghaiIndex = "SH000001", *const shenzhenIndex = "SZ399001";

// The boards of the ranking pages, in the order of their shortcuts.
enum Board { allShares, shanghaiA, shanghaiB, shenzhenA, shenzhenB, smallCompanies, growthCompanies };
constexpr const char* boardCodes[] { "qz_1_sec_8", "SHind365", "SHind366", "SZI00051", "SZI00132", "SZI00052", "SZI00131" };

// Each ranking page has a shortcut for each of its boards: 60 for the first board, 61 for the second.
struct RankingPage { const char* file; int firstShortcut, numBoards; };
constexpr RankingPage rankingPages[] { { "ranklist.json", 1, 7 }, { "increase_ranks.json", 60, 7 }, { "rank_9.json", 80, 5 } };

constexpr int firstPeriodShortcut = 91, lastPeriodShortcut = 98;                 // bars of a minute ... a month, in the order of BarPeriod

// What a menu entry for this page would be.
stMenuItem pageEntry (const char* page, const char* block = "")
{
    return { .menu_name = pageTitleOf (page), .page_name = page, .page_block = block };
}

void openMinuteChart (const char* code) { openStockMinute ({ .sender = "MainComponent", .params = { .code = code } }); }
}

void FrameActions::openRanking (const juce::String& page, size_t board)
{
    pages.openPage ({ .file = page, .params = { .code = DefaultStockCode, .sourceLinkage = boardCodes[board] } });
}

// The user has typed a shortcut into the search field, such as "03" for the chart of an index. This does what it stands
// for. If there is no such shortcut, nothing happens.
void FrameActions::runTypedShortcut (const juce::String& typedText)
{
    const std::pair<const char*, std::function<void()>> shortcuts[]
    {
        // An index tells how the shares of a stock exchange do as a whole.
        { "03", [] { openMinuteChart (shanghaiIndex); } },
        { "04", [] { openMinuteChart (shenzhenIndex); } },

        // The same as the function keys with these numbers.
        { "05", [&] { keyPressed (juce::KeyPress (juce::KeyPress::F5Key)); } },
        { "06", [&] { keyPressed (juce::KeyPress (juce::KeyPress::F6Key)); } },
        { "10", [&] { keyPressed (juce::KeyPress (juce::KeyPress::F10Key)); } },

        // The K-line chart, which has one bar for the prices of each day, or of another period.
        { "K", [&] { openKLine ({}); } },

        // Groups of similar companies, and rankings of small and of growing companies.
        { "615", [&] { runMenuEntry (pageEntry ("block_rank.json"), {}); } },
        { "802", [&] { openRanking ("rank_9.json", smallCompanies); } },
        { "803", [&] { openRanking ("rank_9.json", growthCompanies); } },

        // Lists of the indices of Shenzhen and of Shanghai.
        { "998", [&] { runMenuEntry (pageEntry ("hushen_list.json", "qz_1_sec_7"), {}); } },
        { "999", [&] { runMenuEntry (pageEntry ("hushen_list.json", "qz_1_sec_6"), {}); } },
    };
    for (const auto& [shortcut, run] : shortcuts)
        if (typedText.equalsIgnoreCase (shortcut))
            return run();

    // All other shortcuts are numbers, for further rankings and for the periods of the bars in the K-line chart.
    const bool isNumber = typedText.isNotEmpty() && typedText.containsOnly ("0123456789");
    if (isNumber)
        openRankingOrBarPeriod (typedText.getIntValue());
}

// Opens a ranking page with the board that has this shortcut, or the K-line chart with the period that has it. Other numbers do nothing.
void FrameActions::openRankingOrBarPeriod (int shortcut)
{
    for (const auto& page : rankingPages)
    {
        const int board = shortcut - page.firstShortcut;
        if (board >= 0 && board < page.numBoards)
            return openRanking (page.file, (size_t) board);
    }
    if (shortcut >= firstPeriodShortcut && shortcut <= lastPeriodShortcut)
        showBarPeriod (shortcut);
}

// Shows the "K-line" chart, in which each bar stands for a period, such as a day. The shortcut that the user has typed
// says which period: 91 is a minute, 98 is a month.
void FrameActions::showBarPeriod (int shortcut)
{
    // If the chart isn't on show, it opens with the period. Periods are counted from 0, which is a minute.
    const int period = shortcut - firstPeriodShortcut;
    if (pages.getStockView() != StockView::kLine)
        return openKLine (makeKChartParams (period, /*formula*/ {}));

    // Otherwise, the chart only has to change its period. This command takes the shortcut itself, such as 91.
    const auto changePeriod = ComponentCommand (HubCommand::changePeriod).to ("KChart").set ("shortcut", juce::String (shortcut));
    CComponentMgr::getInstance()->postToComponent (changePeriod);
}

// Shows the K-line chart of the stock that the user is looking at. In this chart, each bar stands for the prices of a
// day, or of another period. If the page on show has no stock, nothing happens.
void FrameActions::openKLine (const juce::var& chartSettings)
{
    // The page for single stocks is open already. It keeps its stock, and only changes to this chart.
    if (pages.isStockPageShown())
        return openStockDetail (StockView::kLine, sameSecurity, chartSettings);

    // From any other page, the stock page opens. The parameters of the page on show name the stock.
    const auto* panel = pages.getMainPanel();
    const bool isStockOnShow = panel != nullptr && panel->getStockCode().isNotEmpty();
    if (isStockOnShow)
        openStockKLine ({ .sender = "MainComponent", .params = pages.getParamsOfShownPage() }, chartSettings);
}

//======================================================================================================================
// Offers a key to the search field, the panel that the user works with, the whole page and the main window, until one takes it. False: none has.
bool FrameActions::keyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    const bool mayBeText = ! modifiers.isCtrlDown() && ! modifiers.isAltDown();
    return (mayBeText && owner.searchTakesKey (key))
           || takeKeyForPanelInUse (key.getKeyCode())
           || pages.getContent().dispatchToActive (key)
           || takeKeyForMainWindow (key);
}

// Insert and Delete put a stock into the user's watch list, or take it out.
static bool isKeyForWatchList (int keyCode) { return keyCode == juce::KeyPress::insertKey || keyCode == juce::KeyPress::deleteKey; }

// Handles a key that concerns only the panel that the user works with: F10 shows data on the company whose stock is in
// the panel, and a panel without a stock ignores Insert and Delete. Returns false for all other keys.
bool FrameActions::takeKeyForPanelInUse (int keyCode)
{
    auto* panel = BaseContent::getPanelWithKeyboard();
    if (panel == nullptr)
        return false;

    // In a panel without a stock, Insert and Delete do nothing: there is no stock to put into the watch list, or to
    // take out. Returning true keeps other panels from using these two keys for their own stocks.
    const bool hasStock = panel->getStockCode().isNotEmpty();
    if (! hasStock)
        return isKeyForWatchList (keyCode);

    // With a stock, only F10 is handled here. All other keys, also Insert and Delete, go on to the panels of the page.
    if (keyCode != juce::KeyPress::F10Key)
        return false;
    showCompanyData (*panel);
    return true;
}

// Does what a key means on every page. Returns whether the key is dealt with. This is so for all keys but one: Escape
// on the home page, where there is nothing to go back to.
bool FrameActions::takeKeyForMainWindow (const juce::KeyPress& key)
{
    const int code = key.getKeyCode();
    if (code == juce::KeyPress::escapeKey)
        return pages.goBack();

    // F1 lists the trades of the stock on show, and F2 how much of it was traded at each price. F3 and F4 show the main
    // indices, F5 another chart of the stock, F6 the stocks that the user follows, and F10 data about the company.
    if (key.getModifiers().isCtrlDown() && (code == 'F' || code == 'f'))
        formulas.openFormulaManager();
    else if (code == juce::KeyPress::F1Key)
        runMenuEntry (pageEntry ("timedetail.json"), {});
    else if (code == juce::KeyPress::F2Key)
        runMenuEntry (pageEntry ("pricedetail.json"), {});
    else if (code == juce::KeyPress::F3Key)
        openMinuteChart (shanghaiIndex);
    else if (code == juce::KeyPress::F4Key)
        openMinuteChart (shenzhenIndex);
    else if (code == juce::KeyPress::returnKey || code == juce::KeyPress::F5Key)
        switchMinuteAndKLine();
    else if (code == juce::KeyPress::F6Key)
        openMyStockPage ({ .sender = mainContentName, .params = { .sourceLinkage = DefaultWatchListName,
                                                                  .typeLinkage = ComponentParams::watchListGroup } });
    else if (code == juce::KeyPress::F10Key && pages.getMainPanel() != nullptr)
        showCompanyData (*pages.getMainPanel());

    // Other keys also count as dealt with. The toolkit would let Tab move the keyboard to another component.
    return true;
}

// Switches the stock page between its minute chart and its K-line chart. From any other page, the minute chart of the security on show opens.
void FrameActions::switchMinuteAndKLine()
{
    if (const auto view = pages.getStockView())
        openStockDetail (view == StockView::minute ? StockView::kLine : StockView::minute);
    else if (pages.getMainPanel() != nullptr)
        openStockMinute ({ .sender = mainContentName, .params = pages.getParamsOfShownPage() });
}

void FrameActions::showCompanyData (BaseComponent& panel)
{
    // An index sums up many stocks, and so has no company.
    const auto params = panel.getComponentParams();
    if (params.code.isEmpty() || findSecurity (params.code).isIndex())
        return;

    // The stock page has several views, such as charts, and one with data about the company. If the stock page is on
    // show, only its view changes.
    if (pages.isStockPageShown())
        return openStockDetail (StockView::companyData);

    // From any other page, openStockF10() opens the stock page with the company's data. F10 is the key for this view.
    openStockF10 ({ .sender = mainContentName, .params = params });
}
