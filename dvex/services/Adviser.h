// The adviser of customer service, as far as screens go: what he asks for, the rooms that he opens, and the user's
// computer once he may control it.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace service
{
class Adviser
{
public:
    enum class Request { control, demonstration };
    struct Room { std::string id, userId, token, phone; };

    Adviser();
    ~Adviser();

    // A room of its own for the request; a former one of the same kind for this phone closes. Control needs no picture.
    // `display` is what a demonstration shows, "" a moving picture. An empty result: the display or the room can't be opened.
    std::optional<Room> openRoom (Request request, const Room& wanted, const std::string& display = {});
    std::optional<Room> findWaitingRoom (Request request, const std::string& phone);     // the room in which the adviser waits

    void startControl (const std::string& phone, const std::string& address, const std::string& password);   // the adviser sees its screen
    void refused (const std::string& phone);
    void leave();                                        // closes all rooms and ends the control

    // With the user's computer under control; false: it isn't.
    bool click (int x, int y);
    bool type (const std::string& text);
    bool savePicture (const std::string& file);

private:
    struct OpenRoom;
    struct UserScreen;

    void closeRooms (Request request, const std::string& phone);
    template <typename Function> bool withUserScreen (Function function);

    std::mutex mutex;
    std::vector<std::unique_ptr<OpenRoom>> rooms;
    std::shared_ptr<UserScreen> userScreen;              // while the adviser controls the computer
};
}
