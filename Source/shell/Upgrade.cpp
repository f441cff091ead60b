#include "shell/Upgrade.h"

#include <dvex/pzgx.h>

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Platform.h"
#include "constants/Product.h"
#include "widgets/Fonts.h"
#include "widgets/MessagePanels.h"

JUCE_IMPLEMENT_SINGLETON (CUpgrade)

namespace
{
constexpr int versionCheck = 10021;                      // number of the request
constexpr int pauseBeforeRetry = 30 * 60 * 1000;         // milliseconds

// Whether this version, such as "1.6.10.2", is newer than the running program. The first number that differs decides.
bool isNewer (const juce::String& version)
{
    const auto theirNumbers = juce::StringArray::fromTokens (version, ".", {}),
               ourNumbers = juce::StringArray::fromTokens (juce::String (ProgramVersion), ".", {});
    for (int i = 0; i < std::max (theirNumbers.size(), ourNumbers.size()); ++i)
        if (const int difference = theirNumbers[i].getIntValue() - ourNumbers[i].getIntValue(); difference != 0)
            return difference > 0;
    return false;
}

class NewVersionPanel final : public CBaseMessageComponent
{
public:
    NewVersionPanel (const juce::String& version, const juce::String& notes) : CBaseMessageComponent (PanelButtons::okAndCancel)
    {
        setOkText ("立即更新"_s);
        setCancelText ("稍后"_s);

        heading.setText ("发现新版本 "_s + version, juce::dontSendNotification);
        heading.setFont (makeYaHeiFont (20.0f));
        heading.setColour (juce::Label::textColourId, juce::Colour (0xff333333));
        addAndMakeVisible (heading);

        text.setMultiLine (true);
        text.setReadOnly (true);
        text.setCaretVisible (false);
        text.setWantsKeyboardFocus (false);              // Return is for the buttons
        text.setFont (makeYaHeiFont (16.0f));
        for (int id : { juce::TextEditor::backgroundColourId, juce::TextEditor::outlineColourId, juce::TextEditor::focusedOutlineColourId })
            text.setColour (id, juce::Colours::transparentBlack);
        text.setColour (juce::TextEditor::textColourId, juce::Colour (0xff666666));
        text.setText (notes);
        addAndMakeVisible (text);
        setSize (420, 260);
    }

    void resized() override
    {
        CBaseMessageComponent::resized();
        ok.setBounds (ok.getBounds().withLeft (ok.getX() - 30));                 // its text is longer than the usual "确定"
        auto area = getLocalBounds().reduced (26, 16).withTrimmedBottom (40);
        heading.setBounds (area.removeFromTop (36));
        text.setBounds (area);
    }

private:
    juce::Label heading;
    juce::TextEditor text;
};

void tellUser (const juce::String& message, MessageIcon icon)
{
    MsgComponent panel ({ .message = message, .icon = icon });
    runDialogThatOpensByItself (panel, "提示"_s);
}

// Tells the user of a new version. The program doesn't install it itself: the browser opens the page from which he can download it.
void offerVersion (const juce::var& data)
{
    NewVersionPanel panel (readText (data, "version"), readText (data, "note"));
    const bool wantsUpdate = runDialogThatOpensByItself (panel, "检查更新"_s) == dialogOk;
    if (! wantsUpdate)
        return;
    const auto address = readText (data, "url");
    const bool hasPageOpened = address.startsWithIgnoreCase ("https://") && openInBrowser (address);
    if (! hasPageOpened)
        showWarningTip ("无法打开下载页面"_s);
}
}

CUpgrade::~CUpgrade() { clearSingletonInstance(); }

// Asks the server for the newest version. If the user has asked for that himself (showResult), he also hears that there is none, or a failure.
void CUpgrade::checkForUpdate (bool showResult, std::function<void()> onFinished)
{
    stopTimer();
    sendAccountRequest (versionCheck, { { "version", ProgramVersion } },
                        [weak = juce::WeakReference<CUpgrade> (this), showResult, onFinished] (const AccountAnswer& answer)
    {
        if (answer.ok && isNewer (readText (answer.data, "version")))
            offerVersion (answer.data);
        else if (showResult && answer.ok)
            tellUser ("当前已是最新版本"_s, MessageIcon::success);
        else if (showResult)
            tellUser (answer.message, MessageIcon::warning);
        else if (! answer.ok && weak != nullptr)
            weak->tryOnceMoreLater();

        if (onFinished)
            onFinished();
    });
}

// The server couldn't be asked at the start. It is asked once more after half an hour, and then no more.
void CUpgrade::tryOnceMoreLater()
{
    if (hasTriedOnceMore)
        return;
    hasTriedOnceMore = true;
    startTimer (pauseBeforeRetry);
}

void CUpgrade::timerCallback() { checkForUpdate(); }

//======================================================================================================================
namespace
{
// The server has newer data files than this installation. They aren't fetched, since nobody has signed them.
void logNewFiles (const juce::var& state)
{
    const auto files = readElements (state, "files");
    if (! files.isEmpty())
        getLogger().info ("{} newer data files on the server, not fetched", files.size());
}
}

CCheckDownload::CCheckDownload()
    : feed ([] (auto callback) { dataFileUpdates::subscribe (ProgramVersion.toStdString(), callback); },
            [] { dataFileUpdates::unsubscribe (ProgramVersion.toStdString()); })
{
    feed.addCallback ([] (const std::string& json, const std::string&) { logNewFiles (parsePush (json).value); });
    dataFileUpdates::get (ProgramVersion.toStdString(), toMessageThread (*this, [] (auto&, const std::string& json, auto&...)
    {
        logNewFiles (readNested (parseJson (json), "data"));
    }));
}
