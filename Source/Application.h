// The program as a whole: starts its services, signs the user in, opens the main window, and closes everything in order.
#pragma once

#include "Login/LoginDialog.h"
#include "MainWindow.h"
#include "QZ_Common/CallbackList.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "platform/input_method/InputMethod.h"
#include "platform/quit/Quit.h"
#include "platform/single_instance/SingleInstance.h"
#include "platform/sleep/Sleep.h"
#include "shell/Upgrade.h"

extern const char* const ProgramCommit;                  // that the program was built from, by cmake/Commit.cmake; "" without git

class TarnwickApplication final : public juce::JUCEApplication, public login::Listener
{
public:
    const juce::String getApplicationName() override;
    const juce::String getApplicationVersion() override;
    bool moreThanOneInstanceAllowed() override;
    void initialise (const juce::String& commandLine) override;
    void shutdown() override;
    void systemRequestedQuit() override { platform::quitProgram(); }
    void suspended() override;
    void resumed() override;

    void loginClosed() override { platform::quitProgram(); }
    void signedIn();                                     // for the first time since the start

private:
    void startServices();

    bool mustQuit = false;                               // another copy of the program goes on running
    bool haveServicesStarted = false;

    std::unique_ptr<platform::QuitRequests> quitRequests;
    std::unique_ptr<platform::DesktopWindows> desktopWindows;
    std::unique_ptr<platform::InputMethod> inputMethod;
    std::unique_ptr<platform::SleepWatch> sleepWatch;
    std::unique_ptr<CCheckDownload> resourceCheck;
    CallbackHandle firstSignInCallback;
    std::shared_ptr<juce::Component> loginDialog;
    std::unique_ptr<MainWindow> mainWindow;
    std::unique_ptr<juce::DocumentWindow> widgetsDemo;

    JUCE_DECLARE_WEAK_REFERENCEABLE (TarnwickApplication)
};
