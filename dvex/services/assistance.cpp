// Customer service: remote control and demonstrations, asked for with `dvexctl agent`.
#include <dvex/assistance.h>

#include "services/Command.h"
#include "services/Service.h"

namespace service
{
static Family controls { "yckz" };
static Family demonstrations { "ycys" };

namespace
{
using Request = Adviser::Request;

std::string keyOfPhone (const std::string& phone) { return md5Of (phone); }

// Customer service asks the user for remote control, or invites him to a demonstration. An empty phone: the present user.
json::Value askUser (Library& library, Request request, const std::string& phone, const std::string& display)
{
    const auto account = phone.empty() ? library.accounts.byUserId (library.accounts.presentUserId()) : library.accounts.byPhone (phone);
    if (! account || account->phone.empty())
        throw CommandError (phone.empty() ? "Nobody with a phone number is signed in" : "Nobody has the number " + phone);

    const Adviser::Room wanted { .id = "8" + randomDigits (5), .userId = account->userid, .token = randomText (24), .phone = account->phone };
    const auto room = library.adviser.openRoom (request, wanted, display);
    if (! room)
        throw CommandError (display.empty() ? "No room could be opened in market/rooms" : "There is no display " + display);

    auto& family = request == Request::control ? controls : demonstrations;
    json::Object message { { "room_id", room->id }, { "user_id", room->userId }, { "token", room->token } };
    if (request == Request::control)
        message.add ("is_accept", 0);
    else
        message.add ("start_time", market::timeText (library.exchange.now()));
    const auto key = keyOfPhone (account->phone);
    family.pushToSubscribers ({ key }, nodeMessage ("/" + family.name + "/" + key, message.text()));
    return json::Object { { "phone", account->phone }, { "room_id", room->id } };
}

// Answers with the room in which customer service waits for the user. An empty answer: nobody waits. `key`: the hash of his phone number.
void getRoom (Request request, const std::string& name, const std::string& key, JsonCallback callback)
{
    answer (name, { key }, std::move (callback), [request, key] (Library& library)
    {
        const auto account = library.accounts.find ([&] (const Account& a) { return ! a.phone.empty() && keyOfPhone (a.phone) == key; });
        const auto room = account ? library.adviser.findWaitingRoom (request, account->phone) : std::nullopt;
        if (! room)
            return std::string ("{}");
        json::Object message { { "user_id", room->userId }, { "room_id", room->id }, { "token", room->token } };
        if (request == Request::control)
            message.add ("phone", room->phone);
        return message.text();
    });
}

// The answer to a command that either succeeded or gives this error.
json::Value done (bool success, const char* error)
{
    if (! success)
        throw CommandError (error);
    return json::Object { { "done", true } };
}

constexpr auto noControl = "No computer is under control";

const Command agentCommands[] {
    { "agent control", "[phone]", "customer service asks for remote control", 0,
      [] (Library& library, const Arguments& words)
      {
          return askUser (library, Request::control, words.empty() ? "" : words[0], {});
      } },
    { "agent demo", "[display]", "customer service invites the present user to a demonstration", 0,
      [] (Library& library, const Arguments& words)
      {
          return askUser (library, Request::demonstration, {}, words.empty() ? "" : words[0]);
      } },
    { "agent click", "<x> <y>", "clicks on the user's screen", 2,
      [] (Library& library, const Arguments& words)
      {
          return done (library.adviser.click (static_cast<int> (numberFrom (words[0], "x")),
                                              static_cast<int> (numberFrom (words[1], "y"))), noControl);
      } },
    { "agent type", "<text>", "types on the user's computer", 1,
      [] (Library& library, const Arguments& words)
      {
          return done (library.adviser.type (runtime::joined (words, " ")), noControl);
      } },
    { "agent picture", "<file.png>", "saves what the adviser sees", 1,
      [] (Library& library, const Arguments& words)
      {
          return done (library.adviser.savePicture (words[0]), "No computer is under control, or the file can't be written");
      } },
    { "agent leave", "", "ends remote control and demonstrations", 0,
      [] (Library& library, const Arguments&)
      {
          library.adviser.leave();
          return done (true, "");
      } },
};
}
}

void yckz::get (const std::string& key, JsonCallback callback)
{
    service::getRoom (service::Request::control, "yckz::get", key, std::move (callback));
}
// Tells the program when customer service asks for remote control. `key`: the hash of the user's phone number.
void yckz::subscribe (const std::string& key, JsonCallback callback)
{
    service::controls.subscribe ({ key }, std::move (callback));
}
void yckz::unsubscribe (const std::string& key) { service::controls.unsubscribe ({ key }); }

void ycys::get (const std::string& key, JsonCallback callback)
{
    service::getRoom (service::Request::demonstration, "ycys::get", key, std::move (callback));
}
// Tells the program when customer service invites to a demonstration. `key`: the hash of the user's phone number.
void ycys::subscribe (const std::string& key, JsonCallback callback)
{
    service::demonstrations.subscribe ({ key }, std::move (callback));
}
void ycys::unsubscribe (const std::string& key) { service::demonstrations.unsubscribe ({ key }); }

// The user's answer to customer service, which asked for remote control.
void dvex::QZdata_postControl (const std::string& phone, int answer, const std::string& address, const std::string& session, JsonCallback callback)
{
    enum { accepted = 1, refused = 2 };
    if (! callback)                                      // the program needn't know whether its answer arrived
        callback = [] (const std::string&, const std::string&, dvex::getter_indicator) {};
    service::answer ("dvex::QZdata_postControl", { phone, std::to_string (answer), address, session.empty() ? "" : runtime::masked (session) },
                     std::move (callback), [=] (service::Library& library)
    {
        if (answer == accepted)
            library.adviser.startControl (phone, address, session);
        else if (answer == refused)
            library.adviser.refused (phone);
        return json::Object { { "code", 200 } }.text();
    });
}
