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
    const auto theirNumbers = juce::StringArray::fromTokens (version, ".", {});
    const auto ourNumbers = juce::StringArray::fromTokens (juce::String (ProgramVersion), ".", {});
    for (int i = 0; i < std::max (theirNumbers.size(), ourNumbers.size()); ++i)
    {
        const int theirNumber = theirNumbers[i].getIntValue(), ourNumber = ourNumbers[i].getIntValue();          // 0 if there are no more
        if (theirNumber != ourNumber)
            return theirNumber > ourNumber;
    }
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

// Asks the server for a newer version, and offers it to the user. If he has asked for this check, he hears of any other result, too.
void CUpgrade::checkForUpdate (bool hasUserAsked)
{
    stopTimer();                                         // of a check that was planned for later
    sendAccountRequest (versionCheck, { { "version", ProgramVersion } },
                        [self = juce::WeakReference<CUpgrade> (this), hasUserAsked] (const AccountAnswer& answer)
    {
        const bool hasNewVersion = answer.ok && isNewer (readText (answer.data, "version"));
        if (hasNewVersion)
            offerVersion (answer.data);
        else if (hasUserAsked && answer.ok)
            tellUser ("当前已是最新版本"_s, MessageIcon::success);
        else if (hasUserAsked)
            tellUser (answer.message, MessageIcon::warning);
        else if (! answer.ok && self != nullptr)
            self->tryOnceMoreLater();
    });
}

// The server couldn't be asked at the start. It is asked once more after half an hour.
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
// Logs how many newer data files the server has. The program doesn't fetch them, since they have no signature.
void logNewFiles (const juce::var& answer)
{
    const auto files = readElements (answer, "files");
    if (! files.isEmpty())
        getLogger().info ("{} newer data files on the server, not fetched", files.size());
}

void logFilesInAnswer (const CCheckDownload&, const std::string& json, const std::string&, dvex::getter_indicator)
{
    logNewFiles (readNested (parseJson (json), "data"));
}

void subscribeToNewFiles (JsonFeed::Callback callback) { dataFileUpdates::subscribe (ProgramVersion.toStdString(), std::move (callback)); }
void unsubscribeFromNewFiles() { dataFileUpdates::unsubscribe (ProgramVersion.toStdString()); }
}

// Logs when the server has newer data files.
CCheckDownload::CCheckDownload() : feed (subscribeToNewFiles, unsubscribeFromNewFiles)
{
    feed.addCallback ([] (const std::string& json, const std::string&) { logNewFiles (parsePush (json).value); });
    dataFileUpdates::get (ProgramVersion.toStdString(), toMessageThread (*this, logFilesInAnswer));
}
