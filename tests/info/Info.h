// A running exchange, the hub, and what panels tell the main content.
#pragma once

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/TradeCalendar.h"
#include "QZ_Common/UserManager.h"
#include "info/Panels.h"
#include "tests/dvex/library_support.h"
#include "tests/shell/framework/Probe.h"
#include "widgets/LookAndFeelManager.h"

class InfoTest : public testing::Test
{
protected:
    void SetUp() override
    {
        library_test::startMarket();
        CLookAndFeelMgr::getInstance();
        CustomMgr::getInstance()->load();
        registerInfoPanels (*PanelFactory::getInstance());
    }
    void TearDown() override
    {
        TradeCalendar_Mgr::deleteInstance();
        dvx_fini();
    }

    static std::unique_ptr<BaseComponent> makePanel (const juce::String& name)
    {
        auto panel = PanelFactory::getInstance()->create ({ .componentName = name });
        panel->setSize (700, 400);
        panel->setVisible (true);
        return panel;
    }
    static void reachLimit (const std::string& code)
    {
        const auto quote = library_test::parsed (library_test::control ("show " + code).output)["quote"];
        ASSERT_EQ (library_test::control ("trade " + code + " " + quote["limitUp"].toString().toStdString()).exitCode, 0);
    }

    Probe frame { PanelContext { .componentName = "MAINCOMPONENT" } };
};
