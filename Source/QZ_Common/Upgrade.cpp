#include "QZ_Common/Upgrade.h"

#include <dvex/pzgx.h>

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Platform.h"
#include "constants/Product.h"
#include "widgets/Dialogs.h"

JUCE_IMPLEMENT_SINGLETON (CUpgrade)

namespace
{
constexpr int versionCheck = 10021, retryAfter = 30 * 60 * 1000;

bool isNewer (const juce::String& version)
{
    const auto theirs = juce::StringArray::fromTokens (version, ".", {}), ours = juce::StringArray::fromTokens (juce::String (ProgramVersion), ".", {});
    for (int i = 0; i < std::max (theirs.size(), ours.size()); ++i)
        if (const int difference = theirs[i].getIntValue() - ours[i].getIntValue(); difference != 0)
            return difference > 0;
    return false;
}

// No updater is shipped: the user gets the new version from the download page.
void offerVersion (const juce::var& data)
{
    const auto address = readText (data, "url");
    const int answer = showMessageComponentDialog ({ .title = "检查更新"_s, .heading = "发现新版本 "_s + readText (data, "version"),
                                                     .message = readText (data, "note"), .okText = "立即更新"_s, .cancelText = "稍后"_s });
    if (answer == dialogOk && ! (address.startsWithIgnoreCase ("https://") && openInBrowser (address)))
        showWarningTip ("无法打开下载页面"_s);
}
}

CUpgrade::~CUpgrade() { clearSingletonInstance(); }

void CUpgrade::checkForUpdate (bool showResult, std::function<void()> onFinished)
{
    stopTimer();
    sendAccountRequest (versionCheck, { { "version", ProgramVersion } },
                        [weak = juce::WeakReference<CUpgrade> (this), showResult, onFinished] (const AccountAnswer& answer)
    {
        // The dialogs are modal: afterwards this object may be gone.
        if (answer.ok && isNewer (readText (answer.data, "version")))
            offerVersion (answer.data);
        else if (showResult && answer.ok)
            showOkTip ("当前已是最新版本"_s);
        else if (showResult)
            showWarningTip ("检查更新失败，请稍后重试"_s);
        else if (! answer.ok && weak != nullptr && ! std::exchange (weak->retried, true))
            weak->startTimer (retryAfter);

        if (onFinished)
            onFinished();
    });
}

void CUpgrade::timerCallback() { checkForUpdate(); }

//======================================================================================================================
namespace
{
void logNewFiles (const juce::var& state)
{
    const auto files = readElements (state, "files");
    if (! files.isEmpty())
        getLogger().info ("{} newer data files on the server, not fetched", files.size());
}
}

CCheckDownload::CCheckDownload()
    : feed ([] (auto callback) { pzgx::subscribe (ProgramVersion.toStdString(), callback); }, [] { pzgx::unsubscribe (ProgramVersion.toStdString()); })
{
    feed.addCallback ([] (const std::string& json, const std::string&) { logNewFiles (parseJson (parseNode (json).content)); });
    pzgx::get (ProgramVersion.toStdString(), toMessageThread (*this, [] (auto&, const std::string& json, auto&...) { logNewFiles (readNested (parseJson (json), "data")); }));
}
