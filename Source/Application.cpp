#include "Application.h"

#include <dvex/dvex.h>

#include "K_Chart/drawing/DrawTools.h"
#include "K_Chart/drawing/LineStore.h"
#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/Activities.h"
#include "QZ_Common/Analytics.h"
#include "QZ_Common/AppConfig.h"
#include "QZ_Common/Channel.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/PinYinTable.h"
#include "QZ_Common/Platform.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "RankList/ColumnTitles.h"
#include "RankList/RecentBrowse.h"
#include "constants/Formulas.h"
#include "constants/FunctionKeys.h"
#include "constants/Product.h"
#include "constants/Servers.h"
#include "formula/FormulaStore.h"
#include "mystock/Panels.h"
#include "platform/crash_record/CrashRecord.h"
#include "platform/desktop_windows/Screens.h"
#include "platform/paths/Paths.h"
#include "platform/quit/Quit.h"
#include "remote/Panels.h"
#include "shell/AudioPlay.h"
#include "shell/MenuProperty.h"
#include "shell/NavigationData.h"
#include "shell/NetworkDialogs.h"
#include "shell/PageManager.h"
#include "shell/Panels.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/PanelFactory.h"
#include "web/BrowserPool.h"
#include "web/Notices.h"
#include "widgets/Bubble.h"
#include "widgets/Dialogs.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeelManager.h"
#include "widgets/Pictures.h"
#include "widgets/demo/WidgetsDemo.h"

namespace
{
// "1.6.6.166, commit 3f2a9c10", for the log and for crash records.
juce::String describeBuild()
{
    const juce::String commit (ProgramCommit);
    return juce::String (ProgramVersion) + (commit.isEmpty() ? juce::String() : ", commit " + commit);
}

// The settings say from which level on messages are written. Until somebody changes them, there is no log.
void startLog()
{
    constexpr std::array levels { "trace", "debug", "info", "warn", "err", "critical" };         // in the order of their numbers

    auto& config = *AppConfig::getInstance();
    const auto name = config.getValue ("log_level").toString();
    if (name.isEmpty())
        config.setValue ("log_level", "off");

    // "off" isn't among these names, so its number is the one after the last. createLogger knows it as "off".
    const auto level = std::find_if (levels.begin(), levels.end(), [&] (const char* known) { return name == known; }) - levels.begin();
    createLogger ("log_name", platform::fileInRunFolder ("logs/daily.txt"), (int) level);

    const auto lowestWrittenLevel = getLogger().level();
    getLogger().log (lowestWrittenLevel, "version {}", describeBuild().toStdString());
}

// Records which pages are used, with the computer and the version of the program, and sends that to the collection server, if there is one.
void startUsageRecords()
{
    auto& analytics = *Analytics::getInstance();
    const auto deviceId = CUserMgr::getInstance()->getDeviceId();
    analytics.start ({ .queue = platform::fileInRunFolder ("UserCustom/sensor.temp"), .address = getAnalyticsUrl(), .distinctId = deviceId });

    Analytics::Properties properties;
    properties.set ("all_platform_type", "PC");
    properties.set ("app_name", juce::String (ProductDisplayName));
    properties.set ("all_channel", readChannel().id);
    properties.set ("$app_version", juce::String (ProgramVersion));
    properties.set ("$os", getOSVersionName());
    properties.set ("$os_version", getOSVersionName());
    if (const auto* display = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay())
    {
        properties.set ("$screen_width", display->totalArea.getWidth());
        properties.set ("$screen_height", display->totalArea.getHeight());
    }
    properties.set ("$device_id", deviceId);
    analytics.registerProperties (properties);

    Analytics::Properties start;
    start.set ("$is_first_time", false);
    start.set ("resume_from_background", false);
    start.set ("$screen_name", "");
    start.set ("$title", "");
    analytics.track ("$AppStart", start);

    UsageRecords::getInstance()->start();                // sends how long each page was used
}

// Reads all formulas from their files. The store needs the lists of the program's own indicators, and of the groups of these, before that.
void loadFormulas()
{
    std::vector<FormulaIdRecord> records;
    for (const auto& row : SpecialIndicators)
        records.push_back ({ row.id.toStdString(), row.name.toStdString(), row.hidden, row.levels, row.extraLevels });

    std::map<std::string, std::vector<std::string>> groups;
    for (const auto& group : SpecialIndicatorGroups)
        for (const auto formula : group.formulas)
            groups[group.name.toStdString()].push_back (formula.toStdString());

    auto& store = *CFormulaMgr::getInstance();
    store.setFormulaIdRecords (std::move (records));
    store.setGroupCatalogue (std::move (groups));
    store.loadFormulas();
}

// The search field finds shortcuts, such as "03" for 上证指数走势, by their codes and names.
void giveFunctionKeysToSearch()
{
    std::vector<std::string> codes, names;
    for (const auto& key : FunctionKeys)
    {
        codes.push_back (key.code.toStdString());
        names.push_back (key.name.toStdString());
    }
    v1::QZdata_updateFunctionKeyInfo (codes, names, FunctionKeyKind);
}

// Another copy of the program runs already. If the user wants this one in its place, the other one is ended. False: it goes on running.
bool replaceRunningCopy()
{
    const bool wantsRestart = showMessageComponentDialog ({ .heading = "程序已经运行，确定重新启动吗？"_s, .textHeight = 22.0f }) == dialogOk;
    if (! wantsRestart)
        return false;
    if (platform::terminateOtherInstances())
        return true;
    showMessageComponentDialog ({ .heading = "程序由其他用户打开，请先在那里退出"_s, .textHeight = 18.0f });
    return false;
}
}

const juce::String TarnwickApplication::getApplicationName() { return ProductWindowTitle; }
const juce::String TarnwickApplication::getApplicationVersion() { return ProgramVersion; }

// The toolkit would also refuse to start beside another installation of the program. So we look for other copies here, and always answer true.
bool TarnwickApplication::moreThanOneInstanceAllowed()
{
    desktopWindows = std::make_unique<platform::DesktopWindows>();               // before the first window, which may be the question below
    platform::followTextSize (MainWindow::smallestWidth, MainWindow::smallestHeight);        // of the desktop, as far as the window still has room
    if (platform::isAnotherInstanceRunning())
    {
        CLookAndFeelMgr::getInstance();                  // makes the skin that each window needs
        isOtherCopyKept = ! replaceRunningCopy();
    }
    return true;
}

// Starts the program, up to the login window. The main window opens once somebody has signed in.
void TarnwickApplication::initialise (const juce::String& commandLine)
{
    if (isOtherCopyKept)
        return quit();

    // When the desktop session ends, or another copy takes over, the program ends in good order.
    quitRequests = std::make_unique<platform::QuitRequests> (platform::quitProgram);
    inputMethod = std::make_unique<platform::InputMethod>();

    // For developers: a window with all buttons, tables and other widgets in place of the program.
    if (commandLine.contains ("--widgets"))
    {
        CLookAndFeelMgr::getInstance();                  // makes the skin
        widgetsDemo = makeWidgetsDemo();
        return;
    }

    haveServicesStarted = true;
    startServices();
    firstSignIn = subscribeToSignIns ([this] (bool) { signedIn(); });
    loginDialog = showLoginDialog ({ .source = "登录对话框"_s }, *this);
    CUpgrade::getInstance()->checkForUpdate();
}

// Everything that works without a user. The login window comes after that.
void TarnwickApplication::startServices()
{
    const int buildNumber = juce::String (ProgramVersion).fromLastOccurrenceOf (".", false, false).getIntValue();
    platform::installCrashRecord (buildNumber, describeBuild());
    startLog();
    dvx_init ("");                                       // the market data library, with the settings in dvex.ini
    resourceCheck = std::make_unique<CCheckDownload>();
    CLookAndFeelMgr::getInstance();                      // makes the skin
    desktopWindows->setIcon (findPicture (productPicture));
    startUsageRecords();
    loadFormulas();
    registerPanels (*PanelFactory::getInstance());
    setQuitFunction ([] { postLogout (false); });        // false: the next start may sign the user in by itself
    sleepWatch = std::make_unique<platform::SleepWatch> ([this] { suspended(); }, [this] { resumed(); });
}

// Called for the first sign-in after the start. The main window opens then, and handles later ones itself.
void TarnwickApplication::signedIn()
{
    firstSignIn.reset();
    loginDialog = nullptr;
    CUserMgr::getInstance()->saveUserList();
    giveFunctionKeysToSearch();
    openMainWindow();
}

void TarnwickApplication::openMainWindow()
{
    mainWindow = std::make_unique<MainWindow> (getApplicationName());
    if (mainWindow->isVisible())
        mainWindow->getContent().grabKeyboardFocus();
}

// The computer has slept, and its connections to the servers are dead. They are dropped here, and resumed() makes new ones.
void TarnwickApplication::suspended()
{
    if (isSuspended)
        return;
    isSuspended = true;
    ClearGrpc();
}

// The computer is awake again: the main window connects anew, then brings its page up to date.
void TarnwickApplication::resumed()
{
    if (! isSuspended)
        return;
    isSuspended = false;
    if (mainWindow != nullptr)
        mainWindow->getContent().waitForConnection();
}

// The toolkit calls this at the end. Each object goes before those that it uses.
void TarnwickApplication::shutdown()
{
    endRemoteSessions();
    juce::ModalComponentManager::deleteInstance();       // and with it open menus
    loginDialog = nullptr;
    widgetsDemo = nullptr;
    mainWindow = nullptr;                                // and with it every page
    sleepWatch = nullptr;
    resourceCheck = nullptr;

    closeWatchLists();
    MessagePostDialog::deleteInstance();
    WebDialog::deleteInstance();
    CLiveWindow::deleteInstance();
    CVideoWindow::deleteInstance();
    CWebComponentMgr::deleteInstance();                  // and with it the browser hosts

    CBuriedPointMgr::deleteInstance();
    CK_HistoryDataMgr::deleteInstance();
    CDrawLineTools::deleteInstance();
    LineOptionMgr::deleteInstance();
    CAudioPlay::deleteInstance();
    CFormulaMgr::deleteInstance();
    CQuotationTitleMgr::deleteInstance();
    CRecentBrowseDataMgr::deleteInstance();
    PinYinTable::deleteInstance();
    CPageMgr::deleteInstance();
    CComponentMgr::deleteInstance();
    PanelFactory::deleteInstance();
    SystemMenu::deleteInstance();
    CNavigationData::deleteInstance();
    hideBubble();
    if (haveServicesStarted)
        CUserMgr::getInstance()->saveLastExitTime();
    UsageRecords::deleteInstance();
    UserSettings::deleteInstance();
    CUpgrade::deleteInstance();
    CUserMgr::deleteInstance();
    Activities::deleteInstance();
    Function_Mgr::deleteInstance();
    TradeCalendar_Mgr::deleteInstance();
    AppConfig::deleteInstance();                         // saves itself
    Analytics::deleteInstance();
    CLookAndFeelMgr::deleteInstance();
    Image_Mgr::deleteInstance();
    saveUnsavedFiles();

    if (haveServicesStarted)
        dvx_fini();
    inputMethod = nullptr;
    desktopWindows = nullptr;
    quitRequests = nullptr;
}
