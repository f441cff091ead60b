// Customer service: remote control and demonstrations, asked for with `dvexctl agent`.
#include <dvex/assistance.h>

#include "services/Command.h"
#include "services/Service.h"

namespace service
{
static Feed controls { "yckz" };
static Feed demonstrations { "ycys" };

namespace
{
using RoomPurpose = Adviser::RoomPurpose;

// The account with this phone number. Without a number, the account of the user who is signed in now.
Account findUser (Library& library, const std::string& phone)
{
    const auto account = phone.empty() ? library.accounts.byUserId (library.accounts.presentUserId()) : library.accounts.byPhone (phone);
    if (! account || account->phone.empty())
        throw CommandError (phone.empty() ? "Nobody with a phone number is signed in" : "Nobody has the number " + phone);
    return *account;
}

void sendToUser (Feed& feed, const Account& user, const json::Object& message)
{
    const auto phoneHash = md5Of (user.phone);
    feed.pushToSubscribers ({ phoneHash }, nodeMessage ("/" + feed.name + "/" + phoneHash, message.text()));
}

// Customer service asks a user for remote control of his computer, or invites him to a demonstration. Both meet in a
// virtual room. In a demonstration, the user sees the screen `shownDisplay` there, or a made-up chart if none is named.
json::Value askUser (Library& library, RoomPurpose purpose, const Account& user, const std::string& shownDisplay)
{
    // The user's program needs the token to enter the room.
    const Adviser::Room room { .id = "8" + randomDigits (5), .userId = user.userid, .token = randomText (24), .phone = user.phone };
    if (! library.adviser.openRoom (purpose, room, shownDisplay))
        throw CommandError (shownDisplay.empty() ? "No room could be opened in market/rooms" : "There is no display " + shownDisplay);

    // The user's program ignores a request for remote control unless `is_accept` is 0, which means that the user hasn't
    // answered yet. It ignores an invitation to a demonstration unless this has a time.
    json::Object message { { "room_id", room.id }, { "user_id", room.userId }, { "token", room.token } };
    if (purpose == RoomPurpose::remoteControl)
        sendToUser (controls, user, message.add ("is_accept", 0));
    else
        sendToUser (demonstrations, user, message.add ("start_time", market::timeText (library.exchange.now())));
    return json::Object { { "phone", user.phone }, { "room_id", room.id } };
}

// Tells in which room customer service waits for the user whose phone number has this hash. For remote control, the number itself is added.
std::string describeRoom (Library& library, RoomPurpose purpose, const std::string& phoneHash)
{
    const auto hasThisPhone = [&] (const Account& account) { return ! account.phone.empty() && md5Of (account.phone) == phoneHash; };
    const auto user = library.accounts.find (hasThisPhone);
    const auto room = user ? library.adviser.findWaitingRoom (purpose, user->phone) : std::nullopt;
    if (! room)
        return "{}";
    json::Object description { { "user_id", room->userId }, { "room_id", room->id }, { "token", room->token } };
    if (purpose == RoomPurpose::remoteControl)
        description.add ("phone", user->phone);
    return description.text();
}

void getRoom (RoomPurpose purpose, const std::string& call, const std::string& phoneHash, JsonCallback callback)
{
    answer (call, ForLog { phoneHash }, std::move (callback), [=] (Library& library) { return describeRoom (library, purpose, phoneHash); });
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
    { "agent control", "[phone]", "customer service asks for remote control", 0, [] (Library& library, const Arguments& words)
      { return askUser (library, RoomPurpose::remoteControl, findUser (library, words.empty() ? "" : words[0]), {}); } },
    { "agent demo", "[display]", "customer service invites the present user to a demonstration", 0, [] (Library& library, const Arguments& words)
      { return askUser (library, RoomPurpose::demonstration, findUser (library, {}), words.empty() ? "" : words[0]); } },
    { "agent click", "<x> <y>", "clicks on the user's screen", 2, [] (Library& library, const Arguments& words)
      {
          const auto x = numberFrom (words[0], "x"), y = numberFrom (words[1], "y");
          return done (library.adviser.click (static_cast<int> (x), static_cast<int> (y)), noControl);
      } },
    { "agent type", "<text>", "types on the user's computer", 1, [] (Library& library, const Arguments& words)
      { return done (library.adviser.type (runtime::joined (words, " ")), noControl); } },
    { "agent picture", "<file.png>", "saves what the adviser sees", 1, [] (Library& library, const Arguments& words)
      { return done (library.adviser.savePicture (words[0]), "No computer is under control, or the file can't be written"); } },
    { "agent leave", "", "ends remote control and demonstrations", 0, [] (Library& library, const Arguments&)
      { library.adviser.leave(); return done (true, ""); } },
};
}
}

using service::getRoom, service::RoomPurpose;

void yckz::get (const std::string& key, JsonCallback callback) { getRoom (RoomPurpose::remoteControl, "yckz::get", key, std::move (callback)); }
// Tells the program when customer service asks for remote control. `key`: the hash of the user's phone number.
void yckz::subscribe (const std::string& key, JsonCallback callback) { service::controls.subscribe ({ key }, std::move (callback)); }
void yckz::unsubscribe (const std::string& key) { service::controls.unsubscribe ({ key }); }

void ycys::get (const std::string& key, JsonCallback callback) { getRoom (RoomPurpose::demonstration, "ycys::get", key, std::move (callback)); }
// Tells the program when customer service invites to a demonstration. `key`: the hash of the user's phone number.
void ycys::subscribe (const std::string& key, JsonCallback callback) { service::demonstrations.subscribe ({ key }, std::move (callback)); }
void ycys::unsubscribe (const std::string& key) { service::demonstrations.unsubscribe ({ key }); }

// The user's answer to customer service, which has asked him for remote control. If he accepts, the adviser reaches his screen at this address.
void dvex::QZdata_postControl (const std::string& phone, int answer, const std::string& address, const std::string& password, JsonCallback callback)
{
    enum { accepted = 1, refused = 2 };
    service::answer ("dvex::QZdata_postControl", service::ForLog { phone, std::to_string (answer), address, runtime::masked (password) },
                     std::move (callback), [=] (service::Library& library)
    {
        if (answer == accepted)
            library.adviser.startControl (phone, address, password);
        else if (answer == refused)
            library.adviser.endControlRequest (phone);
        return json::Object { { "code", 200 } }.text();
    });
}
