#include "Shell.h"

#include "QZ_Common/Network.h"
#include "QZ_Common/PopupMenu.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "QZ_Common/Waiting.h"
#include "widgets/CallOutBox.h"
#include "widgets/Dialogs.h"

namespace
{
void signIn (const juce::String& name) { changeUser ({ .userName = name, .userId = name, .loginType = LoginType::password, .level = 16 }); }
juce::String user() { return CUserMgr::getInstance()->getCurrentUser()->userName; }
bool isOpen() { return juce::Component::getCurrentlyModalComponent() != nullptr; }
}

TEST_F (ShellTest, CodeThatWaitsEndsUnderTheUserWhoBeganIt)
{
    signIn ("first");
    juce::StringArray after;
    bool waited = false;
    juce::MessageManager::callAsync ([&]
    {
        signIn ("first");
        waited = isOpen();
        juce::MessageManager::callAsync ([&]
        {
            PopupMenu menu;
            menu.addItem (1, "a");
            juce::MessageManager::callAsync ([] { signIn ("second"); });
            EXPECT_EQ (menu.show(), 0);
            after.add (user());
            EXPECT_EQ (askOkOrCancel ("a", "b"), dialogCancel) << "nothing new begins";
            changeToVisitor();
        });
    });
    EXPECT_EQ (askOkOrCancel ("a", "b"), dialogCancel);
    after.add (user());
    EXPECT_TRUE (waited) << "his own new login leaves it open";
    EXPECT_EQ (after, juce::StringArray ({ "first", "first" }));

    ASSERT_TRUE (waitUntil ([] { return user() == "second"; }));
    runMessageLoop (50);
    EXPECT_EQ (user(), "second") << "nor does code of the former user sign him out";

    const auto box = CFixDockCallOutBox::launch (std::make_unique<juce::Component>(), {});
    signIn ("third");
    ASSERT_TRUE (waitUntil ([] { return user() == "third"; }));
    runMessageLoop (50);
    EXPECT_EQ (box, nullptr);
}

TEST_F (ShellTest, OfTwoLoginsAtOnceTheMarketKnowsTheOneThatIsShown)
{
    signIn ("first");
    juce::MessageManager::callAsync ([]
    {
        connectMarket ("second", {});
        signIn ("second");
        connectMarket ("third", {});
        signIn ("third");
    });
    showQZMessageBox ("a", "b");
    ASSERT_TRUE (waitUntil ([] { return user() != "first"; }));
    EXPECT_EQ (user(), "second");
    EXPECT_TRUE (isMarketUser ("second"));
}

TEST_F (ShellTest, AWindowThatAsksBeforeItClosesHoldsTheChangeUp)
{
    signIn ("first");
    std::optional<UserChangeBlocker> editor (std::in_place);
    signIn ("second");
    juce::MessageManager::callAsync ([] { juce::Component::getCurrentlyModalComponent()->exitModalState (dialogOk); });
    EXPECT_EQ (askOkOrCancel ("a", "Save?"), dialogOk);
    EXPECT_EQ (user(), "first");
    editor.reset();
    EXPECT_TRUE (waitUntil ([] { return user() == "second"; }));
}

TEST_F (ShellTest, PagesCloseWhenNothingWaitsOnThem)
{
    juce::Component page;
    int closed = 0;
    whenNoDialogIsOpen (page, [&] { ++closed; });
    EXPECT_EQ (closed, 1);
    juce::MessageManager::callAsync ([&]
    {
        whenNoDialogIsOpen (page, [&] { ++closed; });
        juce::Component::getCurrentlyModalComponent()->exitModalState (dialogOk);
    });
    showQZMessageBox ("a", "b");
    EXPECT_EQ (closed, 1);
    EXPECT_TRUE (waitUntil ([&] { return closed == 2; }));
}
