#include "shell/PageHost.h"

#include "QZ_Common/Log.h"
#include "QZ_Common/Securities.h"
#include "constants/Product.h"

namespace
{
// Names come from menus, but also from web pages.
bool isPlainFileName (const juce::String& file)
{
    return ! file.containsAnyOf ("/\\") && ! file.startsWithChar ('.') && ! file.contains ("..");
}
}

PageHost::PageHost (LabelPageComponent& pageTabs) : tabs (pageTabs)
{
    tabs.setListener (this);
    backQueue.setListener (this);
}

PageHost::~PageHost() { tabs.setListener (nullptr); }

//======================================================================================================================
void PageHost::openPage (const PageOpening& wanted)
{
    if (wanted.file.isEmpty())
        return;
    auto page = wanted;
    if (isHomePage (page.file) && page.params.code.isEmpty())
        page.params.code = defaultPageInfo().params.code;                        // menus name no security
    if (! isPlainFileName (page.file))
    {
        getLogger().warn ("<open_page>::not a page name: {}", page.file.toStdString());
        return;
    }

    if (const auto state = getContent().getPageState(); ! state.isVoid())
    {
        CPageMgr::getInstance()->savePageState (shownFile, state);
        backQueue.keepState (shownFile, state);
    }

    if (! tabs.canOpen (page.file))
        return;

    load (page);
    if (! CPageMgr::getInstance()->addPage (page.file, page.params))
        return;
    if (! page.fromHistory)
        backQueue.push (page.file, page.params);
    tellPageChanged();
}

void PageHost::tellPageChanged()
{
    if (onPageChanged)
        onPageChanged();
}

void PageHost::load (const PageOpening& page)
{
    shownFile = page.file;
    shownParams = page.params;
    showPage ({ .name = page.file, .params = page.params, .extend = page.extend, .openSource = page.openSource });
}

//======================================================================================================================
void PageHost::openFirstPage()
{
    const auto first = defaultPageInfo();
    load ({ .file = first.pageFile, .params = first.params });
    tellPageChanged();
}

void PageHost::openDefaultPage() { openVisitedPage (defaultPageInfo()); }

bool PageHost::goBack()
{
    if (openFormerPage())
        return true;
    if (isHomePage (tabs.getCurrentPage()))
        return false;
    openDefaultPage();
    return true;
}

bool PageHost::openFormerPage()
{
    const bool opened = backQueue.goBack().isNotEmpty();
    tellPageChanged();                                   // only now the queue knows which page is on show
    return opened;
}

void PageHost::pageClosed (bool wasShown)
{
    if (! wasShown)
        return tellPageChanged();                        // perhaps there is no way back any more
    if (! openFormerPage())
        openDefaultPage();
}

void PageHost::closeOtherPages()
{
    auto& manager = *CPageMgr::getInstance();
    backQueue.clear();
    if (manager.getPages().size() < 2)
        return;                                          // only the home page is open, and stays as it is
    manager.savePageState (defaultPageInfo().pageFile, {});                      // it opens anew, not as it was left
    shownFile.clear();
    tabs.closeAllButFirst();
}

void PageHost::closePagesUnless (const std::function<bool (const juce::String& file)>& isAllowed)
{
    juce::StringArray closed;
    for (const auto& page : CPageMgr::getInstance()->getPages())
        if (! isHomePage (page.pageFile) && ! isAllowed (page.pageFile))
            closed.add (page.pageFile);
    if (closed.isEmpty())
        return;
    backQueue.remove (closed);
    if (closed.contains (shownFile))
        shownFile.clear();                               // the closed page's state isn't saved any more
    tabs.closePages (closed);
}

void PageHost::openRecord (const PageRecord& page, bool fromHistory)
{
    openPage ({ .file = page.pageFile, .params = page.params, .fromHistory = fromHistory });
}

void PageHost::openPageByFile (const juce::String& file) { openRecord (CPageMgr::getInstance()->getPage (file), false); }

bool PageHost::openVisitedPage (const PageRecord& visited)
{
    auto& manager = *CPageMgr::getInstance();
    if (! manager.contains (visited.pageFile))
        return false;

    // A share, an article or a market's ranking comes back as this visit left it. Pages whose content is always the same keep what the
    // user did there last, such as the conditions of 基本面选股.
    auto page = visited;
    const auto latest = manager.getPage (visited.pageFile);
    const bool hasSameContent = latest.pageType == PageType::ordinary && latest.params.sourceLinkage == visited.params.sourceLinkage;
    if (hasSameContent || page.params.extend.isVoid())
        page.params.extend = latest.params.extend;
    openRecord (page, true);
    return true;
}

//======================================================================================================================
void PageHost::setShownCode (const juce::String& code)
{
    shownParams.code = code;
    backQueue.setCurrentCode (code);
    CPageMgr::getInstance()->setStockDetailCode (getCurrentFile(), code);
}

ComponentParams PageHost::getShownParams() const
{
    ComponentParams params;
    if (auto* panel = getMainPanel())
        params = panel->getComponentParams();
    if (params.code.isEmpty())
        params.code = DefaultStockCode;
    params.extend = juce::var();                         // what that page was opened with concerns no other page
    return params;
}

std::optional<StockView> PageHost::getStockView() const
{
    if (! isStockDetailPage (getCurrentFile()))
        return {};
    const auto* panel = getMainPanel();
    return panel != nullptr ? static_cast<StockView> (static_cast<int> (panel->getPageState()["DetailType"])) : StockView::minute;
}

juce::String PageHost::getStockName()
{
    auto* panel = getMainPanel();
    if (panel != nullptr && panel->getStockName().isNotEmpty())
        return panel->getStockName();

    // A new page's panels hear of their security on the next turn.
    const auto code = panel != nullptr && panel->getStockCode().isNotEmpty() ? panel->getStockCode() : shownParams.code;
    const auto name = findName (code);
    return name.isEmpty() ? code.substring (2) : name;   // the library may have forgotten it
}

// The command that opens a web page hands over its title in place of the list.
juce::String PageHost::getWebTitle()
{
    return getPageType (shownFile) == PageType::ordinary ? juce::String() : shownParams.sourceLinkage;
}
