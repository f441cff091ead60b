#include "shell/PageHost.h"

#include "QZ_Common/Log.h"
#include "QZ_Common/Securities.h"
#include "constants/Product.h"

namespace
{
// Names of pages also come from web pages. None may lead out of the folder with the page files.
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
// Shows another page. If it needs a tab of its own and there is no room for one, the user is told, and the page on show stays.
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

    keepStateOfShownPage();
    if (! tabs.canOpen (page.file))
        return;
    load (page);
    const bool hasTab = CPageMgr::getInstance()->addPage (page.file, page.params);
    if (! hasTab)
        return;
    if (! page.fromHistory)
        backQueue.push (page.file, page.params);
    tellPageChanged();
}

// The user is about to leave the page. Its tab and the way back find it as it is now.
void PageHost::keepStateOfShownPage()
{
    const auto state = getContent().getPageState();
    if (state.isVoid())
        return;                                          // the page has nothing to keep
    CPageMgr::getInstance()->savePageState (shownFile, state);
    backQueue.keepState (shownFile, state);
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

// Opens the home page, as the user left it.
void PageHost::openDefaultPage() { openVisitedPage (defaultPageInfo()); }

// Goes back to the former page, and from the first one to the home page. False: the home page is on show already.
bool PageHost::goBack()
{
    if (openFormerPage())
        return true;
    if (isHomePage (tabs.getCurrentPage()))
        return false;
    openDefaultPage();
    return true;
}

// Goes back one page in the history. Only after that, the arrow in the menu bar can tell whether there is another page to go back to.
bool PageHost::openFormerPage()
{
    const bool hasOpened = backQueue.goBack().isNotEmpty();
    tellPageChanged();
    return hasOpened;
}

// A tab was closed. If its page was on show, the former page takes its place. Otherwise only the way back may have become shorter.
void PageHost::pageClosed (bool wasShown)
{
    if (! wasShown)
        tellPageChanged();
    else if (! openFormerPage())
        openDefaultPage();
}

// Closes all pages but the home page, which opens as if for the first time: another user is to find nothing of what the former one did.
void PageHost::closeOtherPages()
{
    auto& manager = *CPageMgr::getInstance();
    backQueue.clear();
    const bool isHomePageAlone = manager.getPages().size() < 2;
    if (isHomePageAlone)
        return;                                          // then it stays as it is
    manager.savePageState (defaultPageInfo().pageFile, {});
    shownFile.clear();                                   // openPage would keep the state of the page on show
    tabs.closeAllButFirst();
}

// Closes the pages that aren't allowed, and takes them out of the history. The home page always stays.
void PageHost::closePagesUnless (const std::function<bool (const juce::String& file)>& isAllowed)
{
    juce::StringArray closedFiles;
    for (const auto& page : CPageMgr::getInstance()->getPages())
        if (! isHomePage (page.pageFile) && ! isAllowed (page.pageFile))
            closedFiles.add (page.pageFile);
    if (closedFiles.isEmpty())
        return;
    backQueue.remove (closedFiles);
    if (closedFiles.contains (shownFile))
        shownFile.clear();                               // openPage would keep the state of the page on show
    tabs.closePages (closedFiles);
}

// The user has clicked the tab of this page: it opens as he left it.
void PageHost::openPageByFile (const juce::String& file)
{
    const auto page = CPageMgr::getInstance()->getPage (file);
    openPage ({ .file = page.pageFile, .params = page.params });
}

// Going back leads to this earlier visit of a page. False: the page's tab was closed meanwhile.
bool PageHost::openVisitedPage (const PageRecord& visit)
{
    auto& manager = *CPageMgr::getInstance();
    if (! manager.contains (visit.pageFile))
        return false;

    // A share, an article or a market's ranking comes back as this visit left it. Pages whose content is always the same keep what the user did there
    // last, such as the conditions of 基本面选股.
    auto params = visit.params;
    const auto latestVisit = manager.getPage (visit.pageFile);
    const bool hasSameContent = latestVisit.pageType == PageType::ordinary && latestVisit.params.sourceLinkage == visit.params.sourceLinkage;
    if (hasSameContent || params.extend.isVoid())
        params.extend = latestVisit.params.extend;       // the state in which the page was left
    openPage ({ .file = visit.pageFile, .params = params, .fromHistory = true });
    return true;
}

//======================================================================================================================
// The page on show has changed to another security. Its tab and the way back lead to that one from now on.
void PageHost::setShownCode (const juce::String& code)
{
    shownParams.code = code;
    backQueue.setCurrentCode (code);
    CPageMgr::getInstance()->setStockDetailCode (getCurrentFile(), code);
}

// The security on show, and the list that it was chosen from: what another page can begin with.
ComponentParams PageHost::getParamsOfShownPage() const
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
    if (! isStockPageShown())
        return {};
    const auto* panel = getMainPanel();
    return panel != nullptr ? static_cast<StockView> (static_cast<int> (panel->getPageState()["DetailType"])) : StockView::minute;
}

// The caption of the stock page's tab: the name of its security.
juce::String PageHost::getStockName()
{
    auto* panel = getMainPanel();
    if (panel != nullptr && panel->getStockName().isNotEmpty())
        return panel->getStockName();

    const bool doesPanelKnowCode = panel != nullptr && panel->getStockCode().isNotEmpty();   // not yet if the page is new
    const auto code = doesPanelKnowCode ? panel->getStockCode() : shownParams.code;
    const auto name = findName (code);
    const auto digits = code.substring (2);              // of "SH600000"
    return name.isEmpty() ? digits : name;
}

// The caption of a web page's tab. Such a page has no list of securities: the parameter for the list holds its title.
juce::String PageHost::getWebTitle()
{
    const bool isWebPage = getPageType (shownFile) != PageType::ordinary;
    return isWebPage ? shownParams.sourceLinkage : juce::String();
}
