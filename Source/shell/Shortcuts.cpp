// Function keys and typed shortcuts of the frame.
#include "QZ_Common/Securities.h"
#include "shell/FrameActions.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PageTitles.h"

namespace
{
const char* const senderName = "MainComponent";

// The boards of the ranking pages, in the order of their shortcuts.
constexpr const char* boards[] { "qz_1_sec_8", "SHind365", "SHind366", "SZI00051", "SZI00132", "SZI00052", "SZI00131" };

struct Ranking { const char* page; int firstCode, count; };
constexpr Ranking rankings[] { { "ranklist.json", 1, 7 }, { "increase_ranks.json", 60, 7 }, { "rank_9.json", 80, 5 } };

struct IndexList { const char* code; const char* block; };
constexpr IndexList indexLists[] { { "998", "qz_1_sec_7" }, { "999", "qz_1_sec_6" } };

stMenuItem pageEntry (const char* page, const char* block = "")
{
    return { .menu_name = pageTitleOf (page), .page_name = page, .page_block = block };
}
}

void FrameActions::openRanking (const juce::String& page, size_t board)
{
    pages.openPage ({ .file = page, .params = { .code = "SH600000", .sourceLinkage = boards[board] } });
}

void FrameActions::runFunctionKey (const juce::String& code)
{
    const int number = code.getIntValue();
    const bool isNumber = code.isNotEmpty() && code.containsOnly ("0123456789");

    if (code == "03" || code == "04")
        return openStockMinute ({ .sender = senderName, .params = { .code = code == "03" ? "SH000001" : "SZ399001" } });
    for (const auto& [typed, key] : { std::pair { "05", juce::KeyPress::F5Key }, { "06", juce::KeyPress::F6Key }, { "10", juce::KeyPress::F10Key } })
        if (code == typed)
        {
            keyPressed (juce::KeyPress (key));
            return;
        }
    if (code.equalsIgnoreCase ("k"))
        return openKLine ({});
    if (code == "615")
        return runMenuEntry (pageEntry ("block_rank.json"), {});
    if (code == "802" || code == "803")
        return openRanking ("rank_9.json", number == 802 ? 5 : 6);               // on the last two boards
    for (const auto& list : indexLists)
        if (code == list.code)
            return runMenuEntry (pageEntry ("hushen_list.json", list.block), {});
    if (! isNumber)
        return;

    for (const auto& ranking : rankings)
        if (number >= ranking.firstCode && number < ranking.firstCode + ranking.count)
            return openRanking (ranking.page, (size_t) (number - ranking.firstCode));

    if (number >= 91 && number <= 98)                    // 1 minute ... month
    {
        if (pages.getStockView() == StockView::kLine)
            CComponentMgr::getInstance()->postToComponent (ComponentCommand (HubCommand::changePeriod).to ("KChart").set ("shortcut", code));
        else
            openKLine (makeKChartParams (number - 91, {}));
    }
}

void FrameActions::openKLine (const juce::var& parameters)
{
    if (pages.getStockView())
        openStockDetail (StockView::kLine, {}, parameters);
    else if (auto* panel = pages.getMainPanel(); panel != nullptr && panel->getStockCode().isNotEmpty())
        openStockKLine ({ .sender = senderName, .params = pages.getShownParams() }, parameters);
}

//======================================================================================================================
bool FrameActions::keyPressed (const juce::KeyPress& key)
{
    const auto modifiers = key.getModifiers();
    const bool typed = ! modifiers.isCtrlDown() && ! modifiers.isAltDown();      // Shift may be held: capitals are typed, too
    if (typed && owner.searchTakesKey (key))
        return true;
    const int code = key.getKeyCode();
    const auto* part = BaseContent::getKeyboardContainer();
    if (auto* used = part != nullptr ? part->getPanel() : nullptr; used != nullptr)
    {
        // These keys mean the panel in use: others would show another company, or change the watch list by a share that nobody chose.
        const bool showsSecurity = used->getStockCode().isNotEmpty();
        if (code == juce::KeyPress::F10Key && showsSecurity)
        {
            showCompanyData (*used);
            return true;
        }
        if ((code == juce::KeyPress::insertKey || code == juce::KeyPress::deleteKey) && ! showsSecurity)
            return true;
    }
    if (pages.getContent().dispatchToActive (key))
        return true;

    if (code == juce::KeyPress::escapeKey)
        return pages.goBack();
    if (modifiers.isCtrlDown() && (code == 'F' || code == 'f'))
    {
        formulas.openFormulaManager();
        return true;
    }

    if (code == juce::KeyPress::F1Key)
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

void FrameActions::switchMinuteAndKLine()
{
    if (const auto view = pages.getStockView())
        openStockDetail (view == StockView::minute ? StockView::kLine : StockView::minute);
    else if (pages.getMainPanel() != nullptr)
        openStockMinute ({ .sender = "MAINCOMPONENT", .params = pages.getShownParams() });
}

void FrameActions::showCompanyData (BaseComponent& panel)
{
    const auto params = panel.getComponentParams();
    if (params.code.isEmpty() || findSecurity (params.code).isIndex())
        return;
    if (pages.getStockView())
        openStockDetail (StockView::companyData);
    else
        openStockF10 ({ .sender = "MAINCOMPONENT", .params = params });
}
