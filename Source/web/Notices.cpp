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
constexpr auto hotFocusFunction = "10129";               // 热点聚焦: articles on what moves the market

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

// A notice for the current user alone closes when he is replaced by another.
void MessagePostDialog::showMessage (const juce::String& title, const juce::String& html, bool forUser)
{
    if (html.isEmpty())
        return;
    if (! isVisible())                                   // it will come up from below the screen
    {
        const auto area = platform::getWorkArea();
        apply ({ .width = width, .height = height });
        setBounds (area.getRight() - width, area.getBottom() - 1, width, height);
    }
    if (title.isNotEmpty())
        setName (title);
    isSlidingOut = false;
    shownHtml = html;
    userChangeCallback = forUser ? keepUserChangeCallback (UserChangeStep::endSubscriptions, [this] { WebWindow::closeWindow(); })
                                 : CallbackHandle();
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
    juce::Desktop::getInstance().getAnimator()
        .animateComponent (this, { platform::getWorkArea().getRight() - width, top, width, height },
                           1.0f, slideTime, false, 0.0, 0.0);
}

// The window slides out of the screen before it closes.
void MessagePostDialog::closeWindow()
{
    if (! isVisible() || isSlidingOut)
        return;
    isSlidingOut = true;
    slideTo (platform::getWorkArea().getBottom() - 1);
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

// The notice closes when the user follows its link, unless that leads to the live room.
void MessagePostDialog::requestArrived (const juce::String& text)
{
    const auto request = PageRequest::parse (text);
    const bool isLink = request && request->action != "setBrowserTitle";
    if (isLink && request->action != "toLiveRoom")
        closeWindow();
    auto* mainWindow = isLink ? platform::getMainWindow() : nullptr;
    if (mainWindow != nullptr && ! mainWindow->isCurrentlyBlockedByAnotherModalComponent())
        mainWindow->toFront (true);                      // the link's page opens there: it may be minimised, or behind other programs
    handlePageRequest (text);
}

//======================================================================================================================
// The message centre has notices for each kind of reader, and numbers these in its own way.
int messageCentreType (int level)
{
    switch (level)
    {
        case account_levels::visitor: return 0;
        case account_levels::trial:   return 2;
        default:                      break;
    }
    const int edition = editionOfLevel (level);
    return edition > 0 ? edition : 1;                    // 1: registered users
}

// With a script, there is a link below the text that runs it.
juce::String buildNoticeHtml (const juce::String& title, const juce::String& content, const juce::String& script)
{
    const auto link = script.isEmpty() ? juce::String()
                    : "<div class=\"lookdetail\"><a href=\"#\" onclick=\"" + escapeMarkup (script) + ";return false\">查看详情</a></div>"_s;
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
        const auto push = parseNode (json);
        const bool isNewNotice = push.kind == NodePush::set;
        if (isNewNotice)
            show (push.value);
    });
}

// What a click on the notice opens, as a call of the page's script. Empty: the user has no right to it.
static juce::String findNoticeLink (const juce::var& notice)
{
    const auto id = readText (notice, "id"), type = readText (notice, "type");
    if (type == "公告"_s)
        return "qzClient.toMessageCenter('2'," + scriptText (id) + ")";
    if (type != "热点聚焦"_s)
        return "qzClient.toLiveRoom('a')";               // the page's function wants an argument, which means nothing
    if (Function_Mgr::getInstance()->checkPermission (hotFocusFunction) != FunctionRight::usable)
        return {};
    const auto address = WebPageBaseUrl.toString() + "/hot_detail/" + id;
    return "qzClient.toPopupWindow2(" + scriptText (readText (notice, "title")) + "," + scriptText (address) + ",900,830,1,false)";
}

// An agreement that the user has to sign also counts as an unread message. Other notices are shown if he may open what they tell of.
void PushedNotices::show (const juce::var& notice)
{
    if (! notice.isObject())
        return;
    const auto type = readText (notice, "type");
    if (agreement == type)
    {
        if (auto* user = CUserMgr::getInstance()->getCurrentUser())
            user->hasUnread = true;
        if (onUnread)
            onUnread();
        return slideIn (type + "提示"_s, agreementHtml());
    }

    const auto link = findNoticeLink (notice);
    if (link.isNotEmpty())
        slideIn (type, buildNoticeHtml (readText (notice, "title"), readText (notice, "content"), link));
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
    const auto& users = *CUserMgr::getInstance();
    const auto* user = CUserMgr::getInstance()->getCurrentUser();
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
