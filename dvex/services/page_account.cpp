// The user: who is signed in, what his account and the sample accounts may use, and what he leaves behind on pages.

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

// A function of the program with the user's right to it, and the names of the sample accounts that may use it.
static json::Value functionRecord (const FunctionRight& function, const Account& user, const std::vector<std::pair<Account, std::string>>& samples)
{
    json::Array usernames;
    for (const auto& [sample, password] : samples)
        if ((function.levels & sample.level) != 0)       // each level is a bit
            usernames.add (sample.username);
    return json::Object { { "code", function.code }, { "name", function.name }, { "right", rightOf (user, function) }, { "accounts", usernames } };
}

// Tells the page on the user's account which functions of the program he may use. The program comes with sample
// accounts: if he lacks a function, he can sign in with one of these accounts to try the function. The user is known by
// the `token` that he got when he signed in.
json::Value makeAccount (Library& library, const std::string& token)
{
    // Whoever isn't signed in has the rights of a visitor.
    const Account visitor { .level = visitorLevel };
    const auto account = library.accounts.byToken (token);
    const auto& user = account ? *account : visitor;

    // The record of each function names the sample accounts that may use the function.
    const auto sampleAccounts = library.accounts.samples();
    json::Array functions;
    for (const auto& function : functionRights)
        functions.add (functionRecord (function, user, sampleAccounts));

    json::Object answer { { "functions", functions }, { "samples", sampleAccounts.size() } };
    if (! account)
        return answer;

    // "until" is the day on which his service ends.
    answer.add ("phone", hiddenNumber (account->phone)).add ("adviser", account->adviser);
    answer.add ("until", serviceEnd (library, *account)).add ("signIns", signInsOf (*account));
    return answer;
}

// Tells a page whether an agreement still waits for the user's signature. With `signsNow`, the user signs the agreement first.
json::Value answerAgreement (Library& library, const std::string& token, bool signsNow)
{
    const auto account = library.accounts.byToken (token);
    if (! account)
        throw std::runtime_error ("nobody is signed in");
    const bool wasUnsigned = account->hasAgreementToSign;
    if (wasUnsigned && signsNow)
        library.accounts.change (account->userid, [] (Account& signer) { signer.hasAgreementToSign = false; });
    return json::Object { { "waits", wasUnsigned && ! signsNow } };
}

// The sample users who can sign in by WeChat, each with the code that stands for scanning the picture with his phone.
json::Value makeWeChatUsers (Library& library)
{
    offerWeChatCodes (library);
    return library.verificationCodes.listWeChatCodes();
}

// Notes that the user has looked at his messages, and how many announcements on his shares he left unread. Later ones are added to this count.
json::Value noteLookAtMessages (Library& library, const std::string& token, std::optional<int> unreadAnnouncements)
{
    const auto account = library.accounts.byToken (token);
    if (! account)
        return json::Object();
    library.accounts.change (account->userid, [&] (Account& reader)
    {
        reader.unreadMessages = 0;
        if (! unreadAnnouncements)
            return;
        reader.unreadAnnouncements = *unreadAnnouncements;
        reader.lastLookAtAnnouncements = library.exchange.now();
    });
    return json::Object();
}

// Keeps what a user wrote on the page 意见反馈 (feedback). It stays on this computer, in a file with a line for each entry.
json::Value keepFeedback (const Library& library, const std::string& text, const std::string& contact)
{
    constexpr size_t fileSizeLimit = 1'000'000;
    const json::Object entry { { "time", market::timeText (library.exchange.now()) }, { "text", text }, { "contact", contact } };
    const bool isKept = runtime::appendLine ("market/feedback.txt", entry.text(), fileSizeLimit);
    return json::Object { { "kept", isKept } };
}
}
