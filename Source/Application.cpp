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
void loadSkin() { CLookAndFeelMgr::getInstance(); }

// "1.6.6.166, commit 3f2a9c10", for the log and for crash records.
juce::String describeBuild()
{
    const juce::String commit (ProgramCommit);
    return juce::String (ProgramVersion) + (commit.isEmpty() ? juce::String() : ", commit " + commit);
}

// Starts the log with the level that the settings name. Until somebody changes the settings, there is no log.
void startLog()
{
    auto& config = *AppConfig::getInstance();
    const auto levelName = config.getValue ("log_level").toString();
    if (levelName.isEmpty())
        config.setValue ("log_level", "off");

    const juce::StringArray levelNames { "trace", "debug", "info", "warn", "err", "critical" };  // in the order of their numbers
    const int level = levelNames.indexOf (levelName);
    if (level < 0)
        return;                                          // "off"
    createLogger ("log_name", platform::fileInRunFolder ("logs/daily.txt"), level);

    getLogger().log (getLogger().level(), "version {}", describeBuild().toStdString());          // at the lowest level that is written
}

// The program and the computer, as usage records name them.
Analytics::Properties describeInstallation()
{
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
    properties.set ("$device_id", CUserMgr::getInstance()->getDeviceId());
    return properties;
}

// From now on the program records which pages the user opens, and sends this to the collection server, if there is one.
void startUsageRecords()
{
    auto& analytics = *Analytics::getInstance();
    analytics.start ({ .queueFile = platform::fileInRunFolder ("UserCustom/sensor.temp"), .address = getAnalyticsUrl(),
                       .distinctId = CUserMgr::getInstance()->getDeviceId() });
    analytics.registerProperties (describeInstallation());
    analytics.track ("$AppStart", { { "$is_first_time", false }, { "resume_from_background", false }, { "$screen_name", "" }, { "$title", "" } });
    UsageRecords::getInstance()->start();                // sends how long each page was used
}

// Reads all formulas from their files. Before that, the formula store gets the lists of the program's own indicators and their groups.
void loadFormulas()
{
    std::vector<FormulaIdRecord> indicators;
    for (const auto& row : SpecialIndicators)
        indicators.push_back ({ row.id.toStdString(), row.name.toStdString(), row.hidden, row.levels, row.extraLevels });

    std::map<std::string, std::vector<std::string>> groups;
    for (const auto& group : SpecialIndicatorGroups)
        for (const auto formula : group.formulas)
            groups[group.name.toStdString()].push_back (formula.toStdString());

    auto& store = *CFormulaMgr::getInstance();
    store.setFormulaIdRecords (std::move (indicators));
    store.setGroupCatalogue (std::move (groups));
    store.loadFormulas();
}

// Lets the search field find shortcuts by their code, such as "03", and by their name, such as 上证指数走势.
void makeShortcutsSearchable()
{
    std::vector<std::string> codes, names;
    for (const auto& shortcut : FunctionKeys)
    {
        codes.push_back (shortcut.code.toStdString());
        names.push_back (shortcut.name.toStdString());
    }
    v1::QZdata_updateFunctionKeyInfo (codes, names, FunctionKeyKind);
}

// Another copy of the program runs already. Asks the user whether to end that copy. False: the other copy goes on running.
bool askToEndOtherCopy()
{
    loadSkin();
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

// If another copy of the program is running already, the user decides which one goes on. If it is the other one, initialise quits this one.
bool TarnwickApplication::moreThanOneInstanceAllowed()
{
    desktopWindows = std::make_unique<platform::DesktopWindows>();
    platform::setScaleOfWindows (MainWindow::smallestWidth, MainWindow::smallestHeight);         // before the question opens the first window
    mustQuit = platform::isAnotherInstanceRunning() && ! askToEndOtherCopy();

    // With false, the toolkit would also take another installation for a copy of this program, and end this one.
    return true;
}

void TarnwickApplication::initialise (const juce::String& commandLine)
{
    if (mustQuit)
        return quit();
    quitRequests = std::make_unique<platform::QuitRequests> (platform::quitProgram);
    inputMethod = std::make_unique<platform::InputMethod>();

    if (commandLine.contains ("--widgets"))
    {
        loadSkin();
        widgetsDemo = makeWidgetsDemo();
        return;
    }

    haveServicesStarted = true;
    startServices();
    firstSignInCallback = subscribeToSignIns ([this] (bool) { signedIn(); });
    loginDialog = showLoginDialog ({ .source = "登录对话框"_s }, *this);
    CUpgrade::getInstance()->checkForUpdate();
}

// Starts the parts of the program that work before a user has signed in.
void TarnwickApplication::startServices()
{
    // From now on, each crash leaves a record that names the version. The last part of the version is the build number.
    const int buildNumber = juce::String (ProgramVersion).fromLastOccurrenceOf (".", false, false).getIntValue();
    platform::installCrashRecord (buildNumber, describeBuild());
    startLog();

    // Start the library with the data of the stock market. The empty text means that its settings are in dvex.ini.
    dvx_init ("");

    // If there are newer versions of the program's data files, this notes them in the log.
    resourceCheck = std::make_unique<CCheckDownload>();

    // The skin has the colours and pictures of the windows.
    loadSkin();
    desktopWindows->setIcon (findPicture (productPicture));
    startUsageRecords();

    // Formulas calculate what charts show beside the prices. Panels are the parts of which the program's pages consist.
    loadFormulas();
    registerPanels (*PanelFactory::getInstance());

    // When the user changes to another network, the program has to end, and calls postLogout() for this. If he has
    // chosen to be signed in automatically at each start, he is signed in at the next start, too.
    constexpr bool endAutoLogin = false;
    setQuitFunction ([] { postLogout (endAutoLogin); });

    // While the computer sleeps, the connections to the servers are lost. These functions make new ones.
    sleepWatch = std::make_unique<platform::SleepWatch> ([this] { suspended(); }, [this] { resumed(); });
}

// The user has signed in for the first time since the start: the main window opens. The main window itself handles all later sign-ins.
void TarnwickApplication::signedIn()
{
    firstSignInCallback.reset();
    loginDialog = nullptr;
    CUserMgr::getInstance()->saveUserList();
    makeShortcutsSearchable();
    mainWindow = std::make_unique<MainWindow> (getApplicationName());
    mainWindow->getContent().grabKeyboardFocus();
}

// The computer has slept, so the servers have given up the connections. They are dropped here, too, and resumed() connects anew.
void TarnwickApplication::suspended() { ClearGrpc(); }

// The computer is awake again: the main window connects to the market data, and then brings its page up to date.
void TarnwickApplication::resumed()
{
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
