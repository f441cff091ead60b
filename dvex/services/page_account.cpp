// The user: who is signed in, what his account and the sample accounts may use, and what he leaves behind on pages.
#include <algorithm>

#include "runtime/Files.h"
#include "services/AccountServer.h"
#include "services/FunctionRights.h"
#include "services/PageFigures.h"

namespace service
{
static json::Value signInsOf (const Account& account)
{
    json::Array list;
    for (const auto& session : account.sessions)
        if (session.until > secondsNow())
            list.add (json::Object { { "device", session.device }, { "since", market::timeText (session.since) } });
    return list;
}

static std::string hiddenNumber (const std::string& phone) { return phone.size() == 11 ? phone.substr (0, 3) + "****" + phone.substr (7) : ""; }

json::Value makeAccount (Library& library, const std::string& token)
{
    Account visitor;
    visitor.level = 1;
    const auto account = library.accounts.byToken (token);
    const auto samples = library.accounts.samples();

    json::Array functions;
    for (const auto& function : functionRights)
    {
        json::Array others;                              // sample accounts that may use it
        for (const auto& [sample, password] : samples)
            if ((function.levels & sample.level) != 0)
                others.add (sample.username);
        const auto right = rightOf (account ? *account : visitor, function);
        functions.add (json::Object { { "code", function.code }, { "name", function.name }, { "right", right }, { "accounts", others } });
    }
    json::Object answer { { "functions", functions }, { "samples", samples.size() } };
    if (! account)
        return answer;
    answer.add ("phone", hiddenNumber (account->phone));
    answer.add ("adviser", account->adviser);
    answer.add ("until", serviceEnd (library, *account));
    answer.add ("signIns", signInsOf (*account));
    return answer;
}

json::Value makeAgreement (Library& library, const std::string& token, bool signs)
{
    const auto account = library.accounts.byToken (token);
    if (! account)
        throw std::runtime_error ("nobody is signed in");
    if (account->agreement && signs)
        library.accounts.change (account->userid, [] (Account& a) { a.agreement = false; });
    return json::Object { { "waits", account->agreement && ! signs } };
}

json::Value makeWeChatUsers (Library& library)
{
    offerWeChatCodes (library);
    return library.codes.listWeChat();
}

// The message centre tells how many announcements on the user's shares it shows as unread; no count: it shows those of the whole market.
json::Value keepUnread (Library& library, const std::string& token, std::optional<int> notices)
{
    const auto account = library.accounts.byToken (token);
    if (! account)
        return json::Object();
    library.accounts.change (account->userid, [&] (Account& a)
    {
        a.unreadMessages = 0;
        if (! notices)
            return;
        a.unreadNotices = *notices;
        a.unreadSince = library.exchange.now();
    });
    return json::Object();
}

// What users write on 意见反馈 stays on this computer, a line each.
json::Value keepFeedback (const Library& library, const std::string& text, const std::string& contact)
{
    constexpr size_t sizeLimit = 1'000'000;
    const json::Value entry = json::Object { { "time", market::timeText (library.exchange.now()) }, { "text", text }, { "contact", contact } };
    return json::Object { { "kept", runtime::appendLine ("market/feedback.txt", entry.text, sizeLimit) } };
}
}
