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

// A plain font with the face and the height that stand under these keys.
juce::Font readFont (const juce::var& entry, const char* faceKey, const char* heightKey)
{
    const auto face = readText (entry, faceKey);
    const auto height = juce::jlimit (5.0f, 100.0f, static_cast<float> (readDouble (entry, heightKey, 15)));
    return { face.isNotEmpty() ? face : juce::String ("Microsoft YaHei"), height, juce::Font::plain };
}

// The drawing as an entry of the security's file, where every value is a text. An entry that this program couldn't read goes back as it came.
juce::var Line_Data::toJson() const
{
    if (! isReadable())
        return unreadableEntry;

    juce::Array<juce::var> points;
    for (const auto& point : keyPoints)
        points.add (makeObject ({ { "Time", juce::String (point.time) }, { "Price", toText (point.price) },
                                  { "Offset", juce::String (point.barsAhead) } }));

    return makeObject ({
        { "name", nameOf (*findTool (id)) }, { "Id", juce::String (id) }, { "Color", juce::String (static_cast<juce::int64> (style.colour)) },
        { "backgroundColor", juce::String (static_cast<juce::int64> (style.backgroundColour)) }, { "Text", text },
        { "Thick", toText (style.thick) }, { "LineMode", juce::String ((int) style.lineMode) },
        { "nameFont", style.font.getTypefaceName() }, { "SizeFont", toText (style.font.getHeight()) },
        { "BoldFont", style.font.isBold() ? "true" : "false" }, { "ItalicFont", style.font.isItalic() ? "true" : "false" },
        { "timePeriod", juce::String (timePeriod) }, { "recoveryRight", juce::String (recoveryRight) }, { "IsHide", isHidden ? "true" : "false" },
        { "KeyPoints", points } });
}

// Reads a drawing from the security's file. An entry of an unknown tool or with too few points can't be shown, but is kept for saving.
Line_Data Line_Data::fromJson (const juce::var& entry)
{
    Line_Data data;
    const auto* tool = findTool (readInt (entry, "Id"));
    const auto points = readElements (entry, "KeyPoints");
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
    data.timePeriod = readInt (entry, "timePeriod", -1);
    data.recoveryRight = readInt (entry, "recoveryRight", -1);
    data.isHidden = readBool (entry, "IsHide", true);    // a drawing without this key is hidden
    for (const auto& item : points)
        data.keyPoints.push_back ({ .price = readDouble (item, "Price"), .time = readInt64 (item, "Time"), .barsAhead = readInt (item, "Offset") });
    return data;
}
