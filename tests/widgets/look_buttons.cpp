#include "look_support.h"

#include "RealClicks.h"
#include "QZ_Common/Analytics.h"
#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"
#include "widgets/Toggles.h"

namespace
{
using LookButtons = LookTest;


juce::Colour paintAt (juce::Button& button, bool over, bool down, int x = 1, int y = 1)
{
    juce::Image image (juce::Image::ARGB, button.getWidth(), button.getHeight(), true);
    juce::Graphics g (image);
    struct Access : juce::Button { using juce::Button::paintButton; };
    (button.*&Access::paintButton) (g, over, down);
    return image.getPixelAt (x, y);
}
}

TEST_F (LookButtons, BackgroundFollowsTheState)
{
    enum { enabled, toggled, disabled, disabledWithOwnColour };
    const struct { int state; bool over, down; uint32_t plain, ex; } cases[] = {
        { enabled, false, false, 0xff2289e7, 0xff2289e7 },
        { enabled, true, false, 0xff1b6eb9, 0xff1b6eb9 },
        { enabled, true, true, 0xff1b6eb9, 0xff1861a5 },             // only CHvButtonEx shows that it is held
        { toggled, true, false, 0xff1861a5, 0xff1861a5 },
        { disabled, false, false, 0xffcccccc, 0xffcccccc },
        { disabledWithOwnColour, false, false, 0xff998877, 0xffcccccc },
    };
    for (auto& test : cases)
    {
        CHvButton plain ("a");
        CHvButtonEx ex ("a");
        for (CHvButton* button : { &plain, static_cast<CHvButton*> (&ex) })
        {
            button->setSize (60, 30);
            button->setToggleState (test.state == toggled, juce::dontSendNotification);
            button->setEnabled (test.state < disabled);
            if (test.state == disabledWithOwnColour)
                button->setColour (skin::button::disabledFill, juce::Colour (0xff998877));
            EXPECT_EQ (paintAt (*button, test.over, test.down), juce::Colour (button == &plain ? test.plain : test.ex)) << test.state;
        }
    }
}

TEST_F (LookButtons, ColoursSetOnTheButtonGoFirst)
{
    CHvButton button ("a");
    button.setSize (60, 30);
    button.setColour (skin::button::fill, juce::Colours::orange);
    EXPECT_EQ (paintAt (button, false, false), juce::Colours::orange);
    button.setCornerSize (10.0f);
    EXPECT_TRUE (paintAt (button, false, false, 0, 0).isTransparent());
}

TEST_F (LookButtons, OnlyButtonsWithoutAShapePaleTheirTextWhenDisabled)
{
    const auto countTextPixels = [] (CHvButton&& button)
    {
        button.setSize (60, 30);
        button.setEnabled (false);
        button.setColour (skin::button::text, juce::Colours::black);
        button.setColour (skin::button::disabledText, juce::Colours::transparentBlack);
        int textPixels = 0;
        for (int x = 0; x < button.getWidth(); ++x)
            textPixels += paintAt (button, false, false, x, 15) != paintAt (button, false, false) ? 1 : 0;
        return textPixels;
    };
    EXPECT_EQ (countTextPixels (CHvButton ("HH")), 0);
    EXPECT_GT (countTextPixels (SubHvButton ("HH", SubHvButton::plain)), 0);
}

TEST_F (LookButtons, PreferredSizes)
{
    EXPECT_EQ (CHvButton ("自选股"_s, 1).getPreferredHeight(), 88);
    SubHvButton sub ("资金"_s, 2);
    const int width = sub.getPreferredWidth();
    EXPECT_EQ (width, getTextWidth (sub.getFont(), "资金"_s) + 15);
    sub.setImages (juce::Image (juce::Image::ARGB, 14, 14, true), {});
    EXPECT_EQ (sub.getPreferredWidth(), width + 14);
}

TEST_F (LookButtons, ToggleIsReportedThroughTheMessageLoop)
{
    std::vector<bool> reported;
    {
        CHvButton button ("a");
        button.onToggleChanged = [&] (bool on) { reported.push_back (on); };
        button.setToggleState (true, juce::dontSendNotification);
        EXPECT_TRUE (reported.empty());
        EXPECT_TRUE (waitUntil ([&] { return ! reported.empty(); }));
        button.setToggleState (false, juce::dontSendNotification);
    }
    runMessageLoop (20);
    EXPECT_EQ (reported, std::vector<bool> ({ true }));              // nothing from a button that is gone
}

TEST_F (LookButtons, NumbersStandFromTheRightAndWaitForTheirOwner)
{
    juce::String current = "2";
    NumberButton numbers ({ "1", "2", "3" }, current);
    numbers.refreshToggles();                                        // nothing happens without getChosenText
    numbers.getChosenText = [&] { return current; };
    numbers.onChosen = [&] (const juce::String& text) { current = text; };
    numbers.setSize (90, 24);
    numbers.setVisible (true);

    auto at = [&] (int x) { return dynamic_cast<titleButton*> (numbers.getComponentAt (x, 12)); };
    EXPECT_EQ (at (10)->getText() + at (40)->getText() + at (70)->getText(), "321");
    at (10)->onClick();
    EXPECT_TRUE (at (40)->getToggleState());
    numbers.refreshToggles();
    EXPECT_TRUE (at (10)->getToggleState());
    EXPECT_FALSE (at (40)->getToggleState());
}

TEST_F (LookButtons, CheckBoxWidthCountsPictureAndBothCaptions)
{
    const auto font = makeYaHeiFont (20.0f);
    CToggleButton bare (ToggleImages(), "剔除"_s);
    bare.setFont (font);
    EXPECT_EQ (bare.getSuitWidth(), 4 + getTextWidth (font, "剔除"_s) + 1);

    CToggleButton full ("剔除"_s, "(三年)"_s, "key");
    full.setFont (font);
    EXPECT_EQ (full.getSuitWidth(), 16 + bare.getSuitWidth() + 2 + getTextWidth (font.withHeight (16.0f), "(三年)"_s));
    EXPECT_EQ (full.getKey() + full.getSubText(), "key(三年)"_s);
}

TEST_F (LookButtons, RadioButtonsOfOneParentExcludeEachOther)
{
    juce::Component parent, other;
    CRadioButton first (3, true, "一"_s), second (3, false, "二"_s), elsewhere (3, true, "三"_s);
    first.addToParent (nullptr);
    first.addToParent (&parent);
    second.addToParent (&parent);
    elsewhere.addToParent (&other);

    int clicks = 0;
    second.onClick = [&] { ++clicks; };
    second.triggerClick();
    EXPECT_TRUE (waitUntil ([&] { return clicks == 1; }));
    EXPECT_FALSE (first.getToggleState());
    EXPECT_TRUE (elsewhere.getToggleState());

    EXPECT_EQ (second.getPreferredWidth(), 2 + 16 + getTextWidth (makeYaHeiFont (17.0f), "二"_s));
    CImgRadioButton unknown (3, false, "二"_s, "组合类"_s);          // no such plate: its room stays
    EXPECT_EQ (unknown.getSuitWidth(), second.getPreferredWidth() + 60 + 2);
}

TEST_F (LookButtons, ClicksAreRecordedOnlyWithAnEntrance)
{
    const auto queue = juce::File::getCurrentWorkingDirectory().getChildFile ("events");
    auto* analytics = Analytics::getInstance();
    analytics->start ({ .queueFile = queue, .address = "http://127.0.0.1:9/", .distinctId = "x" });      // nobody listens there

    CHvButton untracked ("我的分组"_s), tracked ("诊股"_s, juce::StringArray { "首页"_s, "工具"_s }), noEntrance ("选股"_s, juce::StringArray());
    int clicks = 0;
    for (auto* button : { &untracked, &tracked, &noEntrance })
    {
        button->onClick = [&] { ++clicks; };
        button->triggerClick();
    }
    EXPECT_TRUE (waitUntil ([&] { return clicks == 3; }));
    analytics->stop();

    juce::StringArray events;
    for (auto& line : juce::StringArray::fromLines (queue.loadFileAsString()))
        if (const auto event = juce::JSON::parse (line); event.isObject())
        {
            const auto properties = event["properties"];
            events.add (event["event"].toString() + " " + properties["event_name"].toString() + " " + properties["entrance"].toString());
        }
    events.sort (false);
    const juce::StringArray expected { "pcClick 诊股 首页-工具"_s, "pcClick 选股 "_s };
    EXPECT_EQ (events, expected);
}

TEST_F (LookButtons, TheCrossOfACaptionShowsRightUnderTheMouse)
{
    if (juce::Desktop::getInstance().getDisplays().displays.isEmpty())
        GTEST_SKIP() << "needs a display";

    COffButton caption ("银行"_s, juce::Colours::black);
    caption.setBounds (200, 200, caption.getPreferredWidth(), 20);
    auto* cross = dynamic_cast<juce::ImageButton*> (caption.getChildComponent (1));
    ASSERT_NE (cross, nullptr);
    caption.addToDesktop (juce::ComponentPeer::windowIsTemporary);
    caption.setVisible (true);
    const auto place = cross->getBounds().getCentre();
    juce::Desktop::setMousePosition (caption.localPointToGlobal (place));
    caption.getPeer()->handleMouseEvent (juce::MouseInputSource::InputSourceType::mouse, place.toFloat(), {}, 0, 0, juce::Time::currentTimeMillis());
    EXPECT_TRUE (cross->isVisible());
    runMessageLoop (50);
    EXPECT_TRUE (cross->isVisible());
}

TEST_F (LookButtons, EachOfSeveralDoubleClicksCountsButNoThirdClick)
{
    struct Part final : juce::Component
    {
        void mouseDoubleClick (const juce::MouseEvent& event) override { done += isThirdClick (event) ? 0 : 1; }
        int done = 0;
    };
    const platform::DesktopWindows windows;
    // Milliseconds within a double click, and to the next one
    for (const auto& [gap, pause] : { std::pair (120, 120), { 240, 370 }, { 120, 580 } })
    {
        Part part;
        part.setSize (60, 20);
        part.addToDesktop (0);
        part.setVisible (true);
        for (int click = 1; click <= 6; ++click)
        {
            sendClick (part, { 5, 5 }, (click - 1) / 2 * (gap + pause) + (click - 1) % 2 * gap);
            EXPECT_EQ (part.done, click / 2) << gap << " ms, click " << click;
        }
    }
}

TEST_F (LookButtons, ADoubleClickIsOneClick)
{
    const platform::DesktopWindows windows;
    DoubleClickCountsOnce<juce::TextButton> button;
    int clicks = 0;
    button.onClick = [&] { ++clicks; };
    button.setSize (60, 20);
    button.addToDesktop (0);
    button.setVisible (true);

    const struct { int milliseconds, x; unsigned button; int counted; const char* what; } cases[] = {
        { 0, 5, Button1, 1, "a click" },
        { 150, 5, Button1, 1, "its second half" },
        { 300, 5, Button1, 1, "a triple click" },
        { 450, 5, Button1, 2, "quick clicks that go on" },
        { 600, 40, Button1, 3, "one beside them" },
        { 750, 40, Button3, 4, "by the right button" },
        { 900, 40, Button3, 4, "its second half" },
        { 1050, 40, Button1, 5, "by the left one after that" } };
    for (const auto& test : cases)
    {
        sendClick (button, { test.x, 5 }, test.milliseconds, test.button);
        EXPECT_EQ (clicks, test.counted) << test.what;
        EXPECT_FALSE (button.isDown()) << test.what;
    }
}
