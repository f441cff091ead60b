// What a request family is made of. A family is one header in include/dvex/ and one file here:
//
//     static service::Feed updates { "qzxg" };                      // known to dvexctl by this name
//
//     void qzxg::get (JsonCallback callback)
//     {
//         service::answer ("qzxg::get", {}, callback, [] (service::Library& library) { return json::Object { ... }.text(); });
//     }
//     void qzxg::subscribe (JsonCallback callback) { updates.subscribe ({}, std::move (callback)); }
//     void qzxg::unsubscribe() { updates.unsubscribe ({}); }
#pragma once

#include <dvex/status.h>

#include "runtime/Json.h"
#include "services/Library.h"

namespace service
{
using TextCallback = std::function<void (const std::string& text, dvex::getter_indicator)>;

// The callbacks of the interfaces as one type.
TextCallback toTextCallback (JsonCallback callback);
TextCallback toTextCallback (MarketCallback callback, bool shanghai);
TextCallback toTextCallback (CodesCallback callback, std::vector<std::string> codes);

// One request, answered once by what `compute` returns on a library thread. An exception is a failed request. Secrets go through runtime::masked.
using Compute = std::function<std::string (Library&)>;
void answer (const std::string& call, const Arguments& arguments, TextCallback callback, Compute compute,
             Library::Server server = Library::Server::market);
void answer (const std::string& call, const Arguments& arguments, JsonCallback callback, Compute compute,
             Library::Server server = Library::Server::market);

void answerChange (const std::string& call, const Arguments& arguments, JsonCallback callback, Compute change);

// The exchange's time when a subscription was checked before (at first: when it began), and now.
struct CheckTimes
{
    bool hasNewPeriodBegun (int64_t period) const { return lastCheck / period != now / period; } // 60: another minute has begun, 3600: another hour

    int64_t lastCheck = 0, now = 0;
};

// Pushes texts to its subscribers: one callback for each list of arguments.
class Feed
{
public:
    // `pushNews` is called about every three seconds for each subscription, and pushes what is new since the last check.
    using PushNews = std::function<void (Library&, const Arguments&, CheckTimes)>;
    explicit Feed (std::string feedName, PushNews functionForNews = {});

    void subscribe (const Arguments& arguments, TextCallback callback);
    void subscribe (const Arguments& arguments, JsonCallback callback) { subscribe (arguments, toTextCallback (std::move (callback))); }
    void unsubscribe (const Arguments& arguments);
    void pushToSubscribers (const Arguments& arguments, const std::string& text);
    void pushToAllSubscribers (const std::string& text, const std::function<bool (const Arguments&)>& isWanted = {});

    const std::string name;
    std::atomic<uint64_t> changeCount { 0 };
    const PushNews pushNews;

    static std::vector<Feed*>& all();
};

// The form of most pushes: what happened to a node of the server's tree.
enum class NodeEvent { changed = 1101, deleted = 1102, created = 1103 };
std::string nodeMessage (const std::string& path, const std::string& content, NodeEvent event = NodeEvent::created);

std::string successAnswer();                             // {"code":200,"msg":"成功"}
std::string dataAnswer (const json::Value& data);        // {"code":200,"data":...}
std::string refusal (int code, const std::string& message);
inline double rounded (double figure) { return std::round (100 * figure) / 100; }           // to two decimals
json::Object keyedByNumber (const std::vector<json::Value>& records);         // {"1":...,"2":...}

// Makes a record of each entry, the newest first. The exchange keeps such lists with the oldest entry first.
template <typename List, typename MakeRecord> json::Array newestFirst (const List& list, MakeRecord makeRecord)
{
    json::Array records;
    for (auto entry = list.rbegin(); entry != list.rend(); ++entry)
        records.add (makeRecord (*entry));
    return records;
}
}
