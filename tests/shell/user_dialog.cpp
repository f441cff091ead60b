#include "Shell.h"

#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "widgets/Dialogs.h"
#include "widgets/UserDialog.h"

TEST_F (ShellTest, DialogsOfAUserEndWithHim)
{
    const auto signIn = [] (const juce::String& name) { changeUser ({ .userName = name, .userId = name, .loginType = LoginType::password, .level = 16 }); };
    signIn ("first");
    juce::Component content;
    content.setSize (100, 100);
    bool waited = false;
    juce::MessageManager::callAsync ([&]
    {
        signIn ("first");
        waited = juce::Component::getCurrentlyModalComponent() != nullptr;
        signIn ("second");
    });
    EXPECT_EQ (runUserDialog (content, "a"), dialogCancel);
    EXPECT_TRUE (waited) << "his own new login leaves it open";

    juce::MessageManager::callAsync ([&] { signIn ("third"); });
    EXPECT_EQ (showQZMessageBox ("a", "b", true), dialogCancel) << "nor does the next user answer a question";
}
