#include "web/Notices.h"

#include <dvex/account.h>
#include <dvex/xxzx.h>

#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"
#include "platform/desktop_windows/Screens.h"
#include "shell/framework/PageCommands.h"

namespace
{
constexpr uint32_t noticeBrowser = 900000;
constexpr int width = 270, height = 180, slideTime = 1000;
constexpr int freeBelow = 46;                            // the strip with the search field and the clock
constexpr ConstantText agreement = "补充协议";
constexpr auto hotFocusFunction = "10129";               // the right to read 热点聚焦: articles on what moves the market

// A notice moves along the right edge of the screen. When it is out of sight, only a line of it is left at the lower edge.
juce::Rectangle<int> placeNoticeAt (int top) { return { platform::getWorkArea().getRight() - width, top, width, height }; }
int getTopOutOfSight() { return platform::getWorkArea().getBottom() - 1; }

// The main window may be minimised, or behind other programs. It stays there while a dialog blocks it.
void bringMainWindowToFront()
{
    auto* mainWindow = platform::getMainWindow();
    if (mainWindow != nullptr && ! mainWindow->isCurrentlyBlockedByAnotherModalComponent())
        mainWindow->toFront (true);
}

juce::String escapeMarkup (const juce::String& text)
{
    return text.replace ("&", "&amp;").replace ("<", "&lt;").replace (">", "&gt;").replace ("\"", "&quot;").replace ("'", "&#39;");
}

juce::String scriptText (const juce::String& text) { return juce::JSON::toString (text, true); }

juce::String buildPage (const juce::String& body)
{
    // Colours for when the style sheet can't be had: else the text is black on a dark window.
    return "<!DOCTYPE html><html><head><meta charset=\"UTF-8\"><title></title>"
           "<style>body{background:#fff;color:#333}</style>"
           "<link rel=\"stylesheet\" href=\"/static/tuisong/css/index.css\"></head>"
           "<body><div class=\"content\">" + body + "</div></body></html>";
}

juce::String agreementHtml()
{
    return buildPage ("<div class=\"word hide\">您有一条需要补签的协议待处理，为了不影响您的产品使用，请尽快处理。</div>"
                      "<div class=\"lookdetail\" style=\"left:12px;text-align:center\">"
                      "<div class=\"btn\" onclick=\"qzClient.toUserCenter('/center/4?p=2')\">协议补签</div></div>"_s);
}
}

JUCE_IMPLEMENT_SINGLETON (MessagePostDialog)

MessagePostDialog::MessagePostDialog() : WebWindow ("MessagePostDialog", noticeBrowser, closeButton)
{
    addToDesktop();                                      // once more: the base class didn't know yet that getDesktopWindowStyleFlags forbids keys
    juce::Desktop::getInstance().getAnimator().addChangeListener (this);
}

MessagePostDialog::~MessagePostDialog()
{
    juce::Desktop::getInstance().getAnimator().removeChangeListener (this);
    clearSingletonInstance();
}

// The notice slides in, or takes the place of the one on show. If it is for the current user alone, it closes when another user signs in.
void MessagePostDialog::showMessage (const juce::String& title, const juce::String& html, bool forUser)
{
    if (html.isEmpty())
        return;
    if (! isVisible())
    {
        apply ({ .width = width, .height = height });
        setBounds (placeNoticeAt (getTopOutOfSight()));
    }
    if (title.isNotEmpty())
        setName (title);
    isSlidingOut = false;
    shownHtml = html;

    userChangeCallback.reset();
    if (forUser)
        userChangeCallback = subscribeToUserChange (UserChangeStep::endSubscriptions, [this] { WebWindow::closeWindow(); });

    loadText (html);
    slideIn();
}

void MessagePostDialog::takeBack (const juce::String& html)
{
    if (html == shownHtml)
        closeWindow();
}

int MessagePostDialog::getDesktopWindowStyleFlags() const
{
    return WebWindow::getDesktopWindowStyleFlags() | juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses;
}

// The toolkit disables the buttons of all windows but the active one, which this never is.
void MessagePostDialog::activeWindowStatusChanged()
{
    WebWindow::activeWindowStatusChanged();
    if (auto* button = getCloseButton())
        button->setEnabled (true);
}

void MessagePostDialog::slideIn() { slideTo (platform::getWorkArea().getBottom() - freeBelow - height); }

void MessagePostDialog::slideTo (int top)
{
    constexpr float opacity = 1.0f;
    constexpr bool movesPictureInstead = false;
    constexpr double startSpeed = 0.0, endSpeed = 0.0;
    juce::Desktop::getInstance().getAnimator()
        .animateComponent (this, placeNoticeAt (top), opacity, slideTime, movesPictureInstead, startSpeed, endSpeed);
}

// The window slides out of the screen before it closes.
void MessagePostDialog::closeWindow()
{
    if (! isVisible() || isSlidingOut)
        return;
    isSlidingOut = true;
    slideTo (getTopOutOfSight());
}

// The toolkit's animator has moved a window, or is done with one.
void MessagePostDialog::changeListenerCallback (juce::ChangeBroadcaster*)
{
    const bool isOut = isSlidingOut && ! juce::Desktop::getInstance().getAnimator().isAnimating (this);
    if (isOut)
    {
        isSlidingOut = false;
        WebWindow::closeWindow();
    }
}

void MessagePostDialog::mouseEnter (const juce::MouseEvent&)
{
    if (! isSlidingOut)
        slideIn();
}

void MessagePostDialog::toMessageCenter() { openWebPage ({ .url = MessagePageTemplate, .title = "消息中心"_s, .sender = "PushMessage" }); }

// The user has clicked the notice's link, whose page opens in the main window. The notice closes, unless the link leads to the live room.
void MessagePostDialog::requestArrived (const juce::String& text)
{
    const auto request = PageRequest::parse (text);
    const bool isLink = request && request->action != "setBrowserTitle";         // the notice's page itself asks for a title
    if (isLink && request->action != "toLiveRoom")
        closeWindow();
    if (isLink)
        bringMainWindowToFront();
    handlePageRequest (text);
}

//======================================================================================================================
// The message centre has notices for each kind of reader, and numbers these in its own way.
int messageCentreType (int level)
{
    constexpr int forVisitors = 0, forRegisteredUsers = 1, forTrialUsers = 2;
    if (level == account_levels::visitor)
        return forVisitors;
    if (level == account_levels::trial)
        return forTrialUsers;
    const int paidEdition = editionOfLevel (level);
    return paidEdition > 0 ? paidEdition : forRegisteredUsers;
}

// The page of a notice. If there is a script, a link below the text runs it.
juce::String buildNoticeHtml (const juce::String& title, const juce::String& content, const juce::String& script)
{
    juce::String link;
    if (script.isNotEmpty())
        link = "<div class=\"lookdetail\"><a href=\"#\" onclick=\"" + escapeMarkup (script) + ";return false\">查看详情</a></div>"_s;
    return buildPage ("<div class=\"title\">" + escapeMarkup (title) + "</div><div class=\"word hide\">" + escapeMarkup (content) + "</div>" + link);
}

// Listens for the notices that are meant for the current user's level.
void PushedNotices::follow()
{
    feed = nullptr;
    const int type = messageCentreType (CUserMgr::getInstance()->getUserLevel());
    feed = std::make_unique<JsonFeed> ([type] (JsonFeed::Callback callback) { messageCentre::subscribe (type, std::move (callback)); },
                                       [type] { messageCentre::unsubscribe (type); });
    feed->addCallback ([this] (const std::string& json, const std::string&)
    {
        const auto push = parsePush (json);
        const bool isNewNotice = push.kind == NodePush::set;
        if (isNewNotice)
            show (push.value);
    });
}

// The script that runs when the user clicks the notice, and opens what it tells of. Empty: he has no right to read that.
static juce::String findNoticeScript (const juce::var& notice)
{
    const auto id = readText (notice, "id");
    const auto type = readText (notice, "type");
    if (type == "公告"_s)                                // an announcement
        return "qzClient.toMessageCenter('2'," + scriptText (id) + ")";
    const bool isArticle = type == "热点聚焦"_s;         // on what moves the market
    if (! isArticle)                                     // the notice comes from a live room
        return "qzClient.toLiveRoom('a')";               // the page's function wants an argument, which means nothing

    if (Function_Mgr::getInstance()->checkPermission (hotFocusFunction) != FunctionRight::usable)
        return {};
    const auto title = readText (notice, "title");
    const auto address = WebPageBaseUrl.toString() + "/hot_detail/" + id;
    return "qzClient.toPopupWindow2(" + scriptText (title) + "," + scriptText (address) + ",900,830,1,false)";
}

// A notice slides in if the user may read what it tells of. An agreement that he has to sign counts as an unread message, too.
void PushedNotices::show (const juce::var& notice)
{
    if (! notice.isObject())
        return;
    const auto type = readText (notice, "type");
    if (agreement == type)
    {
        if (auto* user = CUserMgr::getInstance()->getCurrentUser())
            user->hasUnreadMessages = true;
        if (onUnread)
            onUnread();
        return slideIn (type + "提示"_s, agreementHtml());
    }

    const auto script = findNoticeScript (notice);
    if (script.isNotEmpty())
        slideIn (type, buildNoticeHtml (readText (notice, "title"), readText (notice, "content"), script));
}

void PushedNotices::slideIn (const juce::String& caption, const juce::String& html)
{
    if (onNotice)
        onNotice();
    MessagePostDialog::getInstance()->showMessage (caption, html, true);
}

void PushedNotices::stop()
{
    feed = nullptr;
    agreementQuestion.cancel();
}

// Asks whether there is an agreement, such as a new contract, that the user hasn't signed yet.
void PushedNotices::checkAgreement()
{
    auto& users = *CUserMgr::getInstance();
    const auto* user = users.getCurrentUser();
    if (user == nullptr || user->phone.isEmpty())
        return;
    agreementQuestion.ask ([token = users.getToken().toStdString(), name = user->userName.toStdString(),
                            phone = user->phone.toStdString()] (JsonCallback callback)
    {
        dvex::QZdata_hasAgreement (token, name, phone, std::move (callback));
    });
}

void PushedNotices::readAgreement (const juce::var& answer)
{
    if (readInt (answer, "code") == 200 && readBool (answer["message"], "is_sign"))
        show (makeObject ({ { "type", juce::String (agreement) } }));
}
