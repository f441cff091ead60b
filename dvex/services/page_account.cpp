// 我的账户: who is signed in, and what his account and the sample accounts may use.
#include <algorithm>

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

json::Value makeAccount (Library& library, const std::string& token)
{
    constexpr int visitorLevel = 1;
    const auto account = library.accounts.byToken (token);
    const int level = account ? account->level : visitorLevel;
    const auto samples = library.accounts.samples();

    json::Array functions;
    for (const auto& [code, name, levels] : functionRights)
    {
        json::Array others;
        for (const auto& [sample, password] : samples)
            if ((levels & sample.level & ~1024) != 0)
                others.add (sample.username);
        const auto changed = account ? account->rights.find (std::string (code)) : std::map<std::string, std::string>::const_iterator();
        const auto right = account && changed != account->rights.end() ? changed->second : (levels & level) != 0 ? "usable" : "listed";
        functions.add (json::Object { { "code", code }, { "name", name }, { "right", right }, { "accounts", others } });
    }
    json::Object answer { { "functions", functions }, { "samples", samples.size() } };
    if (account)
        answer.add ("phone", account->phone.size() == 11 ? account->phone.substr (0, 3) + "****" + account->phone.substr (7) : "").add ("adviser", account->adviser)
              .add ("until", account->longServiceEnd).add ("signIns", signInsOf (*account));
    return answer;
}
}
