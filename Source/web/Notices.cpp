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

juce::String escapeMarkup (const juce::String& text)
{
    return text.replace ("&", "&amp;").replace ("<", "&lt;").replace (">", "&gt;").replace ("\"", "&quot;").replace ("'", "&#39;");
}

juce::String scriptText (const juce::String& text) { return juce::JSON::toString (text, true); }

juce::String page (const juce::String& body)
{
    // Colours for when the style sheet can't be had: else the text is black on a dark window.
    return "<!DOCTYPE html><html><head><meta charset=\"UTF-8\"><title></title>"
           "<style>body{background:#fff;color:#333}</style>"
           "<link rel=\"stylesheet\" href=\"/static/tuisong/css/index.css\"></head>"
           "<body><div class=\"content\">" + body + "</div></body></html>";
}

juce::String agreementHtml()
{
    return page ("<div class=\"word hide\">您有一条需要补签的协议待处理，为了不影响您的产品使用，请尽快处理。</div>"
                 "<div class=\"lookdetail\" style=\"left:12px;text-align:center\">"
                 "<div class=\"btn\" onclick=\"qzClient.toUserCenter('/center/4?p=2')\">协议补签</div></div>"_s);
}
}

JUCE_IMPLEMENT_SINGLETON (MessagePostDialog)

MessagePostDialog::MessagePostDialog() : WebWindow ("MessagePostDialog", noticeBrowser, closeButton)
{
    addToDesktop();                                      // again, as a window that takes no keys
    juce::Desktop::getInstance().getAnimator().addChangeListener (this);
}

MessagePostDialog::~MessagePostDialog()
{
    juce::Desktop::getInstance().getAnimator().removeChangeListener (this);
    clearSingletonInstance();
}

void MessagePostDialog::showMessage (const juce::String& title, const juce::String& html, bool forUser)
{
    if (html.isEmpty())
        return;
    if (! isVisible())
    {
        const auto area = platform::getWorkArea();
        apply ({ .width = width, .height = height });
        setBounds (area.getRight() - width, area.getBottom() - 1, width, height);
    }
    if (title.isNotEmpty())
        setName (title);
    leaving = false;
    message = html;
    userEnds = forUser ? keepUserChangeCallback (UserChangeStep::endSubscriptions, [this] { WebWindow::closeWindow(); }) : CallbackHandle();
    loadText (html);
    slideTo (platform::getWorkArea().getBottom() - freeBelow - height);
}

void MessagePostDialog::takeBack (const juce::String& html)
{
    if (html == message)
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

void MessagePostDialog::slideTo (int top)
{
    juce::Desktop::getInstance().getAnimator()
        .animateComponent (this, { platform::getWorkArea().getRight() - width, top, width, height },
                           1.0f, slideTime, false, 0.0, 0.0);
}

void MessagePostDialog::closeWindow()
{
    if (isVisible() && ! std::exchange (leaving, true))
        slideTo (platform::getWorkArea().getBottom() - 1);
}

void MessagePostDialog::changeListenerCallback (juce::ChangeBroadcaster*)
{
    if (leaving && ! juce::Desktop::getInstance().getAnimator().isAnimating (this))
    {
        leaving = false;
        WebWindow::closeWindow();
    }
}

void MessagePostDialog::mouseEnter (const juce::MouseEvent&)
{
    if (! leaving)
        slideTo (platform::getWorkArea().getBottom() - freeBelow - height);
}

void MessagePostDialog::toMessageCenter() { openWebPage ({ .url = MessagePageTemplate, .title = "消息中心"_s, .sender = "PushMessage" }); }

// The notice closes when the user follows its link, unless that leads to the live room.
void MessagePostDialog::requestArrived (const juce::String& text)
{
    const auto request = PageRequest::parse (text);
    const bool isLink = request && request->action != "setBrowserTitle";
    if (isLink && request->action != "toLiveRoom")
        closeWindow();
    if (auto* window = platform::getMainWindow(); isLink && window != nullptr && ! window->isCurrentlyBlockedByAnotherModalComponent())
        window->toFront (true);                          // the link's page opens there: it may be minimised, or behind other programs
    handlePageRequest (text);
}

//======================================================================================================================
int messageCentreType (int level)
{
    const int edition = editionOfLevel (level);
    return edition > 0 ? edition : level == 1 ? 0 : level == 4 ? 2 : 1;
}

juce::String buildNoticeHtml (const juce::String& title, const juce::String& content, const juce::String& script)
{
    return page ("<div class=\"title\">" + escapeMarkup (title) + "</div><div class=\"word hide\">" + escapeMarkup (content) + "</div>"
                 + (script.isEmpty() ? juce::String()
                                     : "<div class=\"lookdetail\"><a href=\"#\" onclick=\"" + escapeMarkup (script)
                                       + ";return false\">查看详情</a></div>"_s));
}

void PushedNotices::follow()
{
    feed = nullptr;
    const int type = messageCentreType (CUserMgr::getInstance()->getUserLevel());
    feed = std::make_unique<JsonFeed> ([type] (JsonFeed::Callback callback) { messageCentre::subscribe (type, std::move (callback)); },
                                       [type] { messageCentre::unsubscribe (type); });
    feed->addCallback ([this] (const std::string& json, const std::string&)
    {
        if (const auto push = parseNode (json); push.kind == NodePush::set)
            show (push.value);
    });
}

void PushedNotices::show (const juce::var& notice)
{
    if (! notice.isObject())
        return;
    const auto id = readText (notice, "id"), type = readText (notice, "type"), title = readText (notice, "title");
    const auto slideIn = [&] (const juce::String& caption, const juce::String& html)
    {
        if (onNotice)
            onNotice();
        MessagePostDialog::getInstance()->showMessage (caption, html, true);
    };

    if (agreement == type)
    {
        if (auto* user = CUserMgr::getInstance()->getCurrentUser())
            user->hasUnread = true;
        if (onUnread)
            onUnread();
        return slideIn (type + "提示"_s, agreementHtml());
    }

    juce::String script;
    if (type == "公告"_s)
        script = "qzClient.toMessageCenter('2'," + scriptText (id) + ")";
    else if (type != "热点聚焦"_s)
        script = "qzClient.toLiveRoom('a')";
    else if (Function_Mgr::getInstance()->checkPermission ("10129") == FunctionRight::usable)
        script = "qzClient.toPopupWindow2(" + scriptText (title) + ","
                 + scriptText (WebPageBaseUrl.toString() + "/hot_detail/" + id) + ",900,830,1,false)";
    if (script.isNotEmpty())
        slideIn (type, buildNoticeHtml (title, readText (notice, "content"), script));
}

void PushedNotices::stop()
{
    feed = nullptr;
    agreementQuestion.cancel();
}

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
