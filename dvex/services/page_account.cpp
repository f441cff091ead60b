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

// Tells a page what the user may do with a function of the program, and which sample accounts may use it. These come
// with the program: whoever lacks a function can sign in with one of them to try it.
static json::Value functionRecord (const FunctionRight& function, const Account& user, const std::vector<std::pair<Account, std::string>>& samples)
{
    // Each level of accounts is one bit. `function.levels` has the bits of all levels that may use the function.
    json::Array usernames;
    for (const auto& [sample, password] : samples)
        if ((function.levels & sample.level) != 0)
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

    // "samples" is the number of sample accounts.
    json::Object answer { { "functions", functions }, { "samples", sampleAccounts.size() } };
    if (! account)
        return answer;

    // Of the phone number, only some digits are shown. "until" is the last day that the user has paid for.
    answer.add ("phone", hiddenNumber (account->phone)).add ("adviser", account->adviser);
    answer.add ("until", serviceEnd (library, *account)).add ("signIns", signInsOf (*account));
    return answer;
}

// Tells a web page whether an agreement on the use of the program still waits for the user's signature. If he has just
// clicked to sign it (`signsNow`), this is noted first.
json::Value answerAgreement (Library& library, const std::string& token, bool signsNow)
{
    // The token is a secret text by which the program proves who its user is.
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

// Notes that the user has looked at his messages. The program shows him how many announcements on his shares are
// unread: those that he left unread now, and all that appear later.
json::Value noteLookAtMessages (Library& library, const std::string& token, std::optional<int> unreadAnnouncements)
{
    // The token is a secret text by which the program proves who its user is.
    const auto account = library.accounts.byToken (token);
    if (! account)
        return json::Object();
    library.accounts.change (account->userid, [&] (Account& reader)
    {
        reader.unreadMessages = 0;

        // There is no number if the user's watch list is empty: then he saw the announcements of all companies.
        if (! unreadAnnouncements)
            return;
        reader.unreadAnnouncements = *unreadAnnouncements;
        reader.lastLookAtAnnouncements = library.exchange.now();
    });
    return json::Object();
}

// Keeps what a user wrote on the page 意见反馈 (feedback), and how to reach him. It stays on this computer, in a file
// with a line for each entry.
json::Value keepFeedback (const Library& library, const std::string& text, const std::string& contact)
{
    // A file with more bytes is renamed, and a new one begins.
    constexpr size_t fileSizeLimit = 1'000'000;
    const json::Object entry { { "time", market::timeText (library.exchange.now()) }, { "text", text }, { "contact", contact } };
    const bool isKept = runtime::appendLine ("market/feedback.txt", entry.text(), fileSizeLimit);
    return json::Object { { "kept", isKept } };
}
}
