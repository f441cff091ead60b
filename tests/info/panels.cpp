// What every panel has to cope with.
#include "info/Carousel.h"
#include "info/StatusBar.h"
#include "tests/info/Info.h"

class InfoPanels : public InfoTest {};

TEST_F (InfoPanels, CloseWhileAnswersAreOnTheirWay)
{
    for (const int wait : { 0, 3, 40 })
        for (const auto* name : { "Limitup", "LimitUpBlockAnalysis", "StarsGraph", "LiveStudio", "GongGaoList", "YanBaoList" })
        {
            auto panel = makePanel (name);
            CComponentMgr::getInstance()->postToComponent (ComponentCommand (200).to (name).set ("BlockPath", "qz_1_sec_3").set ("Code", "QZ885301"));
            CSellComponent carousel;
            runMessageLoop (wait);
            panel->reloadData();
            panel = nullptr;
        }
    runMessageLoop (200);                                // what comes too late reaches nobody
    EXPECT_EQ (library_test::countRegistrations ("zbjkc"), 0);
}

TEST_F (InfoPanels, TheSearchFieldKeepsWhatIsTypedRightAfterTheFirstKey)
{
    StatusComponent bar;
    bar.setBounds (0, 0, 1280, 46);
    bar.addToDesktop (0);
    bar.setVisible (true);
    runMessageLoop (50);
    EXPECT_TRUE (bar.tryToBeginSearch (juce::KeyPress ('*', juce::ModifierKeys::shiftModifier, '*')));
    MyEditor::statusSearchEditor->insertTextAtCaret ("ST");
    runMessageLoop (50);
    EXPECT_EQ (MyEditor::statusSearchEditor->getText(), "*ST");

    juce::TextButton former;                             // where one was, and goes on after the search
    bar.addAndMakeVisible (former);
    former.grabKeyboardFocus();
    EXPECT_TRUE (bar.tryToBeginSearch (juce::KeyPress ('6', {}, '6')));
    EXPECT_FALSE (former.hasKeyboardFocus (false));
    MyEditor::statusSearchEditor->keyPressed (juce::KeyPress (juce::KeyPress::escapeKey));
    EXPECT_TRUE (former.hasKeyboardFocus (false));
    EXPECT_TRUE (bar.tryToBeginSearch (juce::KeyPress ('6', {}, '6')));
    MyEditor::statusSearchEditor->setText ("600036");
    MyEditor::statusSearchEditor->keyPressed (juce::KeyPress (juce::KeyPress::returnKey));
    EXPECT_FALSE (former.hasKeyboardFocus (false)) << "the keys are for the share that was found";
}
