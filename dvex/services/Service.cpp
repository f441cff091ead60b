#include "services/Service.h"

#include "runtime/Log.h"

namespace service
{
using runtime::Outcome;
using runtime::Status;

// Some callbacks of the program want to know what a request was about, such as its codes. They get this `topic` with each answer.
template <typename Callback, typename Topic> static TextCallback withSubject (Callback callback, Topic topic)
{
    if (! callback)
        return {};
    return [callback = std::move (callback), topic = std::move (topic)] (const std::string& text, Status status) { callback (text, topic, status); };
}

TextCallback toTextCallback (JsonCallback callback) { return withSubject (std::move (callback), std::string()); }
TextCallback toTextCallback (MarketCallback callback, bool shanghai) { return withSubject (std::move (callback), shanghai); }
TextCallback toTextCallback (CodesCallback callback, std::vector<std::string> codes) { return withSubject (std::move (callback), std::move (codes)); }

// Whether a JSON value is a table: an object of several lists or objects. An object with a single member only wraps the content: {"data":...}.
static bool isTable (const rapidjson::Value& value)
{
    const auto isRow = [] (const auto& member) { return member.value.IsObject() || member.value.IsArray(); };
    return value.IsObject() && value.MemberCount() > 1 && std::all_of (value.MemberBegin(), value.MemberEnd(), isRow);
}

// Tests can empty the lists in an answer, to see what the program does when nothing was found. This does so for a
// single value of the answer. Numbers and plain texts stay as they are, but a text may hold a list.
static json::Value emptiedSingleValue (const rapidjson::Value& value)
{
    if (value.IsBool())
        return value.GetBool();
    if (value.IsNumber())
        return value.GetDouble();
    if (! value.IsString())
        return json::null();

    // A text that begins with a brace or a bracket holds a whole object or list, written as JSON: "[1,2]" becomes "[]".
    const std::string text (value.GetString(), value.GetStringLength());
    if (text.starts_with ('{'))
        return "{}";
    return text.starts_with ('[') ? "[]" : text;
}

// Empties the lists and tables of an answer, so that tests see what the program does when nothing was found:
// {"code":200,"data":{"list":[1,2]}} becomes {"code":200,"data":{"list":[]}}.
static json::Value emptied (const rapidjson::Value& value)
{
    if (value.IsArray())
        return json::Array();

    // A table is an object that consists of several lists or objects.
    if (isTable (value))
        return json::Object();

    // Numbers and texts stay, unless a text holds a list or an object itself.
    if (! value.IsObject())
        return emptiedSingleValue (value);

    // Any other object keeps its members, and only their content is emptied.
    json::Object object;
    for (const auto& member : value.GetObject())
        object.add (member.name.GetString(), emptied (member.value));
    return object;
}

// Counts the messages so far that can change the answer to a request. For `qzxg::get`, they come from all feeds whose names begin with "qzxg".
static uint64_t countChangesOfData (const std::string& request)
{
    const auto beginning = request.substr (0, request.find (':'));
    uint64_t count = 0;
    for (const auto* feed : Feed::all())
        if (feed->name.starts_with (beginning))
            count += feed->changeCount;
    return count;
}

// Computes the answer to a request. If its data changed meanwhile, the answer is computed again.
static std::string computeUpToDate (const std::string& request, const Compute& compute, Library& library)
{
    constexpr int mostAttempts = 3;
    std::string answer;
    for (int attempt = 0; attempt < mostAttempts; ++attempt)
    {
        const auto changesBefore = countChangesOfData (request);
        answer = compute (library);
        if (countChangesOfData (request) == changesBefore)
            break;
    }
    return answer;
}

// Computes the answer to a request. Nothing: that failed.
static std::optional<std::string> tryToCompute (const std::string& request, const Compute& compute, Library& library)
{
    try
    {
        return compute (library);
    }
    catch (const std::exception& error)
    {
        runtime::log (request + " failed: " + error.what());
        return {};
    }
}

// Computes the answer to a request, or changes it as a test of the program wants. Nothing: the request fails.
static std::optional<std::string> findAnswer (const Outcome& testOutcome, const std::string& request, const Compute& compute, Library& library)
{
    if (testOutcome.kind == Outcome::Kind::failed)
        return {};
    if (testOutcome.kind == Outcome::Kind::replaced)
        return testOutcome.text;
    auto answer = tryToCompute (request, compute, library);
    if (answer && testOutcome.kind == Outcome::Kind::empty)
        answer = emptied (json::parse (*answer)).text;
    return answer;
}

// Answers a request of the program with what `compute` returns. The library simulates a server, so the answer comes
// later, on another thread. Tests can choose another outcome, such as a failure.
static void answerLater (const std::string& request, const Arguments& arguments, TextCallback callback, Compute compute, Library::Server server)
{
    const auto library = Library::running();
    if (! library)
        return;

    // The library calls sendAnswer() on one of its threads, and passes the outcome that a test has chosen, if any. All
    // these threads end before the library is deleted, so a plain reference to the library is enough.
    auto sendAnswer = [request, callback = std::move (callback), compute = std::move (compute), &running = *library] (const Outcome& testOutcome)
    {
        // If the request fails, `answer` is empty.
        const auto answer = findAnswer (testOutcome, request, compute, running);
        if (callback && answer)
            callback (*answer, Status::data);
        else if (callback)
            callback ("", Status::failed);
    };

    // sendAnswer() is called after a while, as if a server had been asked.
    library->request (request, arguments, std::move (sendAnswer), server);
}

// Answers a request of the program with what `compute` returns, later and on a thread of the library.
void answer (const std::string& call, const Arguments& arguments, TextCallback callback, Compute compute, Library::Server server)
{
    auto computeLatest = [call, compute = std::move (compute)] (Library& library) { return computeUpToDate (call, compute, library); };
    answerLater (call, arguments, std::move (callback), std::move (computeLatest), server);
}

void answer (const std::string& call, const Arguments& arguments, JsonCallback callback, Compute compute, Library::Server server)
{
    answer (call, arguments, toTextCallback (std::move (callback)), std::move (compute), server);
}

// Answers a request of the program to change something. The change is made only once, even if something was pushed meanwhile.
void answerChange (const std::string& call, const Arguments& arguments, JsonCallback callback, Compute change)
{
    answerLater (call, arguments, toTextCallback (std::move (callback)), std::move (change), Library::Server::market);
}

namespace
{
std::string keyOf (const Feed& feed, const Arguments& arguments) { return "feed " + feed.name + "\n" + runtime::joined (arguments, "\n"); }

// A callback of the program that gets what a feed pushes for some arguments.
class Subscription : public runtime::Callback<const std::string&, Status>
{
public:
    Subscription (Library& owner, const Feed& itsFeed, Arguments chosen, TextCallback callback)
        : Callback (owner.executor, itsFeed.name, runtime::joined (chosen, " "), std::move (callback)),
          arguments (std::move (chosen)), feed (itsFeed), library (owner) {}

    void push (const std::string& text) { runInTurn ([this, text] { if (! ended) send (text, Status::data); }); }
    void end() override { runInTurn ([this] { if (! ended.exchange (true)) send ("", Status::ended); }); }
    void connectionLost() override { end(); }
    bool needsChecks() const override { return feed.pushNews && ! ended; }

    // Is called each second, and pushes what is new since the last push.
    void checkForChanges (runtime::Clock::time_point now, bool isUrgent) override
    {
        const bool isTooEarly = now < nextPushTime.load() && ! isUrgent;
        if (isTooEarly || isBusy() || ! needsChecks())
            return;
        nextPushTime = now + leastPause;
        runInTurn ([this] { pushNews(); });
    }

    const Arguments arguments;
    const Feed& feed;

private:
    void pushNews()
    {
        if (ended)
            return;
        const CheckTimes times { lastCheck, library.exchange.now() };
        lastCheck = times.now;
        feed.pushNews (library, arguments, times);
    }

    Library& library;
    std::atomic<runtime::Clock::time_point> nextPushTime { runtime::Clock::time_point() };
    int64_t lastCheck = library.exchange.now();
};

void endIfServerStaysUnreachable (const std::shared_ptr<Subscription>& subscription, Library& library)
{
    library.executor.postAfter (std::chrono::seconds (1), [subscription, &library] { if (! library.connection.isConnected()) subscription->end(); });
}
}

Feed::Feed (std::string feedName, PushNews functionForNews)
    : name (std::move (feedName)), pushNews (std::move (functionForNews)) { all().push_back (this); }

std::vector<Feed*>& Feed::all() { static std::vector<Feed*> feeds; return feeds; }

// Subscribes a callback to this feed, which sends one kind of news. `arguments` say what the news should be about, such
// as a certain user.
void Feed::subscribe (const Arguments& arguments, TextCallback callback)
{
    const auto library = Library::running();
    if (! library)
        return;

    // The latest calls are kept, so that developers can list them.
    library->calls.record (name + "::subscribe", arguments);

    // An earlier subscription to the same feed with the same arguments has the same key, and is replaced.
    const auto subscription = std::make_shared<Subscription> (*library, *this, arguments, std::move (callback));
    library->registrations.add (keyOf (*this, arguments), subscription);

    // Without a connection, the subscription ends after a second, unless the connection is back by then.
    if (! library->connection.isConnected())
        endIfServerStaysUnreachable (subscription, *library);
}

void Feed::unsubscribe (const Arguments& arguments)
{
    if (const auto library = Library::running())
    {
        library->calls.record (name + "::unsubscribe", arguments);
        library->registrations.remove (keyOf (*this, arguments));
    }
}

// The simulated exchange (the library), if the program can get news from it. As from a real server, there are none
// without a connection.
static std::shared_ptr<Library> findConnectedLibrary()
{
    auto library = Library::running();
    if (library && ! library->connection.isConnected())
        return nullptr;
    return library;
}

// Sends news to the callback that has subscribed to this feed with the same arguments, such as a user's id.
void Feed::pushToSubscribers (const Arguments& arguments, const std::string& text)
{
    const auto library = findConnectedLibrary();
    if (! library)
        return;

    // Answers that are just being computed from older data see by this number that they must be computed again.
    ++changeCount;

    const auto registration = library->registrations.find (keyOf (*this, arguments));
    if (const auto subscription = std::dynamic_pointer_cast<Subscription> (registration))
        subscription->push (text);
}

// Sends news of this feed, which is one kind of news from the simulated exchange (the library), to all its subscribers.
// `isWanted` can leave some out: it is given the arguments with which each subscribed, such as a user's id.
void Feed::pushToAllSubscribers (const std::string& text, const std::function<bool (const Arguments&)>& isWanted)
{
    const auto library = findConnectedLibrary();
    if (! library)
        return;

    // Answers that are just being computed from older data see by this number that they must be computed again.
    ++changeCount;

    // The list also holds subscriptions to other feeds, and to other kinds of data.
    for (const auto& registration : library->registrations.all())
    {
        const auto subscription = std::dynamic_pointer_cast<Subscription> (registration);
        const bool isOfThisFeed = subscription && &subscription->feed == this;
        if (isOfThisFeed && (! isWanted || isWanted (subscription->arguments)))
            subscription->push (text);
    }
}

// The text of a push: a node of the server's tree was created, changed or deleted.
std::string nodeMessage (const std::string& path, const std::string& content, NodeEvent event)
{
    const json::Object data { { "success", true }, { "nodePath", path }, { "nodeContent", content } };
    return json::Object { { "code", static_cast<int> (event) }, { "data", data } }.text();
}

// An object that has each record under its number, from "1" on.
json::Object keyedByNumber (const std::vector<json::Value>& records)
{
    json::Object recordsByNumber;
    for (size_t i = 0; i < records.size(); ++i)
        recordsByNumber.add (std::to_string (i + 1), records[i]);
    return recordsByNumber;
}

std::string successAnswer() { return json::Object { { "code", 200 }, { "msg", "成功" } }.text(); }
std::string dataAnswer (const json::Value& data) { return json::Object { { "code", 200 }, { "data", data } }.text(); }
std::string refusal (int code, const std::string& message) { return json::Object { { "code", code }, { "msg", message } }.text(); }
}
