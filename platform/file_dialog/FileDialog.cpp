#include "platform/file_dialog/FileDialog.h"

#include "platform/desktop_windows/HelperWindow.h"

namespace platform
{
namespace
{
bool isInstalled (const char* program)
{
    const auto folders = juce::StringArray::fromTokens (juce::SystemStats::getEnvironmentVariable ("PATH", {}), ":", {});
    return std::ranges::any_of (folders, [&] (const juce::String& folder)
    {
        return folder.startsWithChar ('/') && juce::File (folder).getChildFile (program).existsAsFile();
    });
}

// Where the dialog begins: a folder with a slash at the end, followed by the proposed name if a file is to be saved.
juce::String getStart (const FileQuestion& question)
{
    const bool isFolder = question.start.isDirectory();
    auto folder = isFolder ? question.start : question.start.getParentDirectory();
    if (! folder.isDirectory())
        folder = juce::File::getSpecialLocation (juce::File::userHomeDirectory);
    return folder.getFullPathName() + "/" + (isFolder || ! question.toSave ? juce::String() : question.start.getFileName());
}

juce::String describe (const FileKind& kind) { return kind.name + " (" + kind.patterns.replaceCharacter (';', ' ') + ")"; }

// The command that opens the file dialog of KDE (kdialog) or of other desktops (zenity); empty: neither is installed.
juce::StringArray makeCommand (const juce::Component& opener, const FileQuestion& question)
{
    const bool hasZenity = isInstalled ("zenity"), isKde = juce::SystemStats::getEnvironmentVariable ("KDE_FULL_SESSION", {}) == "true";
    if (isInstalled ("kdialog") && (isKde || ! hasZenity))
    {
        const juce::String window (reinterpret_cast<juce::pointer_sized_int> (opener.getWindowHandle()));
        juce::StringArray kinds;
        for (const auto& kind : question.kinds)
            kinds.add (describe (kind));
        return { "kdialog", "--title", question.title, "--attach", window,
                 question.toSave ? "--getsavefilename" : "--getopenfilename", getStart (question), kinds.joinIntoString ("\n") };
    }
    if (! hasZenity)
        return {};

    juce::StringArray command { "zenity", "--file-selection", "--title=" + question.title, "--filename=" + getStart (question) };
    if (question.toSave)
        command.addArray ({ "--save", "--confirm-overwrite" });
    for (const auto& kind : question.kinds)              // for zenity, IMG.JPG doesn't match *.jpg
        command.add ("--file-filter=" + describe (kind) + " | " + (kind.patterns + " " + kind.patterns.toUpperCase()).replaceCharacter (';', ' '));
    return command;
}
}

FileDialog::FileDialog (const juce::Component& itsOpener, const FileQuestion& question, std::function<void (const juce::File&)> whenChosen)
    : opener (itsOpener), onChosen (std::move (whenChosen))
{
    const auto command = makeCommand (opener, question);
    if (! command.isEmpty() && dialogProcess.start (command, juce::ChildProcess::wantStdOut))
        startTimer (100);
    else
        openToolkitDialog (question);
}

// On a desktop without a file dialog of its own.
void FileDialog::openToolkitDialog (const FileQuestion& question)
{
    juce::StringArray patterns;
    for (const auto& kind : question.kinds)
        patterns.add (kind.patterns);
    using Browser = juce::FileBrowserComponent;
    toolkitDialog = std::make_unique<juce::FileChooser> (question.title, juce::File (getStart (question)), patterns.joinIntoString (";"), false);
    const int mode = question.toSave ? Browser::saveMode | Browser::warnAboutOverwriting : Browser::openMode;
    toolkitDialog->launchAsync (mode | Browser::canSelectFiles, [this] (const juce::FileChooser& chooser)
    {
        if (const auto file = chooser.getResult(); file != juce::File())
            std::exchange (onChosen, {}) (file);
    });

    auto* const window = juce::Component::getCurrentlyModalComponent();
    window->setWantsKeyboardFocus (false);               // the field for the name gets the keyboard
    for (auto* part : juce::KeyboardFocusTraverser().getAllComponents (window))
        if (auto* name = dynamic_cast<juce::TextEditor*> (part))
        {
            name->setExplicitFocusOrder (1);
            name->onEscapeKey = [window] { window->exitModalState (0); };        // the field would keep this key to itself
        }
}

FileDialog::~FileDialog()
{
    if (! dialogProcess.isRunning())
        return;
    dialogProcess.kill();
    dialogProcess.waitForProcessToFinish (1000);
}

// Looks ten times a second whether the user has closed the desktop's dialog, which then prints the path of the chosen file, or nothing.
void FileDialog::timerCallback()
{
    if (dialogProcess.isRunning())
    {
        if (! isAboveOpener)
            isAboveOpener = putHelperAbove (opener);     // zenity itself doesn't tell the window manager whose dialog it is
        return;
    }
    stopTimer();
    if (const auto path = dialogProcess.readAllProcessOutput().trimCharactersAtEnd ("\n"); path.startsWithChar ('/'))
        std::exchange (onChosen, {}) (juce::File (path));
}
}
