#include "remote/Panels.h"

#include <dvex/assistance.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/MessageThread.h"
#include "platform/screen_link/ScreenLink.h"
#include "remote/AssistClient.h"
#include "remote/DemoWindow.h"
#include "remote/RemoteDialogs.h"
#include "remote/RemoteRoom.h"
#include "shell/framework/MainContent.h"
#include "widgets/Bubble.h"

namespace
{
// Null: the main window isn't open.
juce::Component* findContentOfMainWindow()
{
    auto& desktop = juce::Desktop::getInstance();
    for (int i = 0; i < desktop.getNumComponents(); ++i)
        if (const auto* window = dynamic_cast<juce::DocumentWindow*> (desktop.getComponent (i)); window != nullptr && window->isVisible())
            if (auto* content = window->getContentComponent(); dynamic_cast<MainContent*> (content) != nullptr)
                return content;
    return nullptr;
}

// The one help that may run, also while nobody is signed in.
class RemoteHelp
{
public:
    using Ready = std::function<void (const juce::String& address, const juce::String& session)>;

    RemoteHelp() { platform::setScreenLinkLog ([] (const char* line) { getLogger().debug ("screen link: {}", line); }); }
    ~RemoteHelp() { end(); }

    // Lets an adviser see and use the user's screen, to help him. `onReady` gets the address and the password with
    // which the adviser can connect to this screen.
    void begin (const RoomLogin& login, Ready onReady)
    {
        // Ends a help that still runs, and closes the window in which an adviser shows his own screen.
        end();
        closeRemoteDemo();

        // Advisers have "rooms", where they see who is waiting for them. The help also begins without a room.
        if (login.roomId.isNotEmpty() && login.token.isNotEmpty())
            joinRoom (login);

        // Meanwhile, a small window stays in the corner of the screen. With its button, the user can end the help.
        windowWithEndButton = showRemoteAssistSuspension ([this] { end(); });
        shareScreen (std::move (onReady));
    }

    // Ends the help, so that the adviser can't see the user's screen any more.
    void end()
    {
        if (auto* client = CSunLoginClient::getInstanceWithoutCreating())
            client->endSession();
        destroyLater (std::move (windowWithEndButton));
        leaveRoom();
    }

    static bool isRunning() { return CSunLoginClient::getInstance()->isAdviserAtWork(); }
    void leaveRoom() { room = nullptr; }

private:
    // Joins the room where the adviser can see that the user is waiting for him.
    void joinRoom (const RoomLogin& login)
    {
        room = std::make_unique<URTCEngineImpl>();
        room->onRoomEnded = [this] { stopWaiting(); };
        room->onJoinFailed = [this] { stopWaitingInVain(); };
        room->joinRoom (login);
    }

    void shareScreen (Ready onReady)                     // lets the adviser see and use the user's screen
    {
        auto& client = *CSunLoginClient::getInstance();
        client.onSessionEnded = [this] { endWithMessage ("远程协助已结束！"_s); };
        client.onFailed = [this] { endWithMessage ("远程协助无法启动！"_s); };
        client.start (std::move (onReady));
    }

    void stopWaitingInVain()
    {
        if (! room->isAdviserThere())
            stopWaiting();
    }

    // Ends the help, unless the adviser works on the user's screen already.
    void stopWaiting()
    {
        if (! CSunLoginClient::getInstance()->isAdviserAtWork())
            endWithMessage ("远程协助已结束！"_s);
    }

    void endWithMessage (const juce::String& text)
    {
        end();
        say (text);
    }

    // Shows a text over the main window or, before this window opens, in the middle of the screen.
    static void say (const juce::String& text)
    {
        if (auto* mainContent = findContentOfMainWindow())
            showBubbleOver (*mainContent, text);
        else
            showBubble (text);
    }

    std::unique_ptr<URTCEngineImpl> room;
    std::shared_ptr<juce::Component> windowWithEndButton;

    JUCE_DECLARE_WEAK_REFERENCEABLE (RemoteHelp)
};

std::unique_ptr<RemoteHelp>& getRemoteHelp()
{
    static std::unique_ptr<RemoteHelp> help;
    return help;
}

bool isProgramEnding() { return getRemoteHelp() == nullptr; }
bool canHelpBegin() { return ! CSunLoginClient::getInstance()->isAdviserAtWork(); }

void reportReady (const juce::String& phone, const juce::String& address, const juce::String& session)
{
    constexpr int ready = 1;
    dvex::QZdata_postControl (phone.toStdString(), ready, address.toStdString(), session.toStdString(), {});
}

// The server has answered whether an adviser waits for the user with this phone number. If so, the help begins.
void beginHelpIfOffered (RemoteHelp& help, const juce::String& phone, const std::string& json, dvex::getter_indicator status)
{
    if (! canHelpBegin())
        return;
    if (status == dvex::getter_indicator::failed)
    {
        showRemoteAssistMessage ("数据获取失败，请稍后重试"_s, "确 定"_s);
        return;
    }
    const auto answer = parseJson (json);
    const RoomLogin room { readText (answer, "room_id"), readText (answer, "user_id"), readText (answer, "token") };
    if (room.roomId.isEmpty())
        showRemoteAssistMessage ("暂无远程协助，请联系您的专属客服"_s, "确 定"_s);
    else
        help.begin (room, [phone] (const juce::String& address, const juce::String& session) { reportReady (phone, address, session); });
}

// Asks the server whether an adviser waits for the user with this phone number. If so, the help begins.
void beginHelpIfAdviserWaits (const juce::String& phone)
{
    const auto onAnswer = [phone] (RemoteHelp& help, const std::string& json, const std::string& /*key*/, dvex::getter_indicator status)
    {
        beginHelpIfOffered (help, phone, json, status);
    };
    remoteControl::get (getPhoneDigest (phone).toStdString(), toMessageThread (*getRemoteHelp(), onAnswer));
}

// Lets somebody who can't sign in get help from an adviser, who then sees and uses his screen. The server knows by the
// phone number whether an adviser waits for him.
void startAssistanceByPhone()
{
    // The user can send the form only while `canHelpBegin` returns true, which means that no help is running.
    const auto phone = askForPhoneNumber (canHelpBegin);

    // The user may have cancelled the form, and the program may be ending by now.
    if (phone.isNotEmpty() && ! isProgramEnding())
        beginHelpIfAdviserWaits (phone);
}
}

// An adviser can help the user by working on the user's screen, or demonstrate something on his own screen. This sets
// the functions by which the rest of the program starts help and demonstrations.
void offerRemoteSessions()
{
    getRemoteHelp() = std::make_unique<RemoteHelp>();

    // Help: the adviser controls the user's screen.
    auto& sessions = getRemoteSessions();
    sessions.askConsent = askRemoteOperationConsent;
    sessions.isControlRunning = [] { return RemoteHelp::isRunning(); };
    sessions.startControl = [] (const RoomLogin& room, RemoteHelp::Ready onReady) { getRemoteHelp()->begin (room, std::move (onReady)); };
    sessions.endControl = [] { getRemoteHelp()->end(); };

    // Demonstrations: the user watches the adviser's screen.
    sessions.askInvitation = showRemoteDemoInvitation;
    sessions.showDemonstration = [] (const RoomLogin& room)
    {
        // The user may still be in the "room" where he waited for help.
        getRemoteHelp()->leaveRoom();
        showRemoteDemoWindow (room);
    };

    // Help for somebody who can't sign in: he is known only by his phone number.
    sessions.startAssistanceByPhone = startAssistanceByPhone;
}

// The program is ending: nobody can start help or a demonstration any more, and what still runs is closed.
void endRemoteSessions()
{
    getRemoteSessions() = {};                            // removes the functions that start help and demonstrations
    getRemoteHelp() = nullptr;                           // ends the help that still runs
    closeRemoteDemo();
    CSunLoginClient::deleteInstance();
}
