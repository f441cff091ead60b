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
    const juce::String expectedForm = R"({"qz_lines":[]})";                      // a file of another form is set aside
    for (const auto& entry : readElements (readJsonFile (file, expectedForm), "qz_lines"))
        lines.push_back (std::make_shared<Line_Data> (Line_Data::fromJson (entry)));
}

DrawnLines::~DrawnLines() = default;

// What the present user has drawn for a security. All charts that show it share one object, so each shows what another one changes.
std::shared_ptr<DrawnLines> DrawnLines::of (const juce::String& code)
{
    static std::map<juce::String, std::weak_ptr<DrawnLines>> linesOnShow;        // by the path of their file, which also tells the user
    const auto file = drawingFolder().getChildFile (juce::File::createLegalFileName (code) + ".json");
    auto& shared = linesOnShow[file.getFullPathName()];
    auto lines = shared.lock();
    if (lines == nullptr)
        shared = lines = std::make_shared<DrawnLines> (file);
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

void DrawnLines::save()
{
    juce::Array<juce::var> entries;
    for (const auto& line : lines)
        entries.add (line->toJson());
    const auto noFile = juce::var();                     // deletes the file: a security without drawings needs none
    const bool isSaved = writeJsonFile (file, lines.empty() ? noFile : makeObject ({ { "version", "1" }, { "qz_lines", entries } }));
    if (! isSaved && ! hasReportedFailure)
        showBubble ("画线保存失败，请检查磁盘空间和写入权限"_s);
    hasReportedFailure = ! isSaved;
}

//======================================================================================================================
JUCE_IMPLEMENT_SINGLETON (LineOptionMgr)

LineOptionMgr::LineOptionMgr()
{
    load();
    userChanged = subscribeToUserChange (UserChangeStep::loadNewUser, [this] { load(); });
}

LineOptionMgr::~LineOptionMgr()
{
    clearSingletonInstance();
}

// The look with which the next drawing of a tool begins, if the user has chosen one.
std::optional<LineOption> LineOptionMgr::getOption (int tool) const
{
    const auto found = std::ranges::find (options, tool, &std::pair<int, LineOption>::first);
    return found != options.end() ? std::optional (found->second) : std::nullopt;
}

void LineOptionMgr::setOption (int tool, const LineOption& option)
{
    if (const auto found = std::ranges::find (options, tool, &std::pair<int, LineOption>::first); found != options.end())
        found->second = option;
    else
        options.emplace_back (tool, option);
    save();
}

// Reads the looks that the present user has chosen for his drawing tools.
void LineOptionMgr::load()
{
    const juce::String expectedForm = "[{}]";            // a file of another form is set aside
    options.clear();
    for (const auto& entry : readElements (readJsonFile (drawingFolder().getChildFile ("LineOption.json"), expectedForm)))
    {
        LineOption option;
        option.thick = juce::jlimit (0.5f, 20.0f, static_cast<float> (readDouble (entry, "LINETHICK", 1)));
        option.lineMode = readLineMode (entry, "LINEMODE");
        option.colour = static_cast<juce::uint32> (readInt64 (entry, "COLOUR"));
        option.backgroundColour = static_cast<juce::uint32> (readInt64 (entry, "BACKGROUDCOLOR"));
        const auto face = readText (entry, "TYPEFACENAME");
        option.font = { face.isNotEmpty() ? face : juce::String ("Microsoft YaHei"),
                        juce::jlimit (5.0f, 100.0f, static_cast<float> (readDouble (entry, "FONTHEIGHT", 15))),
                        readInt (entry, "STYLEFLAGS") };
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
