#include "K_Chart/drawing/LineStore.h"

#include "K_Chart/drawing/ToolTable.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserChange.h"
#include "QZ_Common/UserManager.h"
#include "widgets/Bubble.h"

namespace
{
juce::File drawingFolder() { return userFolder().getChildFile ("DrawLine"); }
}

// Reads from a file what the user has drawn on the charts of a security (a share, for instance). Each entry of
// "qz_lines" is a drawing.
DrawnLines::DrawnLines (const juce::File& source) : file (source)
{
    // A file that isn't built like this is damaged. It is set aside, and there are no drawings.
    const juce::String expectedForm = R"({"qz_lines":[]})";
    for (const auto& entry : readElements (readJsonFile (file, expectedForm), "qz_lines"))
        lines.push_back (std::make_shared<Line_Data> (Line_Data::fromJson (entry)));
}

// Finds the drawings that the present user has made on the charts of a share or an index, which has this code. All
// these charts share one object, so that each shows every change. It lives as long as a chart uses it.
std::shared_ptr<DrawnLines> DrawnLines::of (const juce::String& code)
{
    static std::map<juce::String, std::weak_ptr<DrawnLines>> linesByFile;

    // Each user has a folder of his own, so that the same code leads to another file when another user signs in.
    const auto file = drawingFolder().getChildFile (juce::File::createLegalFileName (code) + ".json");
    auto& knownLines = linesByFile[file.getFullPathName()];
    auto lines = knownLines.lock();
    if (lines == nullptr)
        lines = std::make_shared<DrawnLines> (file);
    knownLines = lines;
    return lines;
}

void DrawnLines::add (std::shared_ptr<Line_Data> line)
{
    lines.push_back (std::move (line));
    saveAndShow();
}

void DrawnLines::remove (const std::function<bool (const Line_Data&)>& unwanted)
{
    if (std::erase_if (lines, [&] (const auto& line) { return unwanted (*line); }) > 0)
        saveAndShow();
}

void DrawnLines::saveAndShow()
{
    save();
    changed.call();
}

// Writes all drawings that the user has made on the charts of a share or an index to their file.
void DrawnLines::save()
{
    juce::Array<juce::var> entries;
    for (const auto& line : lines)
        entries.add (line->toJson());

    // Without drawings, there is no content, and writeJsonFile() deletes the file.
    const auto content = lines.empty() ? juce::var() : makeObject ({ { "version", "1" }, { "qz_lines", entries } });
    const bool isSaved = writeJsonFile (file, content);

    // The user is told once that his drawings can't be saved, and not again after each change.
    if (! isSaved && ! hasReportedFailure)
        showBubble ("画线保存失败，请检查磁盘空间和写入权限"_s);
    hasReportedFailure = ! isSaved;
}

LineOptionMgr::LineOptionMgr()
{
    load();
    userChanged = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { load(); });
}

// The look with which the next drawing of a tool begins, if the user has chosen one.
std::optional<LineOption> LineOptionMgr::getOption (int tool) const
{
    const auto found = std::ranges::find (options, tool, &std::pair<int, LineOption>::first);
    return found != options.end() ? std::optional (found->second) : std::nullopt;
}

// Keeps the look with which the next drawing of a tool begins.
void LineOptionMgr::setOption (int tool, const LineOption& option)
{
    const auto found = std::ranges::find (options, tool, &std::pair<int, LineOption>::first);
    if (found != options.end())
        found->second = option;
    else
        options.emplace_back (tool, option);
    save();
}

// Reads how the next drawing of each tool will look, as the present user has chosen it: its lines, colours and font.
void LineOptionMgr::load()
{
    // A file that isn't a list of objects counts as damaged.
    const juce::String expectedForm = "[{}]";
    options.clear();
    const auto file = drawingFolder().getChildFile ("LineOption.json");
    for (const auto& entry : readElements (readJsonFile (file, expectedForm)))
    {
        // The keys must stay as they are in the files that users have, also the misspelled "BACKGROUDCOLOR".
        LineOption option;
        option.thick = readThickness (entry, "LINETHICK");
        option.lineMode = readLineMode (entry, "LINEMODE");
        option.colour = static_cast<juce::uint32> (readInt64 (entry, "COLOUR"));
        option.backgroundColour = static_cast<juce::uint32> (readInt64 (entry, "BACKGROUDCOLOR"));
        option.font = readFont (entry, "TYPEFACENAME", "FONTHEIGHT");
        option.font.setStyleFlags (readInt (entry, "STYLEFLAGS"));
        option.font.setItalic (readBool (entry, "FONTITALIC"));
        options.emplace_back (readInt (entry, "LINEID", noTool), option);
    }
}

void LineOptionMgr::save() const
{
    juce::Array<juce::var> entries;
    for (const auto& [tool, option] : options)
        entries.add (makeObject ({ { "LINEID", tool }, { "BACKGROUDCOLOR", static_cast<int> (option.backgroundColour) },
                                   { "COLOUR", static_cast<int> (option.colour) },
                                   { "TYPEFACENAME", option.font.getTypefaceName() }, { "FONTHEIGHT", option.font.getHeight() },
                                   { "STYLEFLAGS", option.font.getStyleFlags() }, { "FONTITALIC", option.font.isItalic() },
                                   { "LINETHICK", static_cast<int> (option.thick) }, { "LINEMODE", static_cast<int> (option.lineMode) } }));
    if (! writeJsonFile (drawingFolder().getChildFile ("LineOption.json"), entries))
        showBubble ("画线样式保存失败，请检查磁盘空间和写入权限"_s);
}

JUCE_IMPLEMENT_SINGLETON (LineOptionMgr)
