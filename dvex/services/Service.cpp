#include "services/Service.h"

#include "runtime/Log.h"

namespace service
{
using runtime::Outcome;
using runtime::Status;

// A callback for the answer that is also told what was asked for.
template <typename Callback, typename Subject> static TextCallback withSubject (Callback callback, Subject subject)
{
    if (! callback)
        return {};
    return [callback = std::move (callback), subject = std::move (subject)] (const std::string& text, Status status)
    {
        callback (text, subject, status);
    };
}

TextCallback toTextCallback (JsonCallback callback) { return withSubject (std::move (callback), std::string()); }
TextCallback toTextCallback (MarketCallback callback, bool shanghai) { return withSubject (std::move (callback), shanghai); }
TextCallback toTextCallback (CodesCallback callback, std::vector<std::string> codes) { return withSubject (std::move (callback), std::move (codes)); }

// The same answer without its content: lists and tables are empty, single values stay.
static json::Value emptied (const rapidjson::Value& value)
{
    if (value.IsArray())
        return json::Array();
    if (value.IsObject())
    {
        const auto isRow = [] (const auto& member) { return member.value.IsObject() || member.value.IsArray(); };
        const bool isTable = value.MemberCount() > 1 && std::all_of (value.MemberBegin(), value.MemberEnd(), isRow);
        if (isTable)
            return json::Object();
        json::Object result;
        for (const auto& member : value.GetObject())
            result.add (member.name.GetString(), emptied (member.value));
        return result;
    }
    if (value.IsString())
    {
        const std::string text (value.GetString(), value.GetStringLength());
        const bool holdsObject = text.starts_with ('{'), holdsArray = text.starts_with ('[');        // JSON within a text
        return holdsObject ? "{}" : holdsArray ? "[]" : text;
    }
    if (value.IsNumber())
        return json::raw (json::numberText (value.GetDouble()));
    if (value.IsBool())
        return json::raw (value.GetBool() ? "true" : "false");
    return json::raw ("null");
}

// Pushes of the families that a call belongs to: `qzxg::get` belongs to qzxg.
static uint64_t pushesOfSameFamily (const std::string& call)
{
    const auto group = call.substr (0, call.find (':'));
    uint64_t count = 0;
    for (const auto* family : Family::all())
        if (family->name.starts_with (group))
            count += family->pushes;
    return count;
}

// Computes an answer. If its family pushed something meanwhile, the answer may be older than the push and is computed again.
static std::string computeUpToDate (const std::string& call, const Compute& compute, Library& library)
{
    constexpr int mostAttempts = 3;
    for (int attempt = 1;; ++attempt)
    {
        const auto pushesBefore = pushesOfSameFamily (call);
        auto text = compute (library);
        if (pushesOfSameFamily (call) == pushesBefore || attempt == mostAttempts)
            return text;
    }
}

// For requests that change something. Their answer may be computed several times, but the change is made only the first time.
Compute once (std::function<std::string (Library&)> change)
{
    return [change = std::move (change), result = std::make_shared<std::optional<std::string>>()] (Library& library)
    {
        if (! *result)
            *result = change (library);
        return **result;
    };
}

// The text of an answer. A tester may have planned another text, or an answer without its content.
static std::string textOfAnswer (const std::string& call, const Outcome& outcome, const Compute& compute, Library& library)
{
    if (outcome.kind == Outcome::Kind::replaced)
        return outcome.text;
    auto text = computeUpToDate (call, compute, library);
    if (outcome.kind == Outcome::Kind::empty)
        return emptied (json::parse (text)).text;
    return text;
}

// Answers a request of the program, later and on a thread of the library. An exception while computing becomes a failed answer.
void answer (const std::string& call, const Arguments& arguments, TextCallback callback, Compute compute, Library::Server server)
{
    const auto library = Library::running();
    if (! library)
        return;
    library->request (call, arguments, [&library = *library, call, callback = std::move (callback), compute = std::move (compute)]
                                       (const Outcome& outcome)
    {
        std::string text;
        auto status = Status::failed;
        try
        {
            if (outcome.kind != Outcome::Kind::failed)
            {
                text = textOfAnswer (call, outcome, compute, library);
                status = Status::data;
            }
        }
        catch (const std::exception& error)
        {
            runtime::log (call + " failed: " + error.what());
        }
        if (callback)
            callback (text, status);
    }, server);
}

void answer (const std::string& call, const Arguments& arguments, JsonCallback callback, Compute compute, Library::Server server)
{
    answer (call, arguments, toTextCallback (std::move (callback)), std::move (compute), server);
}

namespace
{
std::vector<Family*>& families()
{
    static std::vector<Family*> list;
    return list;
}

std::string keyOf (const Family& family, const Arguments& arguments) { return "family " + family.name + "\n" + runtime::joined (arguments, "\n"); }

class Subscription : public runtime::Callback<const std::string&, Status>
{
public:
    Subscription (Library& owner, const Family& itsFamily, Arguments chosen, TextCallback callback)
        : Callback (owner.executor, itsFamily.name, runtime::joined (chosen, " "), std::move (callback)),
          arguments (std::move (chosen)), library (owner), family (itsFamily)
    {
    }

    void push (const std::string& text)
    {
        runInTurn ([this, text]
        {
            if (! ended)
                send (text, Status::data);
        });
    }

    void end() override
    {
        runInTurn ([this]
        {
            if (! ended.exchange (true))
                send ("", Status::ended);
        });
    }
    void connectionLost() override { end(); }

    bool needsChecks() const override { return family.watch && ! ended; }
    void checkForChanges (runtime::Clock::time_point now, bool isUrgent) override
    {
        const bool isPausing = now < nextTurn.load() && ! isUrgent;
        if (! family.watch || isPausing || isBusy())
            return;
        nextTurn = now + leastPause;
        runInTurn ([this]
        {
            const auto time = library.exchange.now();
            if (ended)
                return;
            const Look look { lastLook, time };
            lastLook = time;
            family.watch (library, arguments, look);
        });
    }

    const Arguments arguments;

private:
    Library& library;
    const Family& family;
    std::atomic<runtime::Clock::time_point> nextTurn { runtime::Clock::time_point() };
    int64_t lastLook = library.exchange.now();
};
}

Family::Family (std::string familyName, Watch watchFunction) : name (std::move (familyName)), watch (std::move (watchFunction))
{
    families().push_back (this);
}

const std::vector<Family*>& Family::all() { return families(); }

// From now on, the callback gets what this family pushes for these arguments.
void Family::subscribe (const Arguments& arguments, TextCallback callback)
{
    const auto library = Library::running();
    if (! library)
        return;
    library->calls.record (name + "::subscribe", arguments);
    const auto subscription = std::make_shared<Subscription> (*library, *this, arguments, std::move (callback));
    library->registrations.add (keyOf (*this, arguments), subscription);

    // The subscription ends after a second if there is still no connection.
    if (! library->connection.isConnected())
        library->executor.postAfter (std::chrono::seconds (1), [subscription, &connection = library->connection]
        {
            if (! connection.isConnected())
                subscription->end();
        });
}

void Family::unsubscribe (const Arguments& arguments)
{
    if (const auto library = Library::running())
    {
        library->calls.record (name + "::unsubscribe", arguments);
        library->registrations.remove (keyOf (*this, arguments));
    }
}

// Sends a text to the subscription with these arguments, if there is one.
void Family::pushToSubscribers (const Arguments& arguments, const std::string& text)
{
    const auto library = Library::running();
    if (! library || ! library->connection.isConnected())
        return;
    ++pushes;
    if (const auto subscription = std::dynamic_pointer_cast<Subscription> (library->registrations.find (keyOf (*this, arguments))))
        subscription->push (text);
}

// Sends a text to all subscriptions of this family, or to those whose arguments are wanted.
void Family::pushToAllSubscribers (const std::string& text, const std::function<bool (const Arguments&)>& wanted)
{
    const auto library = Library::running();
    if (! library || ! library->connection.isConnected())
        return;
    ++pushes;
    for (const auto& registration : library->registrations.all())
        if (const auto subscription = std::dynamic_pointer_cast<Subscription> (registration);
            subscription && subscription->kind == name && (! wanted || wanted (subscription->arguments)))
            subscription->push (text);
}

// The text of a push: a node of the server's tree was created, changed or deleted.
std::string nodeMessage (const std::string& path, const std::string& content, NodeEvent event)
{
    const json::Object data { { "success", true }, { "nodePath", path }, { "nodeContent", content } };
    return json::Object { { "code", static_cast<int> (event) }, { "data", data } }.text();
}

std::string successAnswer() { return json::Object { { "code", 200 }, { "msg", "成功" } }.text(); }
std::string dataAnswer (const json::Value& data) { return json::Object { { "code", 200 }, { "data", data } }.text(); }
std::string refusal (int code, const std::string& message) { return json::Object { { "code", code }, { "msg", message } }.text(); }
}
