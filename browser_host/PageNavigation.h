// Hears what the main program, the user and WebKit do, and answers what the browser is to do. A test can try any course of events without WebKit.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "browser_host/Addresses.h"

namespace browser_host
{
struct BrowserAction
{
    enum Kind
    {
        tellMainProgram,                                 // the message `text`
        load,                                            // the page at the address `text`, or `content` as if it came from there
        reload,                                          // the page on show
        goBack,                                          // to the page that stands `number` places behind in the history
        retryGoingBack,                                  // to the same page as the last time
        endPage,                                         // the process of the page on show, with all dialogs of the page
        scroll                                           // the page on show `number` pixels down
    };

    Kind kind;
    std::string text {};
    int number = 0;
    std::string content {};
};
using BrowserActions = std::vector<BrowserAction>;       // to be carried out one after the other

class PageNavigation
{
public:
    explicit PageNavigation (const TrustedPages& pages) : trustedPages (pages) {}

    // What the main program and the user want. webKitAddress: what WebKit names as the page on show at that moment; it may be the next one
    BrowserActions open (const std::string& address, const std::string& content = {});
    void setStartPosition (int pixels) { startPosition = pixels; }
    BrowserActions loadAgain (const std::string& webKitAddress);
    BrowserActions beginNewDay (const std::string& webKitAddress);
    BrowserActions goBack (const std::string& webKitAddress, const std::vector<std::string>& history);

    // What WebKit reports, also of loads that a page or its links begin
    void serverSentPage (const std::string& address) { kindOfLoadingPage = isOwnPage (address) ? PageKind::trusted : PageKind::foreign; }
    void serverSentFrame (const std::string& address);   // of the page on show
    BrowserActions loadBegan();
    BrowserActions pageAppeared (const std::string& address);
    BrowserActions loadInterrupted();
    BrowserActions loadEnded (const std::string& address);
    BrowserActions loadFailed (const std::string& failedAddress);
    BrowserActions endPageThatBlocksNext();
    BrowserActions pageCrashed (const std::string& webKitAddress, int64_t seconds);     // seconds: of any clock
    BrowserActions pageScrolled (const std::string& address, int pixels);

    // A page that isn't the main program's, or has a frame that isn't.
    bool isForeignPageOnShow() const { return kindOnShow == PageKind::foreign || kindOnShow == PageKind::unknown; }

private:
    enum class State
    {
        browserStarts,                                   // the first page waits for that
        waitsForWantedPage,                             // and not begun. The page on show may still load another one, hang or open a dialog
        wantedPageLoads,                                 // the page before still shows
        linkLoads,                                       // the page on show has begun to load another one, mostly because the user chose a link
        partlyShown,                                     // there is something to see, and more to come
        complete,
        failed                                           // the wanted page can't be loaded, and the error page takes its place
    };
    enum class PageKind { blank, trusted, foreign, unknown };    // trusted: the main program's; unknown: no server has answered yet

    bool isUserWaitingForNextPage() const { return state == State::waitsForWantedPage || state == State::wantedPageLoads; }
    bool hasUserLeft (const std::string& address) const { return state == State::waitsForWantedPage && address != wantedPage.address; }
    bool hasWantedPageBegun() const { return state != State::waitsForWantedPage; }
    bool isLoadingStartOrErrorPage() const { return state == State::browserStarts || state == State::failed; }
    bool isGoingBack() const { return state == State::waitsForWantedPage && wantedPage.isFormerPage; }
    bool hasGoneBackWithinPage() const { return isGoingBack(); }         // when loading has ended without having begun
    bool isLinkLoading() const { return state == State::linkLoads && kindOnShow == PageKind::trusted; }
    bool canReloadPageOnShow() const { return state == State::complete && kindOnShow == PageKind::trusted; }
    bool isOwnPage (const std::string& address) const { return trustedPages.isTrusted (address) || address == errorPage; }
    bool hasContentFromMainProgram() const { return wantedPage.address == openedAddress && ! contentFromMainProgram.empty(); }
    BrowserAction noteAndTellStartPosition();
    void setWantedPageToPresentUnlessWaiting (const std::string& webKitAddress);
    PageKind kindBeforeServerAnswers() const;

    // A script in the page on show can open another address, which stops the wanted page. A blank page has no script:
    // then the browser itself has stopped the wanted page, and calls loadEnded() next.
    bool wasWantedPageStoppedByPageOnShow() const { return state == State::wantedPageLoads && kindOnShow != PageKind::blank; }
    bool isNewObstacle (const std::string& obstacle);
    void letUserGoBack() { addressToLeave.clear(); }
    BrowserActions goBackTo (size_t place, const std::vector<std::string>& history);
    bool isStillGoingBack (const std::vector<std::string>& history) const;
    std::optional<size_t> findPageToGoBackTo (const std::string& presentAddress, const std::vector<std::string>& history) const;
    bool leadsBackTo (const std::string& address, const std::string& presentAddress) const;
    bool mayReturnTo (const std::string& address) const, isWantedPage (const std::string& address) const;
    std::string getPresentAddress (const std::string& webKitAddress) const;
    BrowserActions endPageIfForeign(), endPage(), requestWantedPage(), loadWantedPage(), endPageAndLoadWanted(), reloadPageOnShow();
    bool hasLeftPageOpenedByMainProgram (const std::string& presentAddress) const, shouldRetryWantedPageAfter (const std::string& address);
    BrowserActions showErrorPage (const std::string& address), finishVisiblePage (const std::string& address);
    BrowserActions wantedPageBegan(), linkBegan(), outdatedPageAppeared(), blankPageAppeared();
    BrowserActions loadFirstPage(), stayOnSamePage(), wantedPageDidNotAppear();

    const TrustedPages& trustedPages;
    State state = State::browserStarts;
    PageKind kindOnShow = PageKind::blank, kindOfLoadingPage = PageKind::blank;
    std::string openedAddress, contentFromMainProgram;   // of the last page that the main program asked for
    struct { std::string address; bool isFormerPage = false; std::string lastObstacle {}; } wantedPage;   // by the main program or the user
    std::string addressToLeave;
    std::map<std::string, int> scrollPositions;          // by address: how far down the user was, in pixels
    int startPosition = 0;                               // how far down the main program opens the next page, in pixels
    bool restoresScrollPosition = false;                    // the page on its way scrolls to the place where the user was
    std::optional<int64_t> lastCrash;                    // in seconds
};
}
