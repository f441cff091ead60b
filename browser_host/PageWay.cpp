#include "browser_host/PageWay.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace host
{
namespace
{
// For comparisons: a page is the same in either skin.
std::string withoutStyle (std::string address)
{
    for (const char* value : { "style=black", "style=white" })
        if (const auto place = address.find (value); place != std::string::npos)
            address.erase (place, std::strlen (value));
    return address;
}

// The page alone, without the place in it to which a link leads.
std::string withoutPlace (const std::string& address)
{
    return withoutStyle (address.substr (0, address.find ('#')));
}
}

//======================================================================================================================
Orders PageWay::open (const std::string& address, const std::string& content)
{
    base = toInside (address);
    baseContent = content;
    const int place = std::exchange (nextPlace, 0);
    places = { { withoutStyle (base), place } };
    opensAtPlace = place > 0;
    want (base);
    auto orders = state == State::starting ? Orders() : bring();
    orders.push_back ({ Order::tell, "qzPlace=" + std::to_string (place) });             // the program may still have that of the page before
    return orders;
}

Orders PageWay::loadAgain (const std::string& named)
{
    if (state == State::starting)
        return {};
    opensAtPlace = true;
    if (! isOnItsWay())
        want (getPresent (named));
    if (state == State::complete && onShow == Owner::program)    // else the engine would take the page before the one on its way
        wanted.order = { Order::loadAgain };
    return bring();
}

Orders PageWay::followDay (const std::string& named)
{
    return withoutStyle (getPresent (named)) == withoutStyle (base) ? loadAgain (named) : Orders();
}

// Past the pages that told of an error and those of others, which can lengthen the way without end; from the page that the program
// asked for, back to the program.
Orders PageWay::goBack (const std::string& named, const std::vector<std::string>& history)
{
    if (state == State::asked && wanted.order.kind == Order::goBackAgain && ! history.empty() && history.front() == leftAddress)
        return {};                                       // the reader asks once more before the engine has done anything: the page on show may hang

    const auto present = getPresent (named);
    const bool stays = state == State::following && onShow == Owner::program;            // a link's page is on its way: back to the one on show
    const auto leadsBack = [&] (const std::string& address)
    {
        const bool isPassed = address == errorPage || (trusted.isTrusted (base) && ! trusted.isTrusted (address));
        return ! isPassed && (stays ? address == present : address != present);
    };
    const auto former = std::find_if (history.begin(), history.end(), leadsBack);
    if (former == history.end() || (! stays && withoutPlace (present) == withoutPlace (base)))
        return { { Order::tell, "juceBack" } };

    leftAddress = history.front();
    opensAtPlace = true;
    wanted = { *former, { Order::goBack, {}, static_cast<int> (former - history.begin()) } };
    return bring();
}

//======================================================================================================================
// While the next page loads, the engine may still name the one on show.
std::string PageWay::getPresent (const std::string& named) const
{
    return state == State::starting || state == State::coming || state == State::failed ? wanted.address : named;
}

void PageWay::want (const std::string& address)
{
    wanted = { address, { Order::load, address, 0, address == base ? baseContent : "" } };
}

// isHeldUp: by the page on show. A page of others could also stop the next one, or lead elsewhere. The process of such a page ends.
Orders PageWay::bring (bool isHeldUp)
{
    Orders orders;
    if (isHeldUp || onShow == Owner::others)
    {
        onShow = Owner::nobody;
        orders.push_back ({ Order::endPage });
    }
    if (wanted.order.kind == Order::load && wanted.order.content.empty() && ! trusted.isPage (wanted.address))
    {
        const auto error = fail (wanted.address);
        orders.insert (orders.end(), error.begin(), error.end());
        return orders;
    }

    state = State::asked;
    orders.push_back (wanted.order);
    if (wanted.order.kind == Order::goBack)              // when this has to be done once more, the history may have changed, and the page have gone
        wanted.order = { Order::goBackAgain };
    else if (wanted.order.kind == Order::loadAgain)
        want (wanted.address);
    return orders;
}

// The page that is being left can lead elsewhere at the last moment, and stop the wanted one by that. Only other servers redirect; otherwise
// another address is another page, unless it comes a second time: then the engine writes the wanted one differently.
bool PageWay::isOfFormer (const std::string& address)
{
    const auto isOfOtherServer = [] (const std::string& page) { return parseAddress (page).scheme.starts_with ("http"); };
    const bool isWanted = unescaped (address) == unescaped (wanted.address);
    const bool isRedirected = isOfOtherServer (wanted.address) && isOfOtherServer (address);
    return state == State::coming && ! isWanted && ! isRedirected && std::exchange (wanted.instead, address) != address;
}

Orders PageWay::fail (const std::string& address)
{
    state = State::failed;
    want (address);
    return { { Order::load, errorPage }, { Order::tell, "OnLoadError" } };
}

//======================================================================================================================
// Each document comes by here before it can call the program. A page is the program's own only as long as all its frames are.
void PageWay::answered (const std::string& address, bool isFrame)
{
    const bool isOwn = trusted.isTrusted (address) || address == errorPage;
    if (! isFrame)
        next = isOwn ? Owner::program : Owner::others;
    else if (! isOwn)
        onShow = Owner::others;
}

Orders PageWay::began()
{
    next = baseContent.empty() ? Owner::unknown : Owner::program;
    const auto before = state;
    if (state == State::asked)
        state = State::coming;
    else if (state == State::complete || state == State::growing)
        state = State::following;

    // The program hears of one start and one end, also when a page that still grows is left for the next one.
    const bool isFirst = before == State::complete || (before == State::asked && wanted.address != blankPage);
    return isFirst ? Orders { { Order::tell, "OnLoadStart" } } : Orders();
}

Orders PageWay::appeared (const std::string& address)
{
    onShow = address == blankPage && state != State::asked ? Owner::nobody : next;       // asked: the engine may already name the wanted page
    if (state == State::asked)                           // the page that is being left has led elsewhere
        return onShow == Owner::others ? bring() : Orders();
    if (state == State::starting || state == State::failed)
        return {};
    if (onShow == Owner::nobody)
    {
        state = wanted.address == blankPage ? State::growing : State::asked;             // asked: for another page since the blank one was
        return {};
    }
    if (isOfFormer (address))
        return bring();
    state = State::growing;
    return { { Order::tell, "OnLoadShown" } };
}

// The page on show may just have led elsewhere, so the wanted one is asked for again. Refused twice, it is no page, and the one on show stays.
Orders PageWay::refused()
{
    if (state != State::coming || onShow == Owner::nobody)
        return {};
    if (std::exchange (wanted.instead, wanted.address) != wanted.address)
        return bring();
    state = State::complete;
    return { { Order::tell, "OnLoadEnd" } };
}

Orders PageWay::ended (const std::string& address)
{
    switch (state)
    {
        case State::starting:
            state = State::complete;
            return wanted.address.empty() ? Orders() : bring();

        case State::asked:
            if (wanted.order.kind != Order::goBackAgain)
                return {};                               // an earlier load has ended
            state = State::complete;                     // back to a place in the page on show, which stays
            opensAtPlace = false;
            return {};

        case State::coming:
            state = State::asked;                        // another load of the wanted page takes the place of this one
            leftAddress = {};
            return {};

        case State::following:
        case State::growing:
        {
            state = State::complete;
            if (onShow == Owner::nobody)
                return {};
            Orders orders { { Order::tell, "OnLoadEnd" } };
            if (std::exchange (opensAtPlace, false))
                orders.push_back ({ Order::scroll, {}, places[withoutStyle (address)] });
            return orders;
        }

        case State::complete:
        case State::failed:
            break;
    }
    return {};
}

Orders PageWay::failedToLoad (const std::string& address)
{
    if (isOfFormer (address))
        return bring();
    const bool isLate = state == State::asked && address != wanted.address;              // of the page that is being left
    return state == State::starting || state == State::failed || isLate ? Orders() : fail (address);
}

Orders PageWay::heldUp()
{
    const bool isLeft = onShow != Owner::nobody && (state == State::asked || state == State::coming);
    return isLeft ? bring (true) : Orders();
}

// A page comes back by itself, but not twice within a minute.
Orders PageWay::processEnded (const std::string& named, int64_t seconds)
{
    onShow = Owner::nobody;
    if (! isOnItsWay())
        want (getPresent (named));
    if (wanted.address.empty() || wanted.address == blankPage)
    {
        state = State::complete;
        return {};
    }
    const auto before = std::exchange (lastBreakdown, seconds);
    if (before != 0 && seconds - before < 60)
        return fail (wanted.address);
    opensAtPlace = true;
    return bring();
}

// The engine may already name the next page, so the page itself says which one it is.
Orders PageWay::scrolled (const std::string& address, int pixels)
{
    const auto page = withoutStyle (address);
    places[page] = pixels;
    return page == withoutStyle (base) ? Orders { { Order::tell, "qzPlace=" + std::to_string (pixels) } } : Orders();
}
}
