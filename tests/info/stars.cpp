// The hot-spot chart.
#include "constants/Blocks.h"
#include "info/StarsView.h"
#include "tests/info/Info.h"
#include "tests/widgets/Mouse.h"

using namespace library_test;

class HotSpots : public InfoTest
{
protected:
    void show (const char* block, const char* code, int64_t time = 0)
    {
        CComponentMgr::getInstance()->postToComponent (ComponentCommand (200).from ("BlockList").to ("StarsGraph")
                                                           .set ("BlockPath", block).set ("Code", code)
                                                           .set ("Time", static_cast<juce::int64> (time)));
    }
    const char* concepts = ConceptsBlock.utf8();
};

TEST (HotSpotAxes, Ticks)
{
    CStarsYCoord strength;
    strength.setSize (70, 350);
    const auto texts = [&] (double highest, double lowest)
    {
        strength.setRange (highest, lowest);
        juce::StringArray list;
        for (const auto& tick : strength.getTicks())
            list.add (strength.getTickText (tick));
        return list.joinIntoString (" ");
    };
    EXPECT_EQ (texts (2, -3), "-3.00% -1.50% 0 1.50% 3.00%");
    EXPECT_EQ (texts (0.005, 0.001), "-10.00% -5.00% 0 5.00% 10.00%");
    EXPECT_EQ (texts (0.3, -0.4), "-0.40% 0 0.40%");
    EXPECT_NEAR (strength.valueToY (0), strength.getZeroY(), 1);

    CStarsXCoord force;
    force.setSize (600, 40);
    for (const auto& [highest, lowest, count] : { std::tuple { 0.0, 0.0, 1 }, { 0.0025, 0.001, 2 }, { 0.02, 0.0, 6 } })
    {
        force.setRange (highest, lowest);
        EXPECT_EQ (static_cast<int> (force.getTicks().size()), count) << highest;
        EXPECT_EQ (force.valueToX (highest), force.getTicks().back().pixel) << highest;
    }
}

TEST_F (HotSpots, TheHighestBubbleIsTheStrongestSectorAndAClickAsksForIt)
{
    auto panel = makePanel ("StarsGraph");
    auto& plot = getChild<CStarsMainBlock> (*panel);
    v1::stBlock list;
    ASSERT_TRUE (v1::QZdata_GetBlockInfo (concepts, list));
    const Received<IBlockSort::SortEntity> best;
    IBlockSort::get_once ({ .blockId = concepts, .count = 1 },
                          [best] (const auto& answer, Status) { best.add (IBlockSort::to_entity (answer).at (0)); });
    ASSERT_TRUE (best.waitFor (1));
    const juce::String code = best.items()[0].code;

    show (concepts, code.toRawUTF8());
    ASSERT_TRUE (waitUntil ([&] { return plot.findBubble (code) != nullptr; }));
    const auto* bubble = plot.findBubble (code);
    int higher = 0;
    for (const auto& member : list.members)
        if (const auto* other = plot.findBubble (member))
            higher += other->centre.y < bubble->centre.y - 2;
    EXPECT_EQ (higher, 0);
    EXPECT_EQ (plot.bubbleAt (bubble->centre), bubble);
    click (plot, bubble->centre);
    ASSERT_TRUE (waitUntil ([&] { return ! frame.commands.empty() && frame.commands.back().getNumber() == 402; }));
    EXPECT_EQ (frame.commands.back().getText ("BlockPath"), code);
}

TEST_F (HotSpots, AFailedFirstAnswerIsFollowedByAnother)
{
    CStarsData data;
    control ("next IBlockSort::get_once fail");
    data.setBlock (concepts, {});
    EXPECT_TRUE (waitUntil ([&] { return ! data.getValues().empty(); }));
}

TEST_F (HotSpots, ALateAnswerOfAnotherDayIsDropped)
{
    CStarsData data;
    control ("next hisdyna::getDynaWithBlockId delay=1500");
    data.setBlock (concepts, "2024-05-07");
    data.setBlock (concepts, "2024-05-08");
    ASSERT_TRUE (waitUntil ([&] { return ! data.getValues().empty(); }));
    const auto values = data.getValues();
    runMessageLoop (1800);
    EXPECT_EQ (data.getValues().begin()->second.strength, values.begin()->second.strength);

    // A failure leaves the bubbles, and a finished day isn't asked for again.
    control ("next IBlockSort::get_once fail times=2");
    control ("next hisdyna::getDynaWithBlockId fail");
    data.refresh();
    runMessageLoop (200);
    EXPECT_FALSE (data.getValues().empty());
}

TEST_F (HotSpots, BubblesOfAnotherDayGoAsSoonAsOneIsChosen)
{
    CStarsData data;
    data.setBlock (concepts, {});
    ASSERT_TRUE (waitUntil ([&] { return ! data.getValues().empty(); }));
    control ("next hisdyna::getDynaWithBlockId fail");
    data.setBlock (concepts, "2024-05-08");
    EXPECT_TRUE (data.getValues().empty());
    EXPECT_TRUE (waitUntil ([&] { return ! data.getValues().empty(); })) << "a question that failed repeats itself";
}
