// Paid indicators follow the rights of the account, also while they are on show.
#include "Chart.h"

#include "QZ_Common/AccountRequests.h"
#include "QZ_Common/FunctionRights.h"
#include "QZ_Common/Network.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "minute/MinuteView.h"
#include "tests/support/Exchange.h"
#include "tests/support/FindChild.h"

namespace
{
class IndicatorRights : public ChartTest
{
protected:
    static void TearDownTestSuite()
    {
        Function_Mgr::deleteInstance();
        CUserMgr::deleteInstance();
        ChartTest::TearDownTestSuite();
    }

    static void signIn (int level)
    {
        const auto phone = juce::String (19900000000 + level);
        const auto answered = std::make_shared<bool> (false);
        sendAccountRequest (10001, { { "username", phone }, { "password", passwordOf (phone) } }, [answered] (const AccountAnswer& answer)
        {
            *answered = answer.ok;
            changeUser (readUserRecord (answer.data, LoginType::password));
        });
        ASSERT_TRUE (waitUntil ([&] { return *answered; }));
        const auto connected = std::make_shared<bool> (false);
        connectMarketForCurrentUser ([connected] (bool isConnected) { *connected = isConnected; });
        ASSERT_TRUE (waitUntil ([&] { return *connected; }));
    }

    static int countVisiblePanes (const juce::Component& parent)
    {
        int count = 0;
        for (const auto* child : parent.getChildren())
            if (child->isVisible())
                count += dynamic_cast<const MinuteIndicatorBaseView*> (child) != nullptr ? 1 : countVisiblePanes (*child);
        return count;
    }
};
}

TEST_F (IndicatorRights, FiguresGoWithTheRight)
{
    MinuteView chart ({ .componentName = "MinuteView" });
    chart.setSize (1000, 700);
    // Chosen yesterday; the rights have not been read yet.
    chart.applyLayoutParams (juce::JSON::parse (R"({"SubChart":["FIFLOW"],"MainChart":"STZF"})"));
    chart.setStockCode ("SZ000001");
    EXPECT_EQ (countVisiblePanes (chart), 1);
    EXPECT_FALSE (chart.isBreakthroughOn());
    signIn (64);
    EXPECT_TRUE (waitUntil ([&] { return countVisiblePanes (chart) == 2 && chart.isBreakthroughOn(); }));
    EXPECT_EQ (std::ranges::count_if (getChild<SecondBlock> (chart).getChildren(), &juce::Component::isVisible), 3)
        << "title, figures and axis, but no notice over them";

    control ("right 10117=listed");
    EXPECT_TRUE (waitUntil ([&] { return countVisiblePanes (chart) == 1; }));
    EXPECT_FALSE (chart.showIndicator ("资金流入"_s));
    EXPECT_EQ (chart.getSubIndicator(), "FIFLOW") << "a refused choice changes nothing";
    control ("right 10117=usable");
    EXPECT_TRUE (waitUntil ([&] { return countVisiblePanes (chart) == 2; }));

    // One large sale takes the line of large orders to the bottom, where it stays.
    const auto quote = juce::JSON::parse (juce::String (library_test::control ("show SZ000001").output))["quote"];
    control ("trade SZ000001 " + quote["limitDown"].toString().toStdString() + " 900000000");
    control ("clock 2024-05-10 11:00:00");
    auto& pane = getChild<MinuteIndicatorBaseView> (getChild<SecondBlock> (chart));
    EXPECT_TRUE (waitUntil ([&]
    {
        const auto picture = pane.createComponentSnapshot (pane.getLocalBounds());
        return picture.getPixelAt (pane.getWidth() * 75 / 240, pane.getHeight() - 2).getSaturation() > 0.5f;
    })) << "the line at 10:45";

    chart.setStockCode ("SH000001");
    EXPECT_FALSE (chart.isBreakthroughOn()) << "not for an index";
    chart.setStockCode ("SZ000001");
    EXPECT_TRUE (chart.isBreakthroughOn());
}
