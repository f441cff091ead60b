#include "services/Service.h"

#include "runtime/Log.h"

namespace service
{
using runtime::Outcome;
using runtime::Status;

template <typename Callback, typename Subject> static TextCallback withSubject (Callback callback, Subject subject)
{
    if (! callback)
        return {};
    return [callback = std::move (callback), subject = std::move (subject)] (const std::string& text, Status status)
    {
        callback (text, subject, status);
    };
}

TextCallback plain (JsonCallback callback) { return withSubject (std::move (callback), std::string()); }
TextCallback forMarket (MarketCallback callback, bool shanghai) { return withSubject (std::move (callback), shanghai); }
TextCallback forCodes (CodesCallback callback, std::vector<std::string> codes) { return withSubject (std::move (callback), std::move (codes)); }

// The same answer without its content: lists and tables are empty, single values stay.
static json::Value emptied (const rapidjson::Value& value)
{
    if (value.IsArray())
        return json::Array();
    if (value.IsObject())
    {
        const auto isRow = [] (const auto& member) { return member.value.IsObject() || member.value.IsArray(); };
        const bool isTable = value.MemberCount() > 1 && std::all_of (value.MemberBegin(), value.MemberEnd(), isRow);
        json::Object result;
        if (isTable)
            return result;
        for (const auto& member : value.GetObject())
            result.add (member.name.GetString(), emptied (member.value));
        return result;
    }
    if (value.IsString())
    {
        const std::string text (value.GetString(), value.GetStringLength());
        return text.starts_with ('{') ? "{}" : text.starts_with ('[') ? "[]" : text;     // some hold JSON
    }
    return value.IsNumber() ? json::raw (json::numberText (value.GetDouble()))
                            : json::raw (value.IsTrue() ? "true" : value.IsFalse() ? "false" : "null");
}

// Pushes of the families that a call belongs to: `qzxg::get` belongs to qzxg.
static uint64_t pushesBeside (const std::string& call)
{
    const auto group = call.substr (0, call.find (':'));
    uint64_t count = 0;
    for (const auto* family : Family::all())
        if (family->name.starts_with (group))
            count += family->pushes;
    return count;
}

// An answer is never older than a push that came before it.
static std::string upToDate (const std::string& call, const Compute& compute, Library& library)
{
    for (int attempt = 0;; ++attempt)
    {
        const auto before = pushesBeside (call);
        auto text = compute (library);
        if (before == pushesBeside (call) || attempt == 2)
            return text;
    }
}

Compute once (std::function<std::string (Library&)> change)
{
    return [change = std::move (change), result = std::make_shared<std::optional<std::string>>()] (Library& library)
    {
        if (! *result)
            *result = change (library);
        return **result;
    };
}

void answer (const std::string& call, const Arguments& arguments, TextCallback callback, Compute compute, Library::Server server)
{
    const auto library = Library::running();
    if (! library)
        return;
    library->request (call, arguments, [&library = *library, call, callback = std::move (callback), compute = std::move (compute)]
                                       (const Outcome& outcome)
    {
        std::string text;
        auto status = outcome.kind == Outcome::Kind::failed ? Status::failed : Status::data;
        try
        {
            if (outcome.kind == Outcome::Kind::replaced)
                text = outcome.text;
            else if (outcome.kind != Outcome::Kind::failed)
                text = upToDate (call, compute, library);
            if (outcome.kind == Outcome::Kind::empty)
                text = emptied (json::parse (text)).text;
        }
        catch (const std::exception& error)
        {
            runtime::log (call + " failed: " + error.what());
            text.clear();
            status = Status::failed;
        }
        if (callback)
            callback (text, status);
    }, server);
}

void answer (const std::string& call, const Arguments& arguments, JsonCallback callback, Compute compute, Library::Server server)
{
    answer (call, arguments, plain (std::move (callback)), std::move (compute), server);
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
        if (! family.watch || (now < nextTurn.load() && ! isUrgent) || isBusy())
            return;
        nextTurn = now + leastPause;
        runInTurn ([this]
        {
            const auto time = library.exchange.now();
            if (! ended)
                family.watch (library, arguments, { std::exchange (lastLook, time), time });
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

void Family::push (const Arguments& arguments, const std::string& text)
{
    const auto library = Library::running();
    if (! library || ! library->connection.isConnected())
        return;
    ++pushes;
    if (const auto subscription = std::dynamic_pointer_cast<Subscription> (library->registrations.find (keyOf (*this, arguments))))
        subscription->push (text);
}

void Family::pushToAll (const std::string& text, const std::function<bool (const Arguments&)>& wanted)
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

std::string node (const std::string& path, const std::string& content, NodeEvent event)
{
    const json::Object data { { "success", true }, { "nodePath", path }, { "nodeContent", content } };
    return json::Object { { "code", static_cast<int> (event) }, { "data", data } }.text();
}

std::string success() { return json::Object { { "code", 200 }, { "msg", "成功" } }.text(); }
std::string dataAnswer (const json::Value& data) { return json::Object { { "code", 200 }, { "data", data } }.text(); }
std::string refusal (int code, const std::string& message) { return json::Object { { "code", code }, { "msg", message } }.text(); }
}
