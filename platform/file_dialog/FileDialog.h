// The desktop's own dialog for choosing a file. The toolkit's way to it changes the working directory, which must stay the run folder.
#pragma once

#include <functional>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

namespace platform
{

struct FileKind { juce::String name, patterns; };        // "*.jpg;*.png"

struct FileQuestion
{
    juce::String title;
    juce::File start;                                    // a folder, or the file that is proposed
    std::vector<FileKind> kinds;
    bool toSave = false;                                 // the dialog asks before a file is replaced
};

// Stands over the window of the opener, which owns this object, and closes with it at the latest. Meanwhile the program can be used.
class FileDialog final : private juce::Timer
{
public:
    // onChosen is not called when the user cancels. It may end this object.
    FileDialog (const juce::Component& opener, const FileQuestion& question, std::function<void (const juce::File&)> onChosen);
    ~FileDialog() override;

private:
    void openToolkitDialog (const FileQuestion& question);
    void timerCallback() override;

    const juce::Component& opener;
    std::function<void (const juce::File&)> onChosen;
    juce::ChildProcess dialogProcess;                    // zenity or kdialog
    bool isAboveOpener = false;
    std::unique_ptr<juce::FileChooser> toolkitDialog;    // on a desktop without a file dialog of its own
};

}
