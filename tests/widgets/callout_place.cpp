#include <gtest/gtest.h>

#include "tests/support/MessageLoop.h"
#include "widgets/Calendar.h"
#include "widgets/CallOutBox.h"

namespace
{
struct Room : juce::Component                            // the box is its child, so that no display is needed
{
    Room() { setSize (1000, 700); }

    juce::Component::SafePointer<CFixDockCallOutBox> open (juce::Rectangle<int> target, CallOut::Placement placement, float arrow = 0, float gap = 0)
    {
        auto content = std::make_unique<juce::Component>();
        content->setSize (280, 220);
        auto box = CFixDockCallOutBox::launch (std::move (content), { .target = target, .placement = placement, .parent = this });
        box->arrowLength = arrow;
        box->targetGap = gap;
        box->updatePosition();
        return box;
    }
};
}

TEST (CallOutBox, StandsBesideItsTarget)
{
    const struct { juce::Rectangle<int> target; CallOut::Placement placement; juce::Point<int> expected; } cases[] {
        { { 100, 100, 200, 30 }, CallOut::belowFromLeft, { 100, 130 } }, { { 400, 100, 200, 30 }, CallOut::belowFromRight, { 320, 130 } },
        { { 100, 400, 200, 30 }, CallOut::aboveFromLeft, { 100, 180 } }, { { 400, 400, 200, 30 }, CallOut::aboveFromRight, { 320, 180 } },
        { { 100, 300, 200, 30 }, CallOut::rightLower, { 300, 271 } }, { { 100, 300, 200, 30 }, CallOut::rightHigher, { 300, 139 } },
        { { 500, 300, 200, 30 }, CallOut::leftLower, { 220, 271 } }, { { 500, 300, 200, 30 }, CallOut::leftHigher, { 220, 139 } },
        { { 100, 600, 200, 30 }, CallOut::belowFromLeft, { 100, 380 } },         // no room below: above
        { { 900, 100, 90, 30 }, CallOut::belowFromLeft, { 720, 130 } },          // pushed back inside
        { { 900, 300, 90, 30 }, CallOut::rightLower, { 620, 271 } } };
    for (const auto& [target, placement, expected] : cases)
    {
        Room room;
        auto box = room.open (target, placement);
        EXPECT_EQ (box->getPosition(), expected) << placement;
        EXPECT_EQ (box->getWidth(), 280);
        box->dismiss();
        EXPECT_TRUE (waitUntil ([&box] { return box == nullptr; })) << "it deletes itself";
    }
}

TEST (CallOutBox, ArrowReachesTowardsTheTarget)
{
    Room room;
    auto box = room.open ({ 100, 100, 200, 30 }, CallOut::belowFromLeft, 9, 5);
    EXPECT_EQ (box->getBounds(), juce::Rectangle<int> (100, 135, 280, 229));
    EXPECT_EQ (box->getChildComponent (0)->getPosition(), juce::Point<int> (0, 9));

    EXPECT_TRUE (box->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey)));
    EXPECT_TRUE (waitUntil ([&box] { return box == nullptr; }));
}

TEST (CallOutBox, SurvivesTheOwnerOfItsContent)
{
    // A date bar that goes away takes its open calendar along, and no click reaches it afterwards.
    if (juce::Desktop::getInstance().getDisplays().displays.isEmpty())
        GTEST_SKIP() << "needs a display";

    auto bar = std::make_unique<CDateBar> ("yyyy-mm-dd");
    bar->setBounds (100, 100, 170, 30);
    bar->addToDesktop (0);
    bar->setVisible (true);
    const auto now = juce::Time::getCurrentTime();
    bar->mouseUp ({ juce::Desktop::getInstance().getMainMouseSource(), { 5.0f, 5.0f }, juce::ModifierKeys::leftButtonModifier, 0, 0, 0, 0, 0,
                    bar.get(), bar.get(), now, { 5.0f, 5.0f }, now, 1, false });

    const juce::Component::SafePointer<juce::Component> box (juce::Component::getCurrentlyModalComponent());
    ASSERT_NE (box, nullptr);
    bar = nullptr;
    EXPECT_TRUE (waitUntil ([&box] { return box == nullptr; }));
}

TEST (CallOutBox, AClickOnWhatOpenedItClosesItAlsoWhenTheHandMoves)
{
    if (juce::Desktop::getInstance().getDisplays().displays.isEmpty())
        GTEST_SKIP() << "needs a display";

    juce::TextButton button;
    juce::Component::SafePointer<juce::Component> box;
    button.onClick = [&] { box = CFixDockCallOutBox::launch (std::make_unique<juce::Component>(), { .target = button.getScreenBounds() }); };
    button.setBounds (juce::Rectangle (40, 40).withCentre (juce::Desktop::getMousePosition()));
    button.addToDesktop (0);
    button.setVisible (true);
    auto time = juce::Time::currentTimeMillis();
    const auto click = [&]
    {
        time += 2000;                                    // no double click
        for (const auto& [x, held] : { std::pair (20.0f, 1), { 21.0f, 1 }, { 21.0f, 0 } })
        {
            button.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, { x, 20 },
                                                held != 0 ? juce::ModifierKeys::leftButtonModifier : 0, 0, 0, time);
            runMessageLoop (20);
        }
    };
    click();
    ASSERT_TRUE (box != nullptr);
    click();
    EXPECT_TRUE (waitUntil ([&] { return box == nullptr; }));
}
