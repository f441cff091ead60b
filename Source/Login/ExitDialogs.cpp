// Leaving the program or the account, and notices that belong to it.
#include "Login/ExitPicture.h"
#include "Login/LoginDialog.h"
#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "platform/quit/Quit.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"

namespace
{
constexpr int logoutRequest = 10011;
constexpr int longestLogout = 2000;                      // milliseconds
constexpr bool keepsAutoLogin = false, endsAutoLogin = true;
enum Answer { quitProgram = 1, cancelled = 2, switchAccount = 4 };

bool isLeavingAsked = false;

// If a dialog already asks the user whether he wants to leave, it comes to the front. False: no such dialog is open.
bool bringOpenQuestionToFront()
{
    if (isLeavingAsked)
        juce::ModalComponentManager::getInstance()->bringModalComponentsToFront();
    return isLeavingAsked;
}

// A text on white with a column or row of buttons that end the dialog.
class ChoicePage final : public juce::Component
{
public:
    struct Choice { juce::String caption; int result; };

    ChoicePage (const juce::String& message, const std::vector<Choice>& choices, int width, int height) : text (message), font (makeYaHeiFont (20.0f))
    {
        for (const auto& choice : choices)
        {
            auto button = std::make_unique<CHvButton> (choice.caption);
            button->setFont (makeYaHeiFont (18.0f));
            button->setCornerSize (3.0f);
            if (choice.result == cancelled)
                button->styleAsCancel (0.0f);
            button->onClick = [this, result = choice.result] { endDialog (*this, result); };
            addAndMakeVisible (*button);
            buttons.push_back (std::move (button));
        }
        setSize (width, height);
    }

    void setPicture (juce::Component& newPicture)        // at the left, in its own size
    {
        picture = &newPicture;
        addAndMakeVisible (newPicture);
        resized();
    }

    // The buttons stand in a row below the text. Beside a picture, they stand one below the other.
    void resized() override
    {
        auto area = getFreeArea();
        if (picture != nullptr)
        {
            area.removeFromTop (area.getHeight() / 3);   // for the text
            for (auto& button : buttons)
                button->setBounds (area.removeFromTop (50).withSizeKeepingCentre (140, 36));
            return;
        }
        auto row = area.removeFromBottom (36).withSizeKeepingCentre (static_cast<int> (buttons.size()) * 130, 36);
        for (auto& button : buttons)
            button->setBounds (row.removeFromLeft (130).reduced (5, 0));
    }

    void paint (juce::Graphics& g) override
    {
        g.fillAll (juce::Colours::white);
        g.setColour (juce::Colour (0xff333333));
        g.setFont (font);
        const auto area = getFreeArea();                 // for the text and the buttons below it
        const int textHeight = picture != nullptr ? area.getHeight() / 3 : area.getHeight() - 40; // Beside a picture, the buttons need more height.
        drawLines (g, wrapText (font, text, static_cast<float> (area.getWidth())), area.withHeight (textHeight), juce::Justification::centred);
    }

private:
    juce::Rectangle<int> getFreeArea() const { return getLocalBounds().withTrimmedLeft (picture != nullptr ? picture->getWidth() : 0).reduced (24); }

    const juce::String text;
    const juce::Font font;
    juce::Component* picture = nullptr;
    std::vector<std::unique_ptr<CHvButton>> buttons;
};

void openAdvertisement (const juce::String& link)
{
    trackAdClick ({ .sourcePage = "退出登录"_s, .title = link, .position = "退出弹框"_s, .type = "图片"_s, .number = 1 });
    openWebPage ({ .url = link, .title = "活动详情"_s, .sender = "MainComponent" });
}
}

// Asks whether the user wants to end the program, or to sign in as somebody else, which is left to the caller. He can also open an advertisement.
int showExitLoginDialog()
{
    if (bringOpenQuestionToFront())
        return cancelled;
    juce::ScopedValueSetter asking (isLeavingAsked, true);
    ChoicePage page ("确定要离开吗？"_s, { { "退出程序"_s, quitProgram }, { "切换账户"_s, switchAccount }, { "取消"_s, cancelled } }, 420, 300);
    ExitPicture advertisement;
    page.setPicture (advertisement);
    juce::String chosenLink;
    advertisement.onClick = [&] (const juce::String& link)
    {
        chosenLink = link;
        endDialog (page, cancelled);
    };

    const RecordedPageView pageView ({ "活动"_s, "退出营销页"_s });
    const int result = runComponentInDialog (page, "退出登录"_s);
    if (result == quitProgram)
        postLogout (keepsAutoLogin);
    else if (chosenLink.isNotEmpty())
        openAdvertisement (chosenLink);
    return result;
}

int showSingleLoginNotice (const juce::String& text)
{
    ChoicePage page (text, { { "重新登录"_s, dialogOk }, { "取消"_s, cancelled } }, 400, 279);
    return runDialogThatOpensByItself (page, "提醒"_s);
}

// Invites a visitor to register. The dialog opens by itself, below the login button, to which it points.
int showRegisterBoot (juce::Rectangle<int> loginButton)
{
    constexpr int width = 402, height = 294, leftEdgeToPointer = 378, overlap = 5;
    const RecordedPageView pageView ({ "注册引导"_s, "弹框浏览量"_s });
    ChoicePage page ("注册后可以保存自选股，使用更多功能"_s, { { "立即注册"_s, dialogOk }, { "以后再说"_s, cancelled } }, width, height);
    return runDialogThatOpensByItself (page, {}, [&loginButton] (CQZCommonDialog& dialog)
    {
        dialog.setTitleBarHeight (0);
        dialog.setContentComponentSize (width, height);
        const auto screens = juce::Desktop::getInstance().getDisplays().getTotalBounds (true);
        const juce::Point corner (loginButton.getCentreX() - leftEdgeToPointer, loginButton.getBottom() - overlap);
        dialog.setBounds (dialog.getBounds().withPosition (corner).constrainedWithin (screens));
    });
}

void confirmLogout()
{
    if (bringOpenQuestionToFront())
        return;
    juce::ScopedValueSetter asking (isLeavingAsked, true);
    if (showMessageComponentDialog ({ .heading = "确定要退出此账户？"_s, .cancelText = "取消"_s }) == dialogOk)
        postLogout (endsAutoLogin);
}

// Signs the user out and ends the program, even if the server doesn't answer.
static void signOutAndQuit()
{
    sendAccountRequest (logoutRequest, { { "token", CUserMgr::getInstance()->getToken() } }, [] (const AccountAnswer&) { platform::quitProgram(); });
    callAfterDelay (longestLogout, platform::quitProgram);
}

// Ends the program, and signs the user out before. If he has chosen automatic login, he stays signed in for next time,
// unless `endAutoLogin` is true.
void postLogout (bool endAutoLogin)
{
    auto& users = *CUserMgr::getInstance();
    auto* user = users.getCurrentUser();
    if (user != nullptr && endAutoLogin)
        user->autoLogin = false;
    users.saveLastExitTime();

    // Visitors use the program without an account, so there is nobody to sign out.
    const bool staysSignedIn = user != nullptr && user->autoLogin;
    if (users.isSignedIn() && ! staysSignedIn)
        signOutAndQuit();
    else
        platform::quitProgram();
}
