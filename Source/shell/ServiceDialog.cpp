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
constexpr int roomOpenPicture = 66, noRoomPicture = 67;

using Rows = std::vector<juce::StringArray>;             // each row has one line of text or more

// The telephone numbers of customer service. One that isn't configured is left out.
Rows getContactRows()
{
    using namespace account_levels;
    const auto hotline = getContactNumber ("hotline"), complaints = getContactNumber ("complaints"), service = getContactNumber ("service");
    const int level = CUserMgr::getInstance()->getUserLevel();
    const bool hasHotlineOnly = level == visitor || level == registered || level == paid8;       // the other accounts have a number of their own

    Rows rows;
    if (! hasHotlineOnly && service.isNotEmpty())
        rows.push_back ({ "客服电话："_s + service });
    if (hasHotlineOnly && hotline.isNotEmpty())
        rows.push_back ({ "咨询热线："_s, hotline });    // on a line of its own
    if (! hasHotlineOnly && hotline.isNotEmpty())
        rows.push_back ({ "咨询热线："_s + hotline });
    if (complaints.isNotEmpty())
        rows.push_back ({ "投诉电话："_s + complaints });
    rows.push_back ({ "服务时间："_s, "(交易日)上午8:30-11:30，下午13:00-18:00 "_s });
    return rows;
}

class ServiceComponent final : public juce::Component
{
public:
    explicit ServiceComponent (Rows contactRows) : rows (std::move (contactRows))
    {
        ok.setFont (makeYaHeiFont (18.0f, juce::Font::bold));
        ok.onClick = [this] { getTopLevelComponent()->setVisible (false); };
        addChildComponent (ok);

        demo.styleAsInvitation();
        demo.onClick = [this]
        {
            getTopLevelComponent()->setVisible (false);
            getRemoteSessions().showDemonstration (room);
        };
        addChildComponent (demo);
        addChildComponent (roomState);

        setSize (600, 400);
        if (offersDemonstration())
            checkRemoteDemo();
    }

    void paint (juce::Graphics& g) override
    {
        const auto font = makeYaHeiFont (18.0f);
        g.fillAll (juce::Colour (0xfffafafa));
        g.setColour (juce::Colours::black);
        g.setFont (font);
        float baseline = 28.0f;
        for (const auto& contact : rows)
        {
            for (const auto& line : contact)
            {
                drawText (g, line, { 20, std::round (baseline) });
                baseline += font.getHeight() + 4.0f;
            }
            baseline += 3.0f;
        }
    }

    // Visitors can't be invited to a demonstration: they only read the numbers, and close the window by a button.
    void resized() override
    {
        ok.setBounds (getWidth() - 90, getHeight() - 47, 70, 27);
        ok.setVisible (CUserMgr::getInstance()->isVisitor());
        roomState.setBounds (231, 165, 110, 30);
        demo.setBounds (20, 157, 170, 45);
        demo.setVisible (offersDemonstration());
        roomState.setVisible (offersDemonstration() && room.roomId.isEmpty());
    }

private:
    static bool offersDemonstration() { return isOffered (getRemoteSessions().showDemonstration) && ! CUserMgr::getInstance()->isVisitor(); }

    // The button leads to the demonstration as soon as customer service has opened a room for it.
    void updateDemonstrationButton()
    {
        const bool isRoomOpen = room.roomId.isNotEmpty();
        roomState.setImage (findPicture (isRoomOpen ? roomOpenPicture : noRoomPicture));
        demo.setEnabled (isRoomOpen);
        resized();
    }

    // Asks whether customer service has invited the user to a demonstration already, and waits for later invitations.
    void checkRemoteDemo()
    {
        updateDemonstrationButton();
        const auto key = getAssistanceKey().toStdString();
        if (key.empty())
            return;                                      // he has no phone number, by which he would be invited
        remoteDemo::get (key, toMessageThread (*this, [] (ServiceComponent& self, const std::string& json, const std::string&, dvex::getter_indicator)
        {
            const auto answer = parseJson (json);
            const RoomLogin found { readText (answer, "room_id"), readText (answer, "user_id"), readText (answer, "token") };
            if (found.roomId.isNotEmpty() && found.userId.isNotEmpty() && found.token.isNotEmpty())
                self.openRoom (found);
        }));
        invitations = demonstrationInvitations().subscribe ([this] (const RoomLogin& invited) { openRoom (invited); });
    }

    // Customer service has opened a room for a demonstration. The user enters it by the button.
    void openRoom (const RoomLogin& opened)
    {
        room = opened;
        updateDemonstrationButton();
    }

    const Rows rows;
    CHvButton ok { "确定"_s };
    GradientHvButton demo { "远程演示"_s, { "客服"_s, "远程演示"_s } };
    juce::ImageComponent roomState;
    RoomLogin room;                                      // empty: customer service hasn't opened one
    CallbackHandle invitations;                          // that come while the window is open
};

struct ServiceWindow final : juce::Component
{
    ServiceComponent panel { getContactRows() };
    CQZCommonDialog dialog { "服务"_s, &panel };
    // The numbers and the room for a demonstration are meant for this user. The window closes when he goes.
    const CallbackHandle userChangeCallback = subscribeToUserChange (UserChangeStep::endSubscriptions, [this] { dialog.setVisible (false); });
};
}

// Opens the window of customer service, which stays open until the returned handle goes.
std::shared_ptr<juce::Component> showServiceDialog()
{
    auto window = std::make_shared<ServiceWindow>();
    window->dialog.centreWithSize (360, 253);
    window->dialog.showNonModal();
    return window;
}
