#include <dvex/assistance.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"
#include "shell/Dialogs.h"
#include "shell/RemoteRequests.h"
#include "widgets/Buttons.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int noRoomPicture = 67;

using Rows = std::vector<juce::StringArray>;             // each row has one line of text or more

// The texts in the window of customer service: its phone numbers and its hours. Each row has one line of text, or two
// lines below each other. Numbers that the settings don't name are left out.
Rows getContactRows()
{
    using namespace account_levels;
    const auto hotline = getContactNumber ("hotline"), complaints = getContactNumber ("complaints"), service = getContactNumber ("service");

    // The service number isn't for everybody. Of the users who pay, only those of the level paid8 don't get it.
    const int level = CUserMgr::getInstance()->getUserLevel();
    const bool hasServiceNumber = level != visitor && level != registered && level != paid8;

    Rows rows;
    if (hasServiceNumber && service.isNotEmpty())
        rows.push_back ({ "客服电话："_s + service });

    // The hotline stands beside its caption. For users who don't get the service number, there is room to put it below.
    const auto caption = "咨询热线："_s;
    if (hotline.isNotEmpty())
        rows.push_back (hasServiceNumber ? juce::StringArray { caption + hotline } : juce::StringArray { caption, hotline });

    if (complaints.isNotEmpty())
        rows.push_back ({ "投诉电话："_s + complaints });
    rows.push_back ({ "服务时间："_s, "(交易日)上午8:30-11:30，下午13:00-18:00 "_s });
    return rows;
}

// The telephone numbers of customer service, and a button below them.
class ServiceComponent final : public juce::Component
{
public:
    // Visitors get a button that closes the window, and other users one for a demonstration by customer service, if the program can show it.
    explicit ServiceComponent (Rows contactRows) : rows (std::move (contactRows))
    {
        if (CUserMgr::getInstance()->isVisitor())
            addCloseButton();
        else if (getRemoteSessions().showDemonstration != nullptr)
            addDemonstrationButton();
        setSize (358, 221);
    }

    void paint (juce::Graphics& g) override
    {
        constexpr float gapBelowLine = 4.0f, gapBelowRow = 3.0f;
        const auto font = makeYaHeiFont (18.0f);
        g.fillAll (juce::Colour (0xfffafafa));
        g.setColour (juce::Colours::black);
        g.setFont (font);

        float baseline = 28.0f;
        for (const auto& row : rows)
        {
            for (const auto& line : row)
            {
                drawText (g, line, { 20, std::round (baseline) });
                baseline += font.getHeight() + gapBelowLine;
            }
            baseline += gapBelowRow;
        }
    }

    void resized() override
    {
        closeButton.setBounds (getWidth() - 90, getHeight() - 47, 70, 27);
        demonstrationButton.setBounds (20, 157, 170, 45);
        noRoomSign.setBounds (231, 165, 110, 30);
    }

private:
    void addCloseButton()
    {
        closeButton.setFont (makeYaHeiFont (18.0f, juce::Font::bold));
        closeButton.onClick = [this] { getTopLevelComponent()->setVisible (false); };
        addAndMakeVisible (closeButton);
    }

    // Adds the button for a demonstration. The user can't press it before customer service has opened a room.
    void addDemonstrationButton()
    {
        demonstrationButton.styleAsMainButton();
        demonstrationButton.setEnabled (false);
        demonstrationButton.onClick = [this]
        {
            getTopLevelComponent()->setVisible (false);
            getRemoteSessions().showDemonstration (room);
        };
        addAndMakeVisible (demonstrationButton);
        noRoomSign.setImage (findPicture (noRoomPicture));
        addAndMakeVisible (noRoomSign);
        checkRemoteDemo();
    }

    // Customer service can show the user a demonstration, in a "room" on the server. This finds out whether there is a
    // room for him, now or later while the window is open.
    void checkRemoteDemo()
    {
        // The server knows the user by a key made from his phone number. Without a number, he can't be invited.
        const auto key = getPhoneDigestOfUser().toStdString();
        if (key.empty())
            return;

        // Handles the server's answer. It counts only if it has all that the user needs to enter a room.
        const auto openRoomInAnswer = [] (ServiceComponent& self, const std::string& json, const auto&...)
        {
            const auto answer = parseJson (json);
            const RoomLogin found { readText (answer, "room_id"), readText (answer, "user_id"), readText (answer, "token") };
            if (found.roomId.isNotEmpty() && found.userId.isNotEmpty() && found.token.isNotEmpty())
                self.openRoom (found);
        };

        // Ask the server whether a room is open already.
        remoteDemo::get (key, toMessageThread (*this, openRoomInAnswer));

        // Hear of rooms that open from now on.
        invitations = demonstrationInvitations().subscribe ([this] (const RoomLogin& invited) { openRoom (invited); });
    }

    // Customer service has opened a room for a demonstration. The user enters the room by the button.
    void openRoom (const RoomLogin& openedRoom)
    {
        room = openedRoom;
        demonstrationButton.setEnabled (true);
        noRoomSign.setVisible (false);
    }

    const Rows rows;
    CHvButton closeButton { "确定"_s };
    GradientHvButton demonstrationButton { "远程演示"_s, { "客服"_s, "远程演示"_s } };
    juce::ImageComponent noRoomSign;
    RoomLogin room;                                      // of the demonstration
    CallbackHandle invitations;                          // that come while the window is open
};

struct ServiceWindow final : juce::Component
{
    ServiceComponent panel { getContactRows() };
    CQZCommonDialog dialog { "服务"_s, &panel };
    // The numbers and the room for a demonstration are meant for this user. The window closes when he goes.
    const CallbackHandle userChangeCallback = subscribeToUserChange (UserChangeStep::userLeaves, [this] { dialog.setVisible (false); });
};
}

// Opens the window of customer service. It closes when the returned handle is destroyed.
std::shared_ptr<juce::Component> showServiceDialog()
{
    auto window = std::make_shared<ServiceWindow>();
    window->dialog.showNonModal();
    return window;
}
