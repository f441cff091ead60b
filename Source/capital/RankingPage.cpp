#include "capital/RankingPage.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Securities.h"
#include "RankList/ColumnTitles.h"
#include "RankList/GroupedLists.h"
#include "constants/Blocks.h"
#include "constants/Columns.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int gapHeight = 20;                            // between the lists
}

void RankingView::awaitBlock (const juce::String& blockId)
{
    auto next = model->getBlock();
    next.blockId = blockId.toStdString();
    CQuotationViewWithResult::setBlock ({});
    model->prepareRequest (next);
}

void RankingView::prepareTitles (std::vector<stTableColumn>& columns)
{
    constexpr int borderAndArrow = 24;
    CQuotationViewWithResult::prepareTitles (columns);
    const auto font = makeYaHeiFont (17.0f);
    for (auto& column : columns)
        if (const int category = columnCategoryOfKey (column.key);
            category == fundFlowColumn || category == marginColumn || column.key == "JieduanZiJiLiJingE")
            column.width = std::max (column.width, getTextWidth (font, column.title) + borderAndArrow);
}

void RankingView::focusOfChildComponentChanged (FocusChangeType cause)
{
    CQuotationViewWithResult::focusOfChildComponentChanged (cause);
    if (hasKeyboardFocus (true))
        onKeyboard();
}

//======================================================================================================================
RankingPage::RankingPage (const PanelContext& context, PanelFactory::Maker make, Tables tableTypes)
    : BaseComponent (context), makeList (std::move (make)), tables (tableTypes) {}

void RankingPage::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    for (auto* list : { &sectorPanel, &stockPanel })
    {
        const auto own = makeObject ({ { "sortTitleId", settings["sortTitleId"] }, { "WarmPrompt", settings["WarmPrompt"] },
                                       { "columnIdStartScroll", settings.getProperty ("columnIdStartScroll", 3) },
                                       { "QuotationViewType", list == &sectorPanel ? tables.sectors : tables.stocks } });
        list->followsCommands = false;
        list->show ({ .componentName = getComponentName() + (list == &sectorPanel ? "_sectors" : "_stocks"),
                      .groupName = getGroupName() }, own, makeList);
        static_cast<RankingView*> (list->get())->onNothingFound = [this] { showLists (Lists::none); };
        static_cast<RankingView*> (list->get())->onKeyboard = [this, list]
        {
            if (searched.isEmpty())
                usesSectors = list == &sectorPanel;
        };
    }
    if (tabBar != nullptr)
        tabBar->reportsClicksOnCurrentTab = true;
    getSectors().rowSelectedHook = [this] (const juce::String& code, const juce::String&) { sectorChosen (code); };
    sendSelectionInNameOf (*this, getStocks());
    showLists (Lists::stocks);
    currentBlock = findBlockId (settings["defaultBlock"].toString());
}

bool RankingPage::isChoice (const juce::String& blockId) const
{
    return blockId != currentBlock || searched.isNotEmpty() || getStocks().hasFailed() || (showsSectors() && getSectors().hasFailed());
}

void RankingPage::tabChanged (const TabEvent& tab)
{
    const auto block = blockIdOfListKey (tab.id);
    if (block.isEmpty())
        return;
    if (isChoice (block))
        showTab (block);
    usesSectors = true;
    if (hasKeyboardFocus (true))
        findInnermostMainPanel().grabKeyboardFocus();
}

BaseComponent* RankingPage::getMainInnerPanel() const
{
    if (shown == Lists::none)
        return nullptr;
    return shown == Lists::both && usesSectors && searched.isEmpty() ? sectorPanel.get() : stockPanel.get();
}

void RankingPage::selectTab (const juce::String& blockId)
{
    currentBlock = blockId;
    if (tabBar != nullptr)
        tabBar->selectTabByName (listKeyOfBlockId (blockId));
}

juce::var RankingPage::withListStates (juce::NamedValueSet pageState) const
{
    const auto sectors = getSectors().getListState(), stocks = getStocks().getListState();
    // The sector whose share the user looked at is marked again, wherever it stands then.
    if (readText (stocks, "Code").isNotEmpty() && readText (sectors, "Code").isEmpty())
        sectors.getDynamicObject()->setProperty ("Code", getSectors().getStockCode());
    pageState.set ("Sectors", sectors);
    pageState.set ("Stocks", stocks);
    pageState.set ("UsesSectors", usesSectors);
    return makeObject (pageState);
}

void RankingPage::restoreListStates (const juce::var& pageState)
{
    getSectors().restoreListState (pageState["Sectors"]);
    getStocks().restoreListState (pageState["Stocks"]);
    usesSectors = readBool (pageState, "UsesSectors", true);
}

void RankingPage::showBlock (const juce::String& blockId)
{
    const bool stocksHaveKeys = getStocks().hasKeyboardFocus (true);             // perhaps only for a search
    searched = {};
    searchesShare = false;
    currentBlock = blockId;
    if (currentBlock.isEmpty())
        return;
    if (showsSectors())
    {
        getStocks().showAll ({}, {});                    // empty until a sector is chosen
        showLists (Lists::both);
        getSectors().showAll (currentBlock, {});
    }
    else
    {
        showLists (Lists::stocks);
        getStocks().showAll (currentBlock, {});
    }
    if (stocksHaveKeys)
        findInnermostMainPanel().grabKeyboardFocus();
}

void RankingPage::sectorChosen (const juce::String& code)
{
    if (! searchesShare && code.isNotEmpty() && ! getStocks().showsBlock (code))
        getStocks().showAll (findBlockId (code), currentBlock);
}

void RankingPage::search (const juce::String& code, bool mayChangeTab)
{
    if (code.isEmpty())
        return;
    searched = code;
    searchesShare = ! findSecurity (code).isIndex();
    const auto found = code.toStdString();

    if (! searchesShare)                                 // the sector's shares follow when its row is chosen
    {
        const auto home = sectorListOfBlock (code);
        if (home.isEmpty() || (home != currentBlock && ! mayChangeTab))
            return showLists (Lists::none);
        if (home != currentBlock)
            selectTab (home);
        getStocks().showAll ({}, {});
        showLists (Lists::both);
        getSectors().showFound ({ found }, currentBlock);
    }
    else if (showsSectors())
    {
        std::vector<v1::stBlock> related;
        v1::QZdata_getRelationBlockWithObj (found, related);
        std::vector<std::string> codes;
        for (const auto& sector : related)
            if (sectorListOfBlock (juce::String (sector.code)) == currentBlock)
                codes.push_back (sector.code);
        if (codes.empty())
            return showLists (Lists::none);
        showLists (Lists::both);
        getSectors().showFound (codes, currentBlock);
        getStocks().showFound ({ found }, AllSharesBlock);
    }
    else if (const auto members = findBlock (currentBlock).members; std::ranges::find (members, found) != members.end())
    {
        showLists (Lists::stocks);
        getStocks().showFound ({ found }, currentBlock);
    }
    else
        showLists (Lists::none);
}

//======================================================================================================================
void RankingPage::setVisible (bool shouldBeVisible)
{
    BaseComponent::setVisible (shouldBeVisible);         // shows both lists
    if (shouldBeVisible && stockPanel)
        showLists (shown);
}

void RankingPage::showLists (Lists lists)
{
    if (std::exchange (shown, lists) != lists && lists == Lists::none)
        postOpenStockCommand ({ .sender = getComponentName() });                 // linked panels have nothing to show
    sectorPanel->setVisible (isVisible() && lists == Lists::both);
    stockPanel->setVisible (isVisible() && lists != Lists::none);
    resized();
    repaint();
}

void RankingPage::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (shown == Lists::none)
    {
        g.setColour (getSkinColour (skin::window::flat));
        g.setFont (makeYaHeiFont (20.0f));
        drawText (g, "暂无搜索结果"_s, getLocalBounds().withTrimmedTop (getHeight() / 2).removeFromTop (30), juce::Justification::centred);
    }
    else if (shown == Lists::both)
    {
        g.setColour (getSkinColour (skin::pageTabs::strip));
        g.fillRect (0, sectorPanel->getBottom(), getWidth(), gapHeight);
    }
}

void RankingPage::resized()
{
    auto area = getLocalBounds();
    layOutTop (area.removeFromTop (getTopHeight()));
    if (tabBar != nullptr)
        tabBar->setBounds (tabBar->isAboveContent() ? area.removeFromTop (tabBar->height) : area.removeFromBottom (tabBar->height));
    if (! stockPanel || ! sectorPanel)
        return;
    if (shown == Lists::both)
    {
        sectorPanel.setBounds (area.removeFromTop ((area.getHeight() - gapHeight) / 2));
        area.removeFromTop (gapHeight);
    }
    stockPanel.setBounds (area);
}
