#include "shell/PageHost.h"

#include "QZ_Common/Log.h"
#include "QZ_Common/Securities.h"
#include "constants/Product.h"
#include "widgets/Callback.h"

// Names of pages also come from web pages. None may lead out of the folder with the page files.
static bool isPlainFileName (const juce::String& file)
{
    return ! file.containsAnyOf ("/\\") && ! file.startsWithChar ('.') && ! file.contains ("..");
}

PageHost::PageHost (LabelPageComponent& pageTabs) : tabs (pageTabs)
{
    tabs.setListener (this);
    backQueue.setListener (this);
}

PageHost::~PageHost() { tabs.setListener (nullptr); }

//======================================================================================================================
// Shows another page in the main window. Each page is described by a file, and has a tab in the tab bar. If the page
// needs a new tab, but the tab bar is full, the present page stays.
void PageHost::openPage (const PageOpening& wanted)
{
    if (wanted.file.isEmpty())
        return;

    // The name may come from a web page. It must not lead out of the folder with the page files.
    if (! isPlainFileName (wanted.file))
        return getLogger().warn ("<open_page>::not a page name: {}", wanted.file.toStdString());

    // When the user comes back to the present page, he finds it as he leaves it now.
    keepStateOfShownPage();

    // If the tab bar is full, canOpen() tells the user so.
    if (! tabs.canOpen (wanted.file))
        return;

    // If no security is given for the home page, it opens with its usual one.
    auto page = wanted;
    if (isHomePage (page.file) && page.params.code.isEmpty())
        page.params.code = defaultPageInfo().params.code;
    buildAndShow (page);

    // Selects the page's tab, or adds one.
    CPageMgr::getInstance()->addPage (page.file, page.params);

    // Lets the user go back to this page after he has left it. When he has just gone back to it, backQueue knows it.
    if (! page.fromHistory)
        backQueue.push (page.file, page.params);
    runCallback (onHistoryChanged);
}

// The user leaves the page on show. Its state is stored, so that he finds the page like that when he clicks its tab or goes back.
void PageHost::keepStateOfShownPage()
{
    const auto state = getContent().getPageState();
    if (state.isVoid())
        return;
    CPageMgr::getInstance()->savePageState (shownFile, state);
    backQueue.keepState (shownFile, state);
}

void PageHost::buildAndShow (const PageOpening& page)
{
    shownFile = page.file;
    shownParams = page.params;
    showPage ({ .fileName = page.file, .params = page.params, .openingOptions = page.openingOptions, .openedFrom = page.openedFrom });
}

//======================================================================================================================
void PageHost::openFirstPage()
{
    const auto home = defaultPageInfo();
    buildAndShow ({ .file = home.pageFile, .params = home.params });
    runCallback (onHistoryChanged);
}

void PageHost::openDefaultPage() { openVisitedPage (defaultPageInfo()); }

// Goes back to the former page. If there is none, the home page opens. False: the home page is on show already.
bool PageHost::goBack()
{
    if (openFormerPage())
        return true;
    if (isHomePage (tabs.getCurrentPage()))
        return false;
    openDefaultPage();
    return true;
}

// Goes back one page in the history. False: there is no former page.
bool PageHost::openFormerPage()
{
    const bool hasOpened = backQueue.goBack().isNotEmpty();
    runCallback (onHistoryChanged);
    return hasOpened;
}

// A tab was closed, and the user can't go back to its page any more. If this page was on show, the former page opens, or else the home page.
void PageHost::pageClosed (bool wasShown)
{
    if (! wasShown)
        runCallback (onHistoryChanged);
    else if (! openFormerPage())
        openDefaultPage();
}

// Closes all pages but the home page. If there were any, the home page opens as at the start of the program.
void PageHost::closeOtherPages()
{
    backQueue.clear();
    if (CPageMgr::getInstance()->getPages().size() <= 1)
        return;
    forgetStateOfHomePage();
    tabs.closeAllButFirst();
}

// Forgets what the user has done on the home page, so that the next user doesn't find it.
void PageHost::forgetStateOfHomePage()
{
    const juce::var noState;
    CPageMgr::getInstance()->savePageState (defaultPageInfo().pageFile, noState);

    // If the home page is on show, it would store its state again when it closes. It can't if shownFile is empty.
    shownFile.clear();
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
    tabs.closePages (closedFiles);
}

// The user has clicked the tab of this page: it opens as he left it.
void PageHost::openPageByFile (const juce::String& file)
{
    const auto page = CPageMgr::getInstance()->getPage (file);
    openPage ({ .file = page.pageFile, .params = page.params });
}

// Whether a page showed the same list of securities on both visits. The stock page and web pages have no list.
static bool haveSameList (const PageRecord& visit, const PageRecord& otherVisit)
{
    return otherVisit.pageType == PageType::ordinary && visit.params.sourceLinkage == otherVisit.params.sourceLinkage;
}

// The user goes back to a page that he has visited before. Returns the state in which he finds the page, such as the
// chosen row of a list.
static juce::var chooseStateToRestore (const PageRecord& earlierVisit)
{
    const auto latestVisit = CPageMgr::getInstance()->getPage (earlierVisit.pageFile);
    const auto& earlierState = earlierVisit.params.extend;

    // Usually, he finds the page as he left it on the latest visit. But if the page showed another list then, the row
    // chosen there doesn't fit, and he finds the page as it was on the earlier visit, if that is known. The stock page
    // and web pages have no list: haveSameList() returns false for them, so they also appear as on the earlier visit.
    const bool hasEarlierState = ! earlierState.isVoid();
    if (hasEarlierState && ! haveSameList (earlierVisit, latestVisit))
        return earlierState;
    return latestVisit.params.extend;
}

// Opens a page that the user goes back to. False: the page's tab was closed meanwhile.
bool PageHost::openVisitedPage (const PageRecord& visit)
{
    if (! CPageMgr::getInstance()->contains (visit.pageFile))
        return false;
    auto params = visit.params;
    params.extend = chooseStateToRestore (visit);
    openPage ({ .file = visit.pageFile, .params = params, .fromHistory = true });
    return true;
}

//======================================================================================================================
// The page on show has changed to another security. When the user comes back to the page, it shows the same security.
void PageHost::setShownCode (const juce::String& code)
{
    shownParams.code = code;
    backQueue.setCurrentCode (code);
    CPageMgr::getInstance()->setStockDetailCode (getCurrentFile(), code);
}

// The security on show, and the list that it was chosen from. Another page can open with them.
ComponentParams PageHost::getParamsOfShownPage() const
{
    ComponentParams params;
    if (auto* panel = getMainPanel())
        params = panel->getComponentParams();
    if (params.code.isEmpty())
        params.code = DefaultStockCode;
    params.extend = juce::var();                         // the state of the page on show means nothing to another page
    return params;
}

// The stock page shows one stock in one of several views, such as a chart of its price. This returns the present view,
// or nothing while another page is on show.
std::optional<StockView> PageHost::getStockView() const
{
    if (! isStockPageShown())
        return {};

    // The page couldn't be built. This is the view with which it usually opens.
    const auto* stockPage = getMainPanel();
    if (stockPage == nullptr)
        return StockView::minute;

    // The page tells its view as a number, under this name.
    const int view = stockPage->getPageState()["DetailType"];
    return static_cast<StockView> (view);
}

// The caption of the stock page's tab: the name of its security, or the security's number if the name isn't known.
juce::String PageHost::getStockName()
{
    const auto* panel = getMainPanel();
    if (panel != nullptr && panel->getStockName().isNotEmpty())
        return panel->getStockName();
    const bool doesPanelKnowCode = panel != nullptr && panel->getStockCode().isNotEmpty();   // a new panel doesn't yet
    const auto code = doesPanelKnowCode ? panel->getStockCode() : shownParams.code;
    const auto name = findName (code);
    const auto number = code.substring (2);              // "600000" of "SH600000"
    return name.isNotEmpty() ? name : number;
}

// The caption of a web page's tab. Such a page has no list of securities: the parameter for the list holds its title.
juce::String PageHost::getWebTitle()
{
    const bool isWebPage = getPageType (shownFile) != PageType::ordinary;
    return isWebPage ? shownParams.sourceLinkage : juce::String();
}
