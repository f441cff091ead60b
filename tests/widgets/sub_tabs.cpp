// The strip of indicators: several texts on at once, and what it reports.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "widgets/SubTabBar.h"

namespace
{
struct Owner : BtnContent::listener
{
    void btnContentClicked (const juce::String& id) override { clicked.add (id); }
    juce::StringArray clicked;
};

void settle() { juce::MessageManager::getInstance()->runDispatchLoopUntil (20); }
}

TEST (SubTabBar, marksAndReports)
{
    Owner owner;
    BtnContent content;
    content.owner = &owner;
    juce::StringArray changes;
    content.onSelectionChanged = [&changes] (auto& selected, auto& replaced) { changes.add (selected + "<" + replaced); };
    content.setBounds (0, 0, 600, 20);
    content.setContent ({ { .id = "MACD", .text = "MACD" }, { .id = "KDJ", .text = "KDJ" }, { .id = "VOL", .text = "VOL" } }, "更多指标"_s);

    auto& bar = dynamic_cast<CTabBarComponent&> (*content.getChildComponent (0));
    content.updateToggles ({ "MACD", "VOL" });
    settle();
    bar.setCurrentIndex (0);                             // this tab is on already
    EXPECT_EQ (owner.clicked.size(), 0);

    bar.setCurrentIndex (1);
    content.updateToggles ({ "KDJ", "VOL" });            // the chart's answer
    settle();
    EXPECT_EQ (owner.clicked, juce::StringArray ("KDJ"));
    EXPECT_EQ (content.getToggledTexts(), juce::StringArray ("KDJ", "VOL"));
    EXPECT_EQ (changes, juce::StringArray ("MACD<", "VOL<", "KDJ<MACD"));
}

TEST (SubTabBar, scrollsToAnIndicatorChosenElsewhere)
{
    BtnContent content;
    content.setBounds (0, 0, 300, 20);
    std::vector<TabItem> items;
    for (int i = 0; i < 20; ++i)
        items.push_back ({ .id = juce::String (i), .text = "INDICATOR" + juce::String (i) });
    content.setContent (items);
    const auto& bar = dynamic_cast<CTabBarComponent&> (*content.getChildComponent (0));
    for (const int chosen : { 15, 3 })
    {
        EXPECT_TRUE (bar.getTabScreenBounds (chosen).isEmpty());
        content.updateToggles (juce::String (chosen));
        EXPECT_FALSE (bar.getTabScreenBounds (chosen).isEmpty());
    }
}
