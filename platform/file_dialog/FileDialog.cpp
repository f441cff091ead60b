#include "platform/file_dialog/FileDialog.h"

#include "platform/desktop_windows/HelperWindow.h"

namespace platform
{
namespace
{
bool isInstalled (const char* program)
{
    const auto folders = juce::StringArray::fromTokens (juce::SystemStats::getEnvironmentVariable ("PATH", {}), ":", {});
    return std::ranges::any_of (folders, [&] (const juce::String& folder) { return folder.startsWithChar ('/') && juce::File (folder).getChildFile (program).existsAsFile(); });
}

// The file that is proposed in its folder, or a folder with a slash at the end.
juce::String getStart (const juce::File& start)
{
    if (start.isDirectory())
        return start.getFullPathName() + "/";
    const auto folder = start.getParentDirectory();
    return (folder.isDirectory() ? folder : juce::File::getSpecialLocation (juce::File::userHomeDirectory)).getFullPathName() + "/" + start.getFileName();
}

// Empty: the desktop has no such dialog.
juce::StringArray makeCommand (const juce::Component& opener, const FileQuestion& question)
{
    const bool hasZenity = isInstalled ("zenity"), isKde = juce::SystemStats::getEnvironmentVariable ("KDE_FULL_SESSION", {}) == "true";
    if (isInstalled ("kdialog") && (isKde || ! hasZenity))
    {
        const juce::String window (reinterpret_cast<juce::pointer_sized_int> (opener.getWindowHandle()));
        juce::StringArray kinds;
        for (const auto& [name, patterns] : question.kinds)
            kinds.add (name + " (" + patterns.replaceCharacter (';', ' ') + ")");
        return { "kdialog", "--title", question.title, "--attach", window, question.toSave ? "--getsavefilename" : "--getopenfilename", getStart (question.start),
                 kinds.joinIntoString ("\n") };
    }
    if (! hasZenity)
        return {};

    juce::StringArray command { "zenity", "--file-selection", "--title=" + question.title, "--filename=" + getStart (question.start) };
    if (question.toSave)
        command.addArray ({ "--save", "--confirm-overwrite" });
    for (const auto& [name, patterns] : question.kinds)
        command.add ("--file-filter=" + name + " | " + patterns.replaceCharacter (';', ' '));
    return command;
}
}

FileDialog::FileDialog (const juce::Component& itsOpener, const FileQuestion& question, std::function<void (const juce::File&)> whenChosen)
    : opener (itsOpener), onChosen (std::move (whenChosen))
{
    const auto command = makeCommand (opener, question);
    if (command.isEmpty())
        openToolkitDialog (question);
    else if (dialog.start (command, juce::ChildProcess::wantStdOut))
        startTimer (100);
}

void FileDialog::openToolkitDialog (const FileQuestion& question)
{
    juce::StringArray patterns;
    for (const auto& kind : question.kinds)
        patterns.add (kind.patterns);
    using Browser = juce::FileBrowserComponent;
    toolkitDialog = std::make_unique<juce::FileChooser> (question.title, question.start, patterns.joinIntoString (";"), false);
    toolkitDialog->launchAsync (Browser::canSelectFiles | (question.toSave ? Browser::saveMode | Browser::warnAboutOverwriting : Browser::openMode), [this] (const juce::FileChooser& chooser)
    {
        if (const auto file = chooser.getResult(); file != juce::File())
            std::exchange (onChosen, {}) (file);
    });
}

FileDialog::~FileDialog()
{
    if (! dialog.isRunning())
        return;
    dialog.kill();
    dialog.waitForProcessToFinish (1000);
}

void FileDialog::timerCallback()
{
    if (dialog.isRunning())
    {
        isAbove = isAbove || putHelperAbove (opener);            // zenity itself doesn't tell the window manager
        return;
    }
    stopTimer();
    if (const auto path = dialog.readAllProcessOutput().trimCharactersAtEnd ("\n"); path.startsWithChar ('/'))
        std::exchange (onChosen, {}) (juce::File (path));
}
}
