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

// Where a file dialog begins: a folder with a slash at the end, followed by the proposed name if a file is to be saved.
juce::String getStart (const FileQuestion& question)
{
    // question.start is a folder, or else the file that is proposed.
    const bool isFolder = question.start.isDirectory();
    auto folder = isFolder ? question.start : question.start.getParentDirectory();
    if (! folder.isDirectory())
        folder = juce::File::getSpecialLocation (juce::File::userHomeDirectory);
    const bool proposesName = question.toSave && ! isFolder;
    const auto proposedName = proposesName ? question.start.getFileName() : juce::String();
    return folder.getFullPathName() + "/" + proposedName;
}

juce::String describe (const FileKind& kind) { return kind.name + " (" + kind.patterns.replaceCharacter (';', ' ') + ")"; }

// The desktop's file dialog is a program of its own. This makes the command that starts it if it is "kdialog". The user
// wants to open or save a file, and `opener` is the part of this program that has asked for it.
juce::StringArray makeKdialogCommand (const juce::Component& opener, const FileQuestion& question)
{
    // kdialog gets the number of the opener's window, so that the dialog belongs to this window.
    const juce::String openerWindow (reinterpret_cast<juce::pointer_sized_int> (opener.getWindowHandle()));

    // The user can choose which kinds of files he sees. The command has a line for each kind.
    juce::StringArray kinds;
    for (const auto& kind : question.kinds)
        kinds.add (describe (kind));
    return { "kdialog", "--title", question.title, "--attach", openerWindow,
             question.toSave ? "--getsavefilename" : "--getopenfilename", getStart (question), kinds.joinIntoString ("\n") };
}

// The desktop's file dialog is a program of its own. This makes the command that starts it if it is "zenity". The user
// wants to open or save a file.
juce::StringArray makeZenityCommand (const FileQuestion& question)
{
    juce::StringArray command { "zenity", "--file-selection", "--title=" + question.title, "--filename=" + getStart (question) };
    if (question.toSave)
        command.addArray ({ "--save", "--confirm-overwrite" });

    // The user can choose which kinds of files he sees. Each kind has patterns for their names, such as "*.jpg;*.png".
    for (const auto& kind : question.kinds)
    {
        // For zenity, IMG.JPG doesn't match *.jpg, so each pattern is also there in capital letters.
        const auto patterns = kind.patterns + " " + kind.patterns.toUpperCase();
        command.add ("--file-filter=" + describe (kind) + " | " + patterns.replaceCharacter (';', ' '));
    }
    return command;
}

// Returns the command that opens the desktop's own file dialog, or nothing if the desktop has none. Two programs can
// show such a dialog: kdialog suits the KDE desktop, and zenity all others.
juce::StringArray makeCommand (const juce::Component& opener, const FileQuestion& question)
{
    const bool hasZenity = isInstalled ("zenity"), isKde = juce::SystemStats::getEnvironmentVariable ("KDE_FULL_SESSION", {}) == "true";

    // Where one of the two is missing, the other one has to do.
    if (isInstalled ("kdialog") && (isKde || ! hasZenity))
        return makeKdialogCommand (opener, question);
    return hasZenity ? makeZenityCommand (question) : juce::StringArray();
}

// Returns the number of the process that has started this one.
int getParentProcess (unsigned long process)
{
    // The system describes process 56 in a text like "56 (zenity) S 12": its name, its state, and 12 as the process
    // that has started it. The name may contain brackets, too, so the last one counts.
    const auto description = juce::File ("/proc/" + juce::String (process) + "/stat").loadFileAsString();
    const auto stateAndParent = description.fromLastOccurrenceOf (") ", false, false);
    constexpr int startOfParent = 2;
    return stateAndParent.substring (startOfParent).getIntValue();
}

// Whether a window is a file dialog that has just opened. The desktop's file dialog is a program that this one starts.
bool isNewFileDialog (Window window)
{
    // A dialog that has an owner, the window above which it lies, isn't new any more.
    const bool isOwnWindow = findPeer (window) != nullptr;
    if (isOwnWindow || getOwner (window) != 0)
        return false;

    // The window itself names the process that it belongs to, but not all windows do so.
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

// The desktop's file dialog belongs to another program, which this one has started. Puts the dialog above its owner,
// where it stays. False: the dialog isn't there yet.
bool putFileDialogAbove (const juce::Component& owner)
{
    // A peer is the toolkit's object for a window of this program.
    const auto* ownerPeer = owner.getPeer();
    const auto windows = getWindowsFrontToBack();
    const auto fileDialog = std::ranges::find_if (windows, isNewFileDialog);
    if (ownerPeer == nullptr || fileDialog == windows.end())
        return false;
    setOwner (*fileDialog, getWindow (*ownerPeer));

    // Window managers don't do this for the file dialogs of GTK 4.
    centreOver (*fileDialog, getWindow (*ownerPeer));

    // Sends the requests to the desktop at once.
    XFlush (getDisplay());
    return true;
}

// Lets the user type the file's name as soon as the toolkit's file dialog opens, and close the dialog by Escape.
void letUserTypeName (juce::Component* dialog)
{
    // So the toolkit gives the keyboard to the first field in the dialog, and not to the dialog itself.
    dialog->setWantsKeyboardFocus (false);

    // The field for the name is the only text editor in the dialog. It becomes the first field.
    constexpr int first = 1, cancelled = 0;
    for (auto* part : juce::KeyboardFocusTraverser().getAllComponents (dialog))
        if (auto* nameField = dynamic_cast<juce::TextEditor*> (part))
        {
            nameField->setExplicitFocusOrder (first);
            nameField->onEscapeKey = [dialog] { dialog->exitModalState (cancelled); };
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

// Opens the toolkit's own file dialog, because the desktop has none.
void FileDialog::openToolkitDialog (const FileQuestion& question)
{
    // The user sees only files whose names match one of these patterns, such as "*.txt".
    juce::StringArray patterns;
    for (const auto& kind : question.kinds)
        patterns.add (kind.patterns);
    constexpr bool isNative = false;
    toolkitDialog = std::make_unique<juce::FileChooser> (question.title, juce::File (getStart (question)), patterns.joinIntoString (";"), isNative);
    using Browser = juce::FileBrowserComponent;
    const int saveOrOpen = question.toSave ? Browser::saveMode | Browser::warnAboutOverwriting : Browser::openMode;
    toolkitDialog->launchAsync (saveOrOpen | Browser::canSelectFiles, [this] (const juce::FileChooser& chooser)
    {
        // The file is empty if the user has cancelled. `onChosen` is moved out, because it may delete this object.
        const auto file = chooser.getResult();
        if (file != juce::File())
            callBack (std::move (onChosen), file);
    });

    // The modal component is the dialog that has just opened.
    letUserTypeName (juce::Component::getCurrentlyModalComponent());
}

FileDialog::~FileDialog()
{
    if (! dialogProcess.isRunning())
        return;
    dialogProcess.kill();
    dialogProcess.waitForProcessToFinish (1000);
}

// The desktop's file dialog is a program of its own. While it runs, this is called again and again, and once more after
// the user has closed the dialog.
void FileDialog::timerCallback()
{
    // The dialog appears some time after its program has started. Then it is put above the window that opened it.
    if (dialogProcess.isRunning())
    {
        if (! isAboveOpener)
            isAboveOpener = putFileDialogAbove (opener);
        return;
    }
    stopTimer();

    // The dialog has written the path of the chosen file as its output, or no path if the user has cancelled it.
    // `onChosen` is moved out, because it may delete this object.
    const auto chosenPath = dialogProcess.readAllProcessOutput().trimCharactersAtEnd ("\n");
    if (chosenPath.startsWithChar ('/'))
        callBack (std::move (onChosen), juce::File (chosenPath));
}
}
