#include "K_Chart/drawing/LineData.h"

#include <charconv>

#include "K_Chart/drawing/ToolTable.h"
#include "QZ_Common/Json.h"

namespace
{
// The shortest text that reads back as the same number.
juce::String toText (double number)
{
    char buffer[32];
    const auto end = std::to_chars (buffer, buffer + sizeof (buffer), number).ptr;
    return { buffer, static_cast<size_t> (end - buffer) };
}

juce::uint32 readColour (const juce::var& entry, const char* key) { return static_cast<juce::uint32> (readInt64 (entry, key)); }
}

float readThickness (const juce::var& entry, const char* key) { return juce::jlimit (0.5f, 20.0f, static_cast<float> (readDouble (entry, key, 1))); }

// A solid line if the file doesn't say.
LineMode readLineMode (const juce::var& entry, const char* key)
{
    constexpr int solid = (int) LineMode::solid, dashed = (int) LineMode::dashed;            // the first and the last
    return static_cast<LineMode> (juce::jlimit (solid, dashed, readInt (entry, key, solid)));
}

// Reads the font of a drawing's text from an entry of the user's files, where its face (the name of the font) and its
// height stand under these keys. The caller makes it bold or italic, if need be.
juce::Font readFont (const juce::var& entry, const char* faceKey, const char* heightKey)
{
    const auto face = readText (entry, faceKey);
    const auto heightInFile = static_cast<float> (readDouble (entry, heightKey, /*if missing*/ 15));

    // Whatever the file says, the text stays readable.
    const auto height = juce::jlimit (5.0f, 100.0f, heightInFile);
    return { face.isNotEmpty() ? face : juce::String ("Microsoft YaHei"), height, juce::Font::plain };
}

// Describes a drawing for the file that keeps what the user has drawn on the chart of a share. There, all values are
// texts.
juce::var Line_Data::toJson() const
{
    // What this program couldn't read from the file goes back as it came.
    if (! isReadable())
        return unreadableEntry;

    // A point right of the newest bar of the chart has the time of this bar. "Offset" tells how many bars it is ahead.
    juce::Array<juce::var> points;
    for (const auto& point : keyPoints)
        points.add (makeObject ({ { "Time", juce::String (point.time) }, { "Price", toText (point.price) },
                                  { "Offset", juce::String (point.barsAhead) } }));

    // `timePeriod` and `recoveryRight` tell on what kind of chart the drawing was made: how much time each of its bars
    // spans, and how its prices were adjusted for dividends.
    return makeObject ({
        { "name", nameOf (*findTool (id)) }, { "Id", juce::String (id) }, { "Color", juce::String (static_cast<juce::int64> (style.colour)) },
        { "backgroundColor", juce::String (static_cast<juce::int64> (style.backgroundColour)) }, { "Text", text },
        { "Thick", toText (style.thick) }, { "LineMode", juce::String ((int) style.lineMode) },
        { "nameFont", style.font.getTypefaceName() }, { "SizeFont", toText (style.font.getHeight()) },
        { "BoldFont", style.font.isBold() ? "true" : "false" }, { "ItalicFont", style.font.isItalic() ? "true" : "false" },
        { "timePeriod", juce::String (timePeriod) }, { "recoveryRight", juce::String (recoveryRight) }, { "IsHide", isHidden ? "true" : "false" },
        { "KeyPoints", points } });
}

// Reads one of the drawings that the user has made on the chart of a share or an index. An entry that this program
// can't show is kept as it is, so that it isn't lost when the file is written again.
Line_Data Line_Data::fromJson (const juce::var& entry)
{
    Line_Data data;
    const auto* tool = findTool (readInt (entry, "Id"));
    const auto points = readElements (entry, "KeyPoints");

    // The drawing can't be shown if its tool is unknown or if it has too few points.
    if (tool == nullptr || points.size() < tool->pointsToPlace)
    {
        data.unreadableEntry = entry;
        return data;
    }

    data.id = tool->entry.id;
    data.style.colour = readColour (entry, "Color");
    data.style.backgroundColour = readColour (entry, "backgroundColor");
    data.style.thick = readThickness (entry, "Thick");
    data.style.lineMode = readLineMode (entry, "LineMode");
    data.style.font = readFont (entry, "nameFont", "SizeFont");
    data.style.font.setBold (readBool (entry, "BoldFont"));
    data.style.font.setItalic (readBool (entry, "ItalicFont"));
    data.text = readText (entry, "Text");

    // The chart for which the drawing was made: the period that each of its bars stands for, such as a day, and the way
    // in which its prices were adjusted for dividends ("recovery right").
    data.timePeriod = readInt (entry, "timePeriod", -1);
    data.recoveryRight = readInt (entry, "recoveryRight", -1);

    // A drawing without this key is hidden.
    data.isHidden = readBool (entry, "IsHide", true);

    // A point has the time of its bar. Right of the newest bar, it has that one's time, and barsAhead counts on.
    for (const auto& item : points)
        data.keyPoints.push_back ({ .price = readDouble (item, "Price"), .time = readInt64 (item, "Time"), .barsAhead = readInt (item, "Offset") });
    return data;
}
