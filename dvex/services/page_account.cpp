// The user: who is signed in, what his account and the sample accounts may use, and what he leaves behind on pages.
#include <algorithm>

#include "runtime/Files.h"
#include "services/AccountServer.h"
#include "services/FunctionRights.h"
#include "services/PageFigures.h"

namespace service
{
// The devices that are signed in to an account now, and since when.
static json::Value signInsOf (const Account& account)
{
    json::Array list;
    for (const auto& session : account.sessions)
        if (session.validUntil > secondsNow())
            list.add (json::Object { { "device", session.device }, { "since", market::timeText (session.signInTime) } });
    return list;
}

// A mobile number as pages may show it: "138****5678". A text that is no such number isn't shown.
static std::string hiddenNumber (const std::string& phone) { return phone.size() == 11 ? phone.substr (0, 3) + "****" + phone.substr (7) : ""; }

// A function of the program with the user's right to it, and the sample accounts that may use it.
static json::Value functionRecord (const FunctionRight& function, const Account& user, const std::vector<std::pair<Account, std::string>>& samples)
{
    json::Array accounts;
    for (const auto& [sample, password] : samples)
        if ((function.levels & sample.level) != 0)       // each level is a bit
            accounts.add (sample.username);
    return json::Object { { "code", function.code }, { "name", function.name }, { "right", rightOf (user, function) }, { "accounts", accounts } };
}

// What the user may use, and what a page shows of his account. Who isn't signed in has the rights of a visitor, and no phone, adviser or devices.
json::Value makeAccount (Library& library, const std::string& token)
{
    Account visitor;
    visitor.level = visitorLevel;
    const auto account = library.accounts.byToken (token);
    const auto samples = library.accounts.samples();
    json::Array functions;
    for (const auto& function : functionRights)
        functions.add (functionRecord (function, account ? *account : visitor, samples));

    json::Object answer { { "functions", functions }, { "samples", samples.size() } };
    if (! account)
        return answer;
    answer.add ("phone", hiddenNumber (account->phone));
    answer.add ("adviser", account->adviser);
    answer.add ("until", serviceEnd (library, *account));
    answer.add ("signIns", signInsOf (*account));
    return answer;
}

// Tells a page whether an agreement waits for the user's signature. With `signs`, he signs it now.
json::Value makeAgreement (Library& library, const std::string& token, bool signs)
{
    const auto account = library.accounts.byToken (token);
    if (! account)
        throw std::runtime_error ("nobody is signed in");
    const bool isUnsigned = account->hasAgreementToSign;
    if (isUnsigned && signs)
        library.accounts.change (account->userid, [] (Account& signer) { signer.hasAgreementToSign = false; });
    return json::Object { { "waits", isUnsigned && ! signs } };
}

// The sample users who can sign in by WeChat, each with the code that stands for scanning the picture with his phone.
json::Value makeWeChatUsers (Library& library)
{
    offerWeChatCodes (library);
    return library.verificationCodes.listWeChatCodes();
}

// Notes that the user has looked at the message centre: he has no unread messages any more. `notices` counts the announcements on his own shares
// that he hasn't read yet. Without this count, the former one stays.
json::Value keepUnread (Library& library, const std::string& token, std::optional<int> notices)
{
    const auto account = library.accounts.byToken (token);
    if (! account)
        return json::Object();
    library.accounts.change (account->userid, [&] (Account& reader)
    {
        reader.unreadMessages = 0;
        if (! notices)
            return;
        reader.unreadNotices = *notices;
        reader.lastLookAtMessages = library.exchange.now();      // later announcements are unread, too
    });
    return json::Object();
}

// Keeps what a user wrote on the page 意见反馈 (feedback). It stays on this computer, in a file with a line for each entry.
json::Value keepFeedback (const Library& library, const std::string& text, const std::string& contact)
{
    constexpr size_t sizeLimit = 1'000'000;
    const json::Value entry = json::Object { { "time", market::timeText (library.exchange.now()) }, { "text", text }, { "contact", contact } };
    return json::Object { { "kept", runtime::appendLine ("market/feedback.txt", entry.text, sizeLimit) } };
}
}
