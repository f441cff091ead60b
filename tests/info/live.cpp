// The live rooms of the user levels.
#include "info/LiveStudio.h"
#include "tests/info/Info.h"

using namespace library_test;

class LiveRooms : public InfoTest
{
protected:
    void TearDown() override
    {
        CUserMgr::getInstance()->signOut();
        InfoTest::TearDown();
    }
};

TEST_F (LiveRooms, EachLevelHasItsOwn)
{
    using State = LiveStateButton::State;
    auto panel = makePanel ("LiveStudio");
    auto& overlay = getChild<MengcengComponent> (*panel);
    // Level 1 comes between 32 and 64, which share a room.
    for (const auto& [level, state] : { std::pair { 16, State::notBegun }, { 32, State::uploading }, { 1, State::live },
                                        { 64, State::uploading }, { 128, State::recorded } })
    {
        CUserMgr::getInstance()->signIn ({ .userName = "user" + juce::String (level), .level = level });
        panel->onLoginChanged();
        EXPECT_FALSE (overlay.isVisible()) << "the former user's lesson";
        EXPECT_TRUE (waitUntil ([&, wanted = state] { return overlay.isVisible() && overlay.stateButton.getState() == wanted; })) << level;
        EXPECT_EQ (countRegistrations ("zbjkc"), 1) << level;
    }

    // The same user, now in a room without lessons.
    const juce::TemporaryFile nothing (".json");
    ASSERT_TRUE (nothing.getFile().replaceWithText ("{}"));
    ASSERT_EQ (control ("next zbjkc::get json=" + nothing.getFile().getFullPathName().toStdString()).exitCode, 0);
    CUserMgr::getInstance()->signIn ({ .userName = "user128", .level = 1 });
    panel->onLoginChanged();
    runMessageLoop (500);
    EXPECT_FALSE (overlay.isVisible());
}
