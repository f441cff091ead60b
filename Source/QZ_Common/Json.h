// Reading JSON from servers and web pages, which write numbers as texts and nested objects as JSON texts at will.
// Every function copes with a missing key and with a value that is no object.
#pragma once

#include <string>

#include <dvex/status.h>
#include <juce_core/juce_core.h>

juce::var parseJson (const std::string& json);           // void when it is no JSON object or array
juce::var parseJson (const juce::String& json);

juce::String readText (const juce::var& object, const juce::Identifier& key);             // numbers as text too
int          readInt (const juce::var& object, const juce::Identifier& key, int defaultValue = 0);
int64_t      readInt64 (const juce::var& object, const juce::Identifier& key, int64_t defaultValue = 0);
double       readDouble (const juce::var& object, const juce::Identifier& key, double defaultValue = 0.0);
bool         readBool (const juce::var& object, const juce::Identifier& key, bool defaultValue = false);   // "true", "1" and 1 too

// Whether the server has done what was asked, by the code in its answer.
inline bool isAccepted (const juce::var& answer, dvex::getter_indicator status)
{
    return status != dvex::getter_indicator::failed && readInt (answer, "code") == 200;
}

// An object or array that may have been sent as a JSON text. Void when it is neither.
juce::var readNested (const juce::var& object, const juce::Identifier& key);

// The elements of an array value; nothing for anything else. Usable in a range-for, also on a temporary value.
juce::Array<juce::var> readElements (const juce::var& array);
juce::Array<juce::var> readElements (const juce::var& object, const juce::Identifier& key);
juce::StringArray readTexts (const juce::var& array);    // the elements as texts

juce::var makeObject (const juce::NamedValueSet& members);                   // makeObject ({ { "Code", code }, { "Row", row } })

bool isBuiltLike (const juce::var& value, const juce::var& example);         // has arrays and objects wherever the example has some

// Most pushes of the library: something at a path was made, changed or deleted.
struct NodePush
{
    enum Kind { none = 0, changed = 1101, deleted = 1102, set = 1103 };

    Kind kind = none;                                    // none: it was no such push
    juce::String path {}, content {};                    // content: as it was sent, when that is a text or a number
    juce::var value {};                                  // the object or array in it, sent as such or as a JSON text
};
NodePush parsePush (const std::string& json);
