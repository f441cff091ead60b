// What a browser does while a page is on its way, whatever happens meanwhile.
#include <deque>
#include <sstream>
#include <utility>

#include <gtest/gtest.h>

#include "browser_host/PageNavigation.h"

namespace
{
using namespace browser_host;

// Names of the tests: "others..." are pages of another server, all others those of the program.
std::string toAddress (const std::string& name)
{
    if (name == "blank" || name == "error")
        return name == "blank" ? blankPage : errorPage;
    return (name.starts_with ("others") ? "http://elsewhere.example/" : "tarnwick://web.tarnwick.test/") + name;
}
std::string toName (const std::string& address)
{
    return address == errorPage ? "error" : address == blankPage ? "blank" : address.substr (address.rfind ('/') + 1);
}

// Stands for the web engine: has a history, and an address that is that of the page on show or of the next one.
class Course
{
public:
    Course() { happen ("ended"); }

    // "began", "appeared list": what the engine reports; the others are wishes of the program or the reader. Returns the actions.
    std::string happen (const std::string& text)
    {
        std::istringstream words (text);
        std::string event, name;
        words >> event >> name;
        const auto address = toAddress (name);
        if (event == "open")          return carryOut (navigation.open (address));
        if (event == "place")         return navigation.setStartPosition (std::stoi (name)), "";
        if (event == "back")          return carryOut (navigation.goBack (getNamed(), { history.begin(), history.end() }));
        if (event == "again")         return carryOut (navigation.loadAgain (getNamed()));
        if (event == "day")           return carryOut (navigation.beginNewDay (getNamed()));
        if (event == "heldup")        return carryOut (navigation.endPageThatBlocksNext());
        if (event == "frame")         return navigation.serverSentFrame (address), "";
        if (event == "failed")        return carryOut (navigation.loadFailed (address));
        if (event == "scrolled")      return carryOut (navigation.pageScrolled (address, 700));
        if (event == "broke")         return carryOut (navigation.pageCrashed (getNamed(), seconds += 10));
        if (event == "minute")        return seconds += 60, "";
        if (event == "moved")         return history.push_front (shown = address), "";                // a link to a place within the page
        if (event == "refused")       return carryOut (navigation.loadInterrupted());
        if (event == "ended")         return carryOut (navigation.loadEnded (shown));
        if (event == "stayed")
        {
            moveInHistory();
            shown = std::exchange (pending, "");
            return carryOut (navigation.loadEnded (shown));
        }
        if (event == "began")
        {
            if (! moveInHistory())
                pending = "";
            return carryOut (navigation.loadBegan());
        }
        if (event == "appeared")
        {
            if (name != "blank")
                navigation.serverSentPage (address);
            if (history.empty() || history.front() != address)
                history.push_front (address);
            shown = address;
            const auto named = getNamed();
            pending = "";
            return carryOut (navigation.pageAppeared (named));
        }
        return "no such event";
    }

private:
    bool moveInHistory()                                 // before the former page appears
    {
        history.erase (history.begin(), history.begin() + goesBackBy);
        return std::exchange (goesBackBy, 0) > 0;
    }

    std::string getNamed() const { return pending.empty() ? shown : pending; }

    std::string carryOut (const BrowserActions& actions)
    {
        std::string text;
        for (const auto& [kind, what, number, content] : actions)
        {
            text += text.empty() ? "" : ", ";
            switch (kind)
            {
                case BrowserAction::tellMainProgram: text += what; break;
                case BrowserAction::load:
                    text += "load " + toName (what);
                    pending = what;
                    goesBackBy = 0;
                    break;
                case BrowserAction::reload:
                    text += "reload";
                    pending = shown;
                    break;
                case BrowserAction::goBack:
                    goesBackBy = number;
                    pending = history[static_cast<size_t> (number)];
                    text += "go to " + toName (pending);
                    break;
                case BrowserAction::retryGoingBack: text += "go there again"; break;
                case BrowserAction::endPage:     text += "end"; break;
                case BrowserAction::scroll:      text += "scroll " + std::to_string (number); break;
            }
        }
        return text;
    }

    const TrustedPages pages { "web.tarnwick.test", "/nowhere" };
    PageNavigation navigation { pages };
    std::deque<std::string> history;
    std::string shown = blankPage, pending;
    int goesBackBy = 0;
    int64_t seconds = 1000;
};

// "event > actions; event; ..."
const std::string openList = "open list > load list, qzPlace=0; began > OnLoadStart; appeared list > OnLoadShown; ended > OnLoadEnd; ";
const std::string readList = "scrolled list > qzPlace=700; ";
const std::string openArticle = "began > OnLoadStart; appeared article > OnLoadShown; ended > OnLoadEnd; ";        // by its link
const std::string returnToList = "began > OnLoadStart; appeared list > OnLoadShown; ended > OnLoadEnd, scroll 700; ";
}

TEST (PageNavigation, LeadsToTheWantedPageWhateverHappensMeanwhile)
{
    const std::pair<const char*, std::string> courses[]
    {
        { "asked again before the first page has begun, and twice in a row while the next one is on its way",
          "open first > load first, qzPlace=0; again > load first; began > OnLoadStart; again > load first; "
          "began > OnLoadStart; appeared first > OnLoadShown; ended > OnLoadEnd, scroll 0; "
          "open next > load next, qzPlace=0; began > OnLoadStart; again > load next; again > load next; ended; "
          "began > OnLoadStart; ended; again > load next; "
          "began > OnLoadStart; appeared next > OnLoadShown; ended > OnLoadEnd, scroll 0" },
        { "an address that the engine writes with other signs",
          "open a%62 > load a%62, qzPlace=0; began > OnLoadStart; appeared ab > OnLoadShown; ended > OnLoadEnd" },
        { "back while a page hangs or asks something",
          openList + readList + openArticle + "heldup; back > go to list; back; heldup > end, go there again; heldup; " + returnToList },
        { "a page that hangs is loaded again",
          openList + "again > reload; heldup > end, load list; began > OnLoadStart; appeared list > OnLoadShown" },
        { "a link chosen while the former page still loads",
          "open list > load list, qzPlace=0; began > OnLoadStart; appeared list > OnLoadShown; scrolled list > qzPlace=700; "
          "began; appeared article > OnLoadShown; ended > OnLoadEnd; back > go to list; " + returnToList },
        { "back while a link's page is on its way, and once more",
          openList + readList + "began > OnLoadStart; back > go to list; " + returnToList + "back > juceBack" },
        { "an error, its link, and back",
          openList + readList + "began > OnLoadStart; failed article > load error, OnLoadError; ended; began; appeared error; ended; "
          "again > load article; began > OnLoadStart; appeared article > OnLoadShown; ended > OnLoadEnd, scroll 0; "
          "back > go to list; " + returnToList },
        { "back from an error that doesn't show yet",
          openList + readList + "began > OnLoadStart; failed article > load error, OnLoadError; back > go to list; " + returnToList },
        { "a page of others that leads elsewhere, and back to the place in the list",
          openList + readList + "began > OnLoadStart; appeared others1 > OnLoadShown; began; appeared others2 > OnLoadShown; "
                                "began; back > end, go to list; " + returnToList },
        { "another page while one of ours has a frame of others, or has just led to one of theirs",
          openList + "frame others; open next > end, load next, qzPlace=0; began > OnLoadStart; appeared next > OnLoadShown; ended > OnLoadEnd; "
          "open list > load list, qzPlace=0; appeared others > end, load list; began > OnLoadStart; appeared list > OnLoadShown" },
        { "back to a place within the same page, and from there",
          openList + openArticle + "moved article#a; moved article#b; back > go to article#a; stayed; "
                                   "back > go to article; stayed; back > go to list" },
        { "the process ends once, and twice within a minute",
          openList + readList + "broke > load list; " + returnToList
              + "broke > load error, OnLoadError; minute; again > load list; " + returnToList + "minute; broke > load list" },
        { "the process ends while the next page is on its way",
          openList + "open next > load next, qzPlace=0; began > OnLoadStart; broke > load next" },
        { "a new day begins in a list and in an article", openList + readList + "day > reload; " + returnToList + openArticle + "day" },
        { "an error of the page before comes late",
          openList + "began > OnLoadStart; open next > load next, qzPlace=0; failed article; "
                     "began > OnLoadStart; failed next > load error, OnLoadError" },
        { "no page any more",
          openList + "open blank > load blank, qzPlace=0; began; appeared blank; ended; broke; open list > load list, qzPlace=0" },
        { "a page of others that comes just as the program leaves",
          openList + "began > OnLoadStart; open blank > load blank, qzPlace=0; appeared others > end, load blank; began; appeared blank; ended" },
        { "the page that is being left leads elsewhere at the last moment, and the wanted one doesn't come by that",
          openList + "open next > load next, qzPlace=0; began > OnLoadStart; refused > load next; "
                     "began > OnLoadStart; appeared article > load next; ended; began > OnLoadStart; failed other > load next; "
                     "began > OnLoadStart; appeared next > OnLoadShown; ended > OnLoadEnd" },
        { "a page wanted while the blank one comes",
          openList + "open blank > load blank, qzPlace=0; open next > load next, qzPlace=0; "
                     "began > OnLoadStart; appeared blank; ended; again > load next; "
                     "began > OnLoadStart; appeared next > OnLoadShown" },
        { "back and back again, two articles deep",
          openList + openArticle + "began > OnLoadStart; appeared second > OnLoadShown; back > go to article; "
                                   "began > OnLoadStart; back > go to list" },
        { "back to a page whose address is the beginning of the next one's, and from a place in it",
          "open list? > load list?, qzPlace=0; began > OnLoadStart; appeared list? > OnLoadShown; ended > OnLoadEnd; "
          "began > OnLoadStart; appeared list?code=1 > OnLoadShown; ended > OnLoadEnd; back > go to list?; "
          "began > OnLoadStart; appeared list? > OnLoadShown; ended > OnLoadEnd, scroll 0; moved list?#a; back > juceBack" },
        { "an address that leads to a file",
          openList + "open file > load file, qzPlace=0; began > OnLoadStart; refused > load file; ended; "
                     "began > OnLoadStart; refused > OnLoadEnd; ended" },
        { "a page that opens further down",
          "place 700; open list > load list, qzPlace=700; began > OnLoadStart; appeared list > OnLoadShown; ended > OnLoadEnd, scroll 700" },
    };
    for (const auto& [what, steps] : courses)
    {
        SCOPED_TRACE (what);
        Course course;
        std::istringstream text (steps);
        for (std::string step; std::getline (text >> std::ws, step, ';');)
        {
            const auto arrow = step.find (" > ");
            ASSERT_EQ (course.happen (step.substr (0, arrow)), arrow == std::string::npos ? "" : step.substr (arrow + 3)) << step;
        }
    }
}

// It would run in the page on show.
TEST (PageNavigation, WhatIsNoPageIsNotLoaded)
{
    const TrustedPages pages { "web.tarnwick.test", "/nowhere" };
    PageNavigation navigation (pages);
    navigation.loadEnded (blankPage);
    const auto actions = navigation.open ("javascript:alert()");
    ASSERT_EQ (actions.size(), 3u);
    EXPECT_EQ (actions[0].text, errorPage);
    EXPECT_EQ (actions[1].text, "OnLoadError");
}

TEST (PageNavigation, TheFirstPageWaitsForTheEngine)
{
    const TrustedPages pages { "web.tarnwick.test", "/nowhere" };
    PageNavigation navigation (pages);
    EXPECT_EQ (navigation.open ("https://web.tarnwick.test/first").size(), 1u) << "the place alone";
    EXPECT_TRUE (navigation.loadAgain ("").empty());
    EXPECT_TRUE (navigation.loadBegan().empty());
    EXPECT_TRUE (navigation.pageAppeared (blankPage).empty());
    const auto actions = navigation.loadEnded (blankPage);
    ASSERT_EQ (actions.size(), 1u);
    EXPECT_EQ (actions[0].text, "tarnwick://web.tarnwick.test/first");
}
