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

DrawnLines::DrawnLines (const juce::File& source) : file (source)
{
    const juce::String expectedForm = R"({"qz_lines":[]})";
    for (const auto& entry : readElements (readJsonFile (file, expectedForm), "qz_lines"))
        lines.push_back (std::make_shared<Line_Data> (Line_Data::fromJson (entry)));
}

// What the present user has drawn for a security. All charts of the security share the same object, so that each shows every change.
std::shared_ptr<DrawnLines> DrawnLines::of (const juce::String& code)
{
    static std::map<juce::String, std::weak_ptr<DrawnLines>> linesByFile;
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

// Writes all drawings to their file, or deletes the file if there are none.
void DrawnLines::save()
{
    juce::Array<juce::var> entries;
    for (const auto& line : lines)
        entries.add (line->toJson());
    const auto content = lines.empty() ? juce::var() : makeObject ({ { "version", "1" }, { "qz_lines", entries } });
    const bool isSaved = writeJsonFile (file, content);  // deletes the file if there is no content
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

// Reads the looks that the present user has chosen for his drawing tools. The keys are spelled as in the files that users have.
void LineOptionMgr::load()
{
    const juce::String expectedForm = "[{}]";
    options.clear();
    for (const auto& entry : readElements (readJsonFile (drawingFolder().getChildFile ("LineOption.json"), expectedForm)))
    {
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
