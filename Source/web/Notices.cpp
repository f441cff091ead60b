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
constexpr ConstantText agreement = "补充协议", announcement = "公告", marketArticle = "热点聚焦";      // types of notices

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
    // If the style sheet can't be loaded, the page still needs colours of its own: the window may be as dark as the text.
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

// Makes the window in which notices to the user slide in at the edge of the screen, and out again.
MessagePostDialog::MessagePostDialog() : WebWindow ("MessagePostDialog", noticeBrowser, closeButton)
{
    // The base constructor has done this, too, but couldn't call getDesktopWindowStyleFlags() of this class yet.
    addToDesktop();

    // When a notice has slid out, the window learns of it from the animator, and closes.
    juce::Desktop::getInstance().getAnimator().addChangeListener (this);
}

MessagePostDialog::~MessagePostDialog()
{
    juce::Desktop::getInstance().getAnimator().removeChangeListener (this);
    clearSingletonInstance();
}

// Shows a notice in place of the former one. With closesWhenUserLeaves, the notice closes at once when the user signs out
// or another one signs in.
void MessagePostDialog::showMessage (const juce::String& title, const juce::String& html, bool closesWhenUserLeaves)
{
    if (html.isEmpty())
        return;
    if (! isVisible())
    {
        setUpWindow ({ .width = width, .height = height });
        setBounds (placeNoticeAt (getTopOutOfSight()));
    }
    if (title.isNotEmpty())
        setName (title);
    isSlidingOut = false;
    shownHtml = html;
    userChangeCallback.reset();
    if (closesWhenUserLeaves)
        userChangeCallback = subscribeToUserChange (UserChangeStep::userLeaves, [this] { closeAtOnce(); });
    loadText (html);
    bringIntoView();
}

int MessagePostDialog::getDesktopWindowStyleFlags() const
{
    return WebWindow::getDesktopWindowStyleFlags() | juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses;
}

// The toolkit disables the close button of a window that isn't active. This window never becomes active, but can be closed.
void MessagePostDialog::activeWindowStatusChanged()
{
    WebWindow::activeWindowStatusChanged();
    if (auto* button = getCloseButton())
        button->setEnabled (true);
}

void MessagePostDialog::bringIntoView() { slideTo (platform::getWorkArea().getBottom() - freeBelow - height); }

void MessagePostDialog::slideTo (int top)
{
    constexpr float opacity = 1.0f;
    constexpr bool movesPictureInstead = false;
    constexpr double startSpeed = 0.0, endSpeed = 0.0;
    juce::Desktop::getInstance().getAnimator()
        .animateComponent (this, placeNoticeAt (top), opacity, slideTime, movesPictureInstead, startSpeed, endSpeed);
}

// The notice slides out of the screen. Its window closes after that, in changeListenerCallback.
void MessagePostDialog::closeWindow()
{
    if (! isVisible() || isSlidingOut)
        return;
    isSlidingOut = true;
    slideTo (getTopOutOfSight());
}

// Closes the window of the notice once it has slid out of the screen.
void MessagePostDialog::changeListenerCallback (juce::ChangeBroadcaster*)
{
    if (! isSlidingOut || juce::Desktop::getInstance().getAnimator().isAnimating (this))
        return;
    isSlidingOut = false;
    closeAtOnce();
}

void MessagePostDialog::mouseEnter (const juce::MouseEvent&)
{
    if (! isSlidingOut)
        bringIntoView();
}

void MessagePostDialog::toMessageCenter() { openWebPage ({ .url = MessagePageTemplate, .title = "消息中心"_s, .sender = "PushMessage" }); }

// Does what the page of a notice asks for. A click on a link also closes the notice, unless the link leads to the live room.
void MessagePostDialog::requestArrived (const juce::String& text)
{
    const auto request = PageRequest::parse (text);
    const bool isLinkClicked = request && request->action != "setBrowserTitle";
    const bool endsNotice = isLinkClicked && request->action != "toLiveRoom";
    if (endsNotice)
        closeWindow();                                   // The notice begins to slide out. Its page is still there for the request.
    if (isLinkClicked)
        bringMainWindowToFront();
    handlePageRequest (text);
}

// The number that the message centre gives to readers with this level of account. For a paid level, it is the number of the paid edition.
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

// The page of a notice. A link below the text runs the script, if there is one.
juce::String buildNoticeHtml (const juce::String& title, const juce::String& content, const juce::String& script)
{
    juce::String link;
    if (script.isNotEmpty())
        link = "<div class=\"lookdetail\"><a href=\"#\" onclick=\"" + escapeMarkup (script) + ";return false\">查看详情</a></div>"_s;
    return buildPage ("<div class=\"title\">" + escapeMarkup (title) + "</div><div class=\"word hide\">" + escapeMarkup (content) + "</div>" + link);
}

// Subscribes to the notices that a server, the message centre, sends to the current user. Which ones he gets depends on
// the level of his account.
void PushedNotices::subscribeForCurrentUser()
{
    // Deleting the feed ends the subscription for the former user.
    feed = nullptr;

    const int type = messageCentreType (CUserMgr::getInstance()->getUserLevel());
    const auto subscribe = [type] (JsonFeed::Callback callback) { messageCentre::subscribe (type, std::move (callback)); };
    const auto unsubscribe = [type] { messageCentre::unsubscribe (type); };
    feed = std::make_unique<JsonFeed> (subscribe, unsubscribe);

    // Only messages that bring a notice are of interest.
    feed->addCallback ([this] (const std::string& json, const std::string&)
    {
        const auto push = parsePush (json);
        const bool isNewNotice = push.kind == NodePush::set;
        if (isNewNotice)
            show (push.value);
    });
}

// Whether the user may open what the notice is about. Only articles on what moves the market are reserved for some accounts.
static bool mayUserOpen (const juce::var& notice)
{
    constexpr auto rightToMarketArticles = "10129";
    return marketArticle != readText (notice, "type")
        || Function_Mgr::getInstance()->checkPermission (rightToMarketArticles) == FunctionRight::usable;
}

// The script that opens an article in a window of its own. The last argument is required, but has no meaning.
static juce::String buildScriptForArticle (const juce::var& notice)
{
    const auto title = scriptText (readText (notice, "title"));
    const auto address = scriptText (WebPageBaseUrl.toString() + "/hot_detail/" + readText (notice, "id"));
    const juce::String widthHeightAndStyle = "900,830,1";
    return "qzClient.toPopupWindow2(" + title + "," + address + "," + widthHeightAndStyle + ",false)";
}

// A notice has a link to what it is about: an announcement by a company, an article on the market, or the live room,
// where lessons are given. This writes the script that runs when the user clicks the link.
static juce::String buildScriptOfLink (const juce::var& notice)
{
    // Scripts call functions of the program by `qzClient`. The arguments '2' and 'a' are required, but mean nothing.
    const auto type = readText (notice, "type");
    if (announcement == type)
        return "qzClient.toMessageCenter('2'," + scriptText (readText (notice, "id")) + ")";
    if (marketArticle == type)
        return buildScriptForArticle (notice);
    return "qzClient.toLiveRoom('a')";
}

// Shows a notice that has come for the user. It may remind him of an agreement that he has to sign. Any other notice,
// for instance on an article, is only shown if he may open what it is about.
void PushedNotices::show (const juce::var& notice)
{
    const auto type = readText (notice, "type");
    if (agreement == type)
        remindOfAgreement();
    else if (notice.isObject() && mayUserOpen (notice))
        slideIn (type, buildNoticeHtml (readText (notice, "title"), readText (notice, "content"), buildScriptOfLink (notice)));
}

// There is an agreement that the user has to sign. It also counts as an unread message.
void PushedNotices::remindOfAgreement()
{
    if (auto* user = CUserMgr::getInstance()->getCurrentUser())
        user->hasUnreadMessages = true;
    runCallback (onUnread);
    slideIn (juce::String (agreement) + "提示"_s, agreementHtml());
}

void PushedNotices::slideIn (const juce::String& caption, const juce::String& html)
{
    runCallback (onNotice);
    constexpr bool closesWhenUserLeaves = true;
    MessagePostDialog::getInstance()->showMessage (caption, html, closesWhenUserLeaves);
}

void PushedNotices::stop() { feed = nullptr; agreementQuestion.cancel(); }

// Asks the account server whether there is an agreement, such as a new contract, that the user hasn't signed yet.
// readAgreement() gets the answer.
void PushedNotices::checkAgreement()
{
    auto& users = *CUserMgr::getInstance();
    const auto* user = users.getCurrentUser();
    if (user == nullptr || user->phone.isEmpty())
        return;

    // If the server doesn't answer, askServer is called again later. So it has copies of all that it needs.
    const auto askServer = [token = users.getToken().toStdString(), name = user->userName.toStdString(), phone = user->phone.toStdString()]
        (JsonCallback onAnswer) { dvex::QZdata_hasAgreement (token, name, phone, std::move (onAnswer)); };
    agreementQuestion.ask (askServer);
}

void PushedNotices::readAgreement (const juce::var& answer)
{
    const bool mustUserSign = readInt (answer, "code") == 200 && readBool (answer["message"], "is_sign"); // "is_sign": there is something to sign
    if (mustUserSign)
        remindOfAgreement();
}
