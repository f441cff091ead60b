// The adviser of customer service, as far as screens go: the rooms in which he waits for users, and the computer that he controls.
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
    enum class RoomPurpose { remoteControl, demonstration };
    struct Room { std::string id, userId, token, phone; };

    Adviser();
    ~Adviser();

    // A demonstration shows this display, or a made-up chart without one. False: the display or the room can't be opened.
    bool openRoom (RoomPurpose purpose, const Room& room, const std::string& display);
    std::optional<Room> findWaitingRoom (RoomPurpose purpose, const std::string& phone); // the room in which the adviser waits

    void startControl (const std::string& phone, const std::string& address, const std::string& password);   // the adviser sees its screen
    void endControlRequest (const std::string& phone);   // the user has refused
    void leave();                                        // closes all rooms and ends the control

    // With the user's computer under control; false: it isn't.
    bool click (int x, int y);
    bool type (const std::string& text);
    bool savePicture (const std::string& file);

private:
    struct OpenRoom;
    struct UserScreen;

    void closeRooms (RoomPurpose purpose, const std::string& phone);
    std::shared_ptr<UserScreen> findControlledScreen();

    std::mutex mutex;
    std::vector<std::unique_ptr<OpenRoom>> rooms;
    std::shared_ptr<UserScreen> userScreen;              // while the adviser controls the computer
};
}
