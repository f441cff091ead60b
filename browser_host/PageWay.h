// The way of a page: from the moment in which the program asks for it, the reader follows a link or goes back, until it is complete.
// What happens is told here, and the answer says what the browser is to do. None of it needs a web engine, so a test can try any
// course of events.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "browser_host/Addresses.h"

namespace host
{
struct Order
{
    enum Kind
    {
        tell,                                            // the program: `text`
        load,                                            // the page at the address `text`, or `content` as if it came from there
        loadAgain,                                       // the page on show
        goBack,                                          // to the page that stands `number` places behind in the history
        goBackAgain,                                     // to the same one as the last time
        endPage,                                         // the process of the page on show, with any question that it asks
        scroll                                           // the page on show `number` pixels down
    };

    Kind kind;
    std::string text {};
    int number = 0;
    std::string content {};
};
using Orders = std::vector<Order>;                       // to be carried out one after the other

class PageWay
{
public:
    explicit PageWay (const TrustedPlaces& trustedPlaces) : trusted (trustedPlaces) {}

    // What the program and the reader want. named: the address that the engine names at that moment
    Orders open (const std::string& address, const std::string& content = {});
    void   setPlace (int pixels) { nextPlace = pixels; } // how far down the next page opens
    Orders loadAgain (const std::string& named);         // the page that the reader has come to, at his place in it
    Orders followDay (const std::string& named);         // the same, unless he reads an article
    Orders goBack (const std::string& named, const std::vector<std::string>& history);   // history: addresses, from the latest one back

    // What the engine reports, also of loads that a page or its links begin
    void   answered (const std::string& address, bool isFrame);                          // a server, with the next page or a frame of the one on show
    Orders began();
    Orders appeared (const std::string& address);
    // What was on its way doesn't come: it is a file, for instance, or the page on show has led elsewhere.
    Orders refused();
    Orders ended (const std::string& address);           // nothing loads any more
    Orders failedToLoad (const std::string& address);
    Orders heldUp();                                     // a page loads, and the one on show hangs or asks something
    Orders processEnded (const std::string& named, int64_t seconds);                     // seconds: of any clock
    Orders scrolled (const std::string& address, int pixels);

    // A page, or a frame in it, that isn't the program's.
    bool showsOthers() const { return onShow == Owner::others || onShow == Owner::unknown; }

private:
    enum class State
    {
        starting,                                        // the engine isn't ready yet; the first page waits for that
        asked,                                           // for the wanted page. The one on show may still load another one, hang or ask something
        coming,                                          // the wanted page has begun to load; the one before still shows
        following,                                       // the page on show has begun to load another one, mostly because the reader chose a link
        growing,                                         // there is something to see, and more to come
        complete,
        failed                                           // the wanted page can't be had, and the one that says so takes its place
    };
    enum class Owner { nobody, program, others, unknown };                               // nobody: a blank page; unknown: no server has answered yet

    bool isOnItsWay() const { return state == State::starting || state == State::asked || state == State::coming; }
    bool isOfFormer (const std::string& address);
    std::string getPresent (const std::string& named) const;
    void want (const std::string& address);
    Orders bring (bool isHeldUp = false);
    Orders fail (const std::string& address);

    const TrustedPlaces& trusted;
    State state = State::starting;
    Owner onShow = Owner::nobody, next = Owner::nobody;  // of the page on show, and of the one on its way
    std::string base, baseContent;                       // the last page that the program asked for
    // The page asked for or gone back to last, what brings it, and which one came instead.
    struct { std::string address; Order order; std::string instead {}; } wanted;
    std::string leftAddress;                             // where the reader was when he went back
    std::map<std::string, int> places;                   // by address: how far down the reader was
    int nextPlace = 0;
    bool opensAtPlace = false;                           // the page on its way, where the reader was in it
    int64_t lastBreakdown = 0;
};
}
