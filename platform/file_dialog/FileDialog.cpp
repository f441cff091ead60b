#include "platform/file_dialog/FileDialog.h"

#include <algorithm>
#include <unistd.h>

#include "platform/desktop_windows/WindowManager.h"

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
    const auto proposedName = question.toSave && ! isFolder ? question.start.getFileName() : juce::String();
    return folder.getFullPathName() + "/" + proposedName;
}

juce::String describe (const FileKind& kind) { return kind.name + " (" + kind.patterns.replaceCharacter (';', ' ') + ")"; }

// The command that opens the file dialog of KDE.
juce::StringArray makeKdialogCommand (const juce::Component& opener, const FileQuestion& question)
{
    const juce::String openerWindow (reinterpret_cast<juce::pointer_sized_int> (opener.getWindowHandle()));
    juce::StringArray kinds;
    for (const auto& kind : question.kinds)
        kinds.add (describe (kind));
    return { "kdialog", "--title", question.title, "--attach", openerWindow,
             question.toSave ? "--getsavefilename" : "--getopenfilename", getStart (question), kinds.joinIntoString ("\n") };
}

// The command that opens the file dialog of GNOME and other desktops.
juce::StringArray makeZenityCommand (const FileQuestion& question)
{
    juce::StringArray command { "zenity", "--file-selection", "--title=" + question.title, "--filename=" + getStart (question) };
    if (question.toSave)
        command.addArray ({ "--save", "--confirm-overwrite" });
    for (const auto& kind : question.kinds)
    {
        const auto patterns = kind.patterns + " " + kind.patterns.toUpperCase();                 // for zenity, IMG.JPG doesn't match *.jpg
        command.add ("--file-filter=" + describe (kind) + " | " + patterns.replaceCharacter (';', ' '));
    }
    return command;
}

// The command that opens the desktop's file dialog; empty: the desktop has none.
juce::StringArray makeCommand (const juce::Component& opener, const FileQuestion& question)
{
    const bool hasZenity = isInstalled ("zenity"), isKde = juce::SystemStats::getEnvironmentVariable ("KDE_FULL_SESSION", {}) == "true";
    if (isInstalled ("kdialog") && (isKde || ! hasZenity))
        return makeKdialogCommand (opener, question);
    return hasZenity ? makeZenityCommand (question) : juce::StringArray();
}

// The process that has started another one. The system tells both in a text like "56 (zenity) S 12", where 12 has started 56.
int getParentProcess (unsigned long process)
{
    const auto status = juce::File ("/proc/" + juce::String (process) + "/stat").loadFileAsString();
    const auto stateAndParent = status.fromLastOccurrenceOf (") ", false, false);
    return stateAndParent.substring (2).getIntValue();
}

// Whether a window is a file dialog that this program has started, and that has no owner yet.
bool isNewFileDialog (Window window)
{
    const bool isOwnWindow = findPeer (window) != nullptr;
    if (isOwnWindow || getOwner (window) != 0)
        return false;
    const auto process = getWindowProperty (window, "_NET_WM_PID", XA_CARDINAL);
    return ! process.empty() && getParentProcess (process[0]) == getpid();
}

int keepOnScreen (int position, int size, int screenSize) { return std::max (0, std::min (position, screenSize - size)); }

// Puts a window over the middle of its owner, but keeps it on the screen, together with the frame that the desktop has
// put around it.
void centreOver (Window window, Window owner)
{
    XWindowAttributes ofWindow {}, ofOwner {};
    if (XGetWindowAttributes (getDisplay(), window, &ofWindow) == 0 || XGetWindowAttributes (getDisplay(), owner, &ofOwner) == 0)
        return;

    // The attributes only tell where a window is within its frame. This finds the owner's upper left corner on the
    // screen, which X calls the root.
    int ownerX = 0, ownerY = 0;
    Window unused {};
    if (! XTranslateCoordinates (getDisplay(), owner, ofOwner.root, 0, 0, &ownerX, &ownerY, &unused))
        return;
    const int x = ownerX + (ofOwner.width - ofWindow.width) / 2, y = ownerY + (ofOwner.height - ofWindow.height) / 2;

    // A window that lies at (5, 30) within its frame has a left border of 5 pixels, and a title bar of 30 above it. The
    // borders at the right and at the bottom are narrow, and don't count.
    const int leftBorder = ofWindow.x, titleBar = ofWindow.y;
    const int widthWithBorder = leftBorder + ofWindow.width, heightWithTitleBar = titleBar + ofWindow.height;
    XMoveWindow (getDisplay(), window, keepOnScreen (x, widthWithBorder, WidthOfScreen (ofOwner.screen)),
                 keepOnScreen (y, heightWithTitleBar, HeightOfScreen (ofOwner.screen)));
}

// Puts the desktop's file dialog above its owner, where it stays. False: the dialog isn't there yet.
bool putFileDialogAbove (const juce::Component& owner)
{
    const auto* ownerPeer = owner.getPeer();
    const auto windows = getWindowsFrontToBack();
    const auto fileDialog = std::ranges::find_if (windows, isNewFileDialog);
    if (ownerPeer == nullptr || fileDialog == windows.end())
        return false;
    setOwner (*fileDialog, getWindow (*ownerPeer));
    centreOver (*fileDialog, getWindow (*ownerPeer));    // window managers don't do this for the file dialogs of GTK 4
    XFlush (getDisplay());
    return true;
}

// Lets the user type the file's name as soon as the dialog opens, and close the dialog by Escape.
void letUserTypeName (juce::Component* dialog)
{
    dialog->setWantsKeyboardFocus (false);               // so the toolkit gives the focus to the first field in the dialog
    for (auto* part : juce::KeyboardFocusTraverser().getAllComponents (dialog))
        if (auto* nameField = dynamic_cast<juce::TextEditor*> (part))            // the dialog has no other text editor
        {
            nameField->setExplicitFocusOrder (1);
            nameField->onEscapeKey = [dialog] { dialog->exitModalState (0); };
        }
}

// Takes over the callback of a dialog, because the callback may delete the dialog.
void callBack (std::function<void (const juce::File&)> callback, const juce::File& file) { callback (file); }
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

// Opens the toolkit's own file dialog, on a desktop that has none.
void FileDialog::openToolkitDialog (const FileQuestion& question)
{
    juce::StringArray patterns;
    for (const auto& kind : question.kinds)
        patterns.add (kind.patterns);
    constexpr bool isNative = false;
    toolkitDialog = std::make_unique<juce::FileChooser> (question.title, juce::File (getStart (question)), patterns.joinIntoString (";"), isNative);
    using Browser = juce::FileBrowserComponent;
    const int saveOrOpen = question.toSave ? Browser::saveMode | Browser::warnAboutOverwriting : Browser::openMode;
    toolkitDialog->launchAsync (saveOrOpen | Browser::canSelectFiles, [this] (const juce::FileChooser& chooser)
    {
        const auto file = chooser.getResult();
        if (file != juce::File())
            callBack (std::move (onChosen), file);
    });
    letUserTypeName (juce::Component::getCurrentlyModalComponent());             // the dialog that has just opened
}

FileDialog::~FileDialog()
{
    if (! dialogProcess.isRunning())
        return;
    dialogProcess.kill();
    dialogProcess.waitForProcessToFinish (1000);
}

// Puts the desktop's dialog above the opener's window once it is there, and takes the chosen file from it once the user has closed it.
void FileDialog::timerCallback()
{
    if (dialogProcess.isRunning())
    {
        if (! isAboveOpener)
            isAboveOpener = putFileDialogAbove (opener);
        return;
    }
    stopTimer();
    const auto chosenPath = dialogProcess.readAllProcessOutput().trimCharactersAtEnd ("\n");
    if (chosenPath.startsWithChar ('/'))
        callBack (std::move (onChosen), juce::File (chosenPath));
}
}
