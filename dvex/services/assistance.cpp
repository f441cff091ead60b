// Customer service: remote control and demonstrations, asked for with `dvexctl agent control` and `agent demo`.
#include <dvex/assistance.h>

#include <openssl/evp.h>

#include "services/Command.h"
#include "services/Service.h"

namespace service
{
static Family controls { "yckz" };
static Family demonstrations { "ycys" };

namespace
{
std::mutex roomLock;
std::map<std::string, std::string> openRooms;            // by family and key: the JSON of the room

std::string keyOfPhone (const std::string& phone)
{
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_Digest (phone.data(), phone.size(), digest, &length, EVP_md5(), nullptr);
    std::string text;
    for (unsigned i = 0; i < length; ++i)
        for (const int digit : { digest[i] >> 4, digest[i] & 15 })
            text += "0123456789abcdef"[digit];
    return text;
}

json::Value call (Library& library, Family& family, bool control)
{
    const auto account = library.accounts.byUserId (library.accounts.presentUser());
    if (! account || account->phone.empty())
        throw CommandError ("Nobody with a phone number is signed in");

    const auto key = keyOfPhone (account->phone), room = "8" + randomDigits (5), token = randomText (24);
    json::Object request { { "room_id", room }, { "user_id", account->userid }, { "token", token } };
    {
        const std::lock_guard lock (roomLock);
        openRooms[family.name + key] = request.text();
    }
    if (control)
        request.add ("is_accept", 0);
    else
        request.add ("start_time", market::timeText (library.exchange.now()));
    family.push ({ key }, node ("/" + family.name + "/" + key, request.text()));
    return json::Object { { "phone", account->phone }, { "room_id", room } };
}

void getRoom (const std::string& name, const Family& family, const std::string& key, JsonCallback callback)
{
    answer (name, { key }, std::move (callback), [&family, key] (Library&)
    {
        const std::lock_guard lock (roomLock);
        const auto room = openRooms.find (family.name + key);
        return room != openRooms.end() ? room->second : std::string ("{}");
    });
}

const Command agentCommands[] {
    { "agent control", "", "customer service asks the present user for remote control", 0, [] (Library& library, const Arguments&) { return call (library, controls, true); } },
    { "agent demo", "", "customer service invites the present user to a demonstration", 0, [] (Library& library, const Arguments&) { return call (library, demonstrations, false); } },
};
}
}

void yckz::get (const std::string& key, JsonCallback callback) { service::getRoom ("yckz::get", service::controls, key, std::move (callback)); }
void yckz::subscribe (const std::string& key, JsonCallback callback) { service::controls.subscribe ({ key }, service::plain (std::move (callback))); }
void yckz::unsubscribe (const std::string& key) { service::controls.unsubscribe ({ key }); }

void ycys::get (const std::string& key, JsonCallback callback) { service::getRoom ("ycys::get", service::demonstrations, key, std::move (callback)); }
void ycys::subscribe (const std::string& key, JsonCallback callback) { service::demonstrations.subscribe ({ key }, service::plain (std::move (callback))); }
void ycys::unsubscribe (const std::string& key) { service::demonstrations.unsubscribe ({ key }); }

void dvex::QZdata_postControl (const std::string& phone, int answer, const std::string& address, const std::string& session, JsonCallback callback)
{
    service::answer ("dvex::QZdata_postControl", { phone, std::to_string (answer), address, session },
                     callback ? std::move (callback) : [] (const std::string&, const std::string&, dvex::getter_indicator) {},
                     [] (service::Library&) { return json::Object { { "code", 200 } }.text(); });
}
