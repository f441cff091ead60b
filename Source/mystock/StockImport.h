// Finds the securities in a user's file: a text, a workbook or a picture of a list.
#pragma once

#include <dvex/lookups.h>
#include <juce_events/juce_events.h>

class parseStockFromFile
{
public:
    enum em_ReturnStyle { unreadable = 0, unsupported = 1, tooLarge = 2, nothingFound = 3, failed = 4, recognised = 5, inUse = 6, done = recognised };
    using Result = em_ReturnStyle;
    using Callback = std::function<void (em_ReturnStyle, const std::vector<v1::ObjInfo>&)>;

    parseStockFromFile() = default;
    ~parseStockFromFile();                               // waits for the thread, which stops soon

    // Answers once, on the message thread; an earlier import that still runs is given up and never answers.
    void start (const juce::File& file, Callback callback);
    void cancel();

    JUCE_DECLARE_SINGLETON (parseStockFromFile, true)

private:
    std::shared_ptr<std::atomic<bool>> isImportCancelled;        // of the latest import
    juce::ThreadPool threads { 1 };
};

using StockImport = parseStockFromFile;
using IsCancelled = std::function<bool()>;

// The securities that a text names by code or name: each once, sorted by code.
std::vector<v1::ObjInfo> extractStocks (const juce::String& text, const IsCancelled& isCancelled = {});

parseStockFromFile::em_ReturnStyle importStocks (const juce::File& file, std::vector<v1::ObjInfo>& found, const IsCancelled& isCancelled);
