// Reading and writing the user's files so that a full disk, a crash or a broken file never costs what was there before.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include <juce_core/juce_core.h>

struct FileWriting
{
    bool ownerOnly = false;                              // readable by nobody else
    juce::String nameForUser {};                         // what he reads when his own file can't be written; empty: he isn't told
};

// Writes beside the file, flushes, checks, and renames over it. False: the old content is still there.
bool replaceFile (const juce::File& file, const void* data, size_t bytes, const FileWriting& options = {});
bool replaceFile (const juce::File& file, const juce::String& text, const FileWriting& options = {});    // UTF-8

// For records that may be lost: the jobs run in their order on a thread of their own, so that nobody waits for the disk.
void writeInBackground (std::function<void()> job);
void finishBackgroundWriting();                          // before such a file is read, and at the end

// Renames an unreadable file to <name>.bad. The callback gets the names of all such files on the message thread, whenever there is a new name.
void setFileAside (const juce::File& file);
void setUnreadableFilesCallback (std::function<void (const juce::String& names)> callback);

// The content of a file that is written again. Nothing: there is none, or it can't be read and has been set aside.
std::optional<std::string> readOwnFile (const juce::File& file);

// Nothing as content deletes the file. False: the disk took nothing; it is tried again, and readOwnFile gives the new content already.
bool writeOwnFile (const juce::File& file, const std::string& content, const FileWriting& options = {});

// The JSON in a file of the user. Void: no such file or an empty one, or it wasn't built like the example and has been set aside.
juce::var readJsonFile (const juce::File& file, const juce::String& example = "{}");

// As writeOwnFile; void deletes the file.
bool writeJsonFile (const juce::File& file, const juce::var& json, const FileWriting& options = {});
bool saveUnsavedFiles();                                 // the last try, at the end of the program; false: something is lost

// Called on the message thread with the names of what could not be written, and with none once all of it is saved.
void setUnsavedSettingsCallback (std::function<void (const juce::String& names)> callback);
