#include "Web.h"

#include <dvex/lifecycle.h>

#include "K_Chart/series/HistoryBars.h"
#include "QZ_Common/Activities.h"
#include "QZ_Common/Analytics.h"
#include "QZ_Common/AppConfig.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "web/BrowserPool.h"
#include "web/Notices.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
class RunFolder final : public testing::Environment
{
public:
    void SetUp() override
    {
        const auto program = platform::runFolder().getSiblingFile ("Tarnwick/QZ_Browser");
        program.createSymbolicLink (fileInRunFolder ("QZ_Browser"), true);
        for (const auto* folder : { "Page", "system" })
            juce::File (DATA_FOLDER).getChildFile (folder).copyDirectoryTo (fileInRunFolder (folder));
        program.getSiblingFile ("market/www").copyDirectoryTo (fileInRunFolder ("market/www"));
        fileInRunFolder ("dvex.ini").replaceWithText ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=1-3\n[ctl]\non=1\n");
        dvx_init ("");
        CLookAndFeelMgr::getInstance();
    }

    void TearDown() override
    {
        MessagePostDialog::deleteInstance();
        WebDialog::deleteInstance();
        CLiveWindow::deleteInstance();
        CVideoWindow::deleteInstance();
        CWebComponentMgr::deleteInstance();
        CComponentMgr::deleteInstance();
        PanelFactory::deleteInstance();
        CK_HistoryDataMgr::deleteInstance();
        QZBuriedMgr::deleteInstance();
        QZEvent_Mgr::deleteInstance();
        TradeCalendar_Mgr::deleteInstance();
        CustomMgr::deleteInstance();
        Function_Mgr::deleteInstance();
        CUserMgr::deleteInstance();
        AppConfig::deleteInstance();
        Analytics::deleteInstance();
        CLookAndFeelMgr::deleteInstance();
        Image_Mgr::deleteInstance();
        dvx_fini();
    }
};

const auto* const runFolder = testing::AddGlobalTestEnvironment (std::make_unique<RunFolder>().release());       // which owns it
}

void writeWebPage (const juce::String& path, const juce::String& script)
{
    const auto file = fileInRunFolder ("market/www/" + path);
    file.create();
    file.replaceWithText ("<!DOCTYPE html><meta charset=utf-8><body><script>" + script + "</script>");
}

void signInUser()
{
    CUserMgr::getInstance()->signIn ({ .userName = "demo", .userId = "10016", .token = "secret-token",
                                       .loginType = LoginType::password, .level = 16 });
}

ShownBrowser::ShownBrowser()
{
    static uint32_t nextId = 300000;
    browser = std::make_unique<CCefBrowser> (nextId += 10);
    browser->listener = this;
    window.setSize (600, 400);
    window.addAndMakeVisible (*browser);
    browser->setSize (600, 400);
    window.addToDesktop (0);
    window.setVisible (true);
}

ShownBrowser::~ShownBrowser()
{
    browser = nullptr;
    runMessageLoop (20);
}
