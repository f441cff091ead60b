#include "Shell.h"

#include <dvex/lifecycle.h>

#include "QZ_Common/Activities.h"
#include "QZ_Common/AppConfig.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "formula/FormulaStore.h"
#include "shell/MenuProperty.h"
#include "shell/NavigationData.h"
#include "shell/Panels.h"
#include "widgets/Images.h"
#include "widgets/LookAndFeelManager.h"

namespace
{
// Shows the security that it is told.
class Following final : public Probe
{
public:
    using Probe::Probe;

    void handleMessage (const juce::Message& message) override
    {
        Probe::handleMessage (message);
        if (commandValid && lastCommand.getNumber() == 200)
            params.code = lastCommand.getText ("Code");
    }

    juce::String getStockCode() const override { return params.code; }
};

std::unique_ptr<BaseComponent> makeFollowing (const PanelContext& context) { return std::make_unique<Following> (context); }

class RunFolder final : public testing::Environment
{
public:
    void SetUp() override
    {
        juce::ChildProcess build;
        build.start (juce::StringArray { "cmake", "-DFROM=" DATA_FOLDER, "-DTO=" + fileInRunFolder ({}).getFullPathName(),
                                         "-P", DATA_FOLDER "/lay_out.cmake" });
        build.readAllProcessOutput();
        fileInRunFolder ("dvex.ini").replaceWithText ("[market]\nstart=2024-05-10 10:30:00\n[net]\ndelay=1-3\n[ctl]\non=1\n");
        dvx_init ("");

        auto& factory = *PanelFactory::getInstance();
        registerPanels (factory);
        for (const auto& [kind, entry] : std::map (factory.getKinds()))
            factory.add (kind, makeFollowing, entry.wholeNameOnly);
        factory.add ("Probe", makeFollowing);
        registerShellPanels (factory);                   // panels that hold others stay what they are
    }

    void TearDown() override
    {
        CPageMgr::deleteInstance();
        CBuriedPointMgr::deleteInstance();
        CFormulaMgr::deleteInstance();
        CComponentMgr::deleteInstance();
        PanelFactory::deleteInstance();
        MenuPropery::deleteInstance();
        CNavigationData::deleteInstance();
        CustomMgr::deleteInstance();
        QZEvent_Mgr::deleteInstance();
        Function_Mgr::deleteInstance();
        TradeCalendar_Mgr::deleteInstance();
        CUserMgr::deleteInstance();
        AppConfig::deleteInstance();
        CLookAndFeelMgr::deleteInstance();
        Image_Mgr::deleteInstance();
        dvx_fini();
    }
};

const auto* const runFolder = testing::AddGlobalTestEnvironment (new RunFolder);
}

void giveRights (const juce::StringArray& codes, bool usable)
{
    juce::StringArray entries;
    for (const auto& code : codes)
        entries.add ("{\"code\":\"" + code + "\",\"name\":\"x\",\"ptype\":0,\"pfrom\":1,\"disabled\":" + (usable ? "false" : "true") + "}");
    fileInRunFolder ("rights.json").replaceWithText ("{\"code\":200,\"data\":[" + entries.joinIntoString (",") + "]}");
    control ("next dvex::QZdata_getPermission json=rights.json");

    bool arrived = false;
    auto& rights = *Function_Mgr::getInstance();
    const int callback = rights.addCallback ([&] { arrived = true; });
    rights.requestPermission();
    EXPECT_TRUE (waitUntil ([&] { return arrived; }));
    rights.removeCallback (callback);
}
