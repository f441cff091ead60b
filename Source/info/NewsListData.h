// The newest announcements or research papers, page by page as somebody scrolls down to them.
#pragma once

#include <map>

#include "QZ_Common/LibraryQuestion.h"

struct NewsListRecord { juce::String id {}, secName {}, title {}, date {}, link {}, content {}; };

class CGongGaoData
{
public:
    enum class Kind { announcements, papers };
    static constexpr int pageSize = 50, mostRows = 500;

    struct Listener
    {
        virtual ~Listener() = default;
        virtual void listArrived() = 0;
        virtual void listFailed() = 0;
    };

    explicit CGongGaoData (Kind itsKind) : kind (itsKind) {}

    juce::String getKindName() const;                    // "公告"
    int getNumRows() const { return numRows; }
    const NewsListRecord* getRecord (int row) const;     // null: not there yet

    void request (int row);                              // its page, and the next one
    void refresh();                                      // pages are asked for again; what is there stays until then

    Listener* listener = nullptr;

private:
    struct Page
    {
        std::vector<NewsListRecord> records;
        int lengthOfList = 0;                            // articles on all pages, when this page was loaded
        bool needsLoading = true;
        std::unique_ptr<LibraryQuestion> question;       // repeats itself after a failure
    };

    void loadPage (int number);
    void takePage (int number, const juce::var& answer);
    void markOutdatedPages (int lengthOfList);
    void tellFailure() { if (listener != nullptr) listener->listFailed(); }

    const Kind kind;
    int numRows = 0;
    std::map<int, Page> pages;                           // from 1
};

using NewsListData = CGongGaoData;
