// Flames over the days with news or announcements of the security. The mouse on one opens the list of its articles.
#pragma once

#include <map>
#include <vector>

#include <dvex/news.h>

#include "K_Chart/pane/ChartView.h"
#include "K_Chart/series/BarSeries.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/Renewal.h"

struct NewsItem
{
    bool isAnnouncement() const { return ! link.contains ("10/xw/"); }           // the folder of news
    juce::String getText() const;                        // "【新闻】..."

    juce::String title, link;
};

class HintInfo;

class InfoLandMine final : public juce::Component, private juce::Timer
{
public:
    InfoLandMine (CK_Data& bars, const CK_View<CK_Data>& candles);
    ~InfoLandMine() override;

    void refresh();                                      // after the security, the period or the bars on show changed
    void reload();                                       // after the connection came back

    struct Mark { int64_t time; juce::Rectangle<int> area; };
    const std::vector<Mark>& getMarks() const { return marks; }

    bool hitTest (int x, int y) override;                // only the marks take the mouse
    void mouseMove (const juce::MouseEvent&) override;
    void mouseExit (const juce::MouseEvent&) override;
    void paint (juce::Graphics&) override;
    void resized() override;

private:
    static constexpr int64_t noDay = 0;

    void newsArrived (const v1::NewsOfDays& newsOfDays);
    void loadNews (const juce::String& code);
    void placeMarks();
    void showList (const Mark& mark);
    void openArticle (const NewsItem& article);
    void closeList();
    const Mark* findMark (juce::Point<int> position) const;
    void timerCallback() override;

    CK_Data& data;
    const CK_View<CK_Data>& view;
    juce::String codeOfNews;                             // whose news is held, or on its way
    RequestNumber newsRequest;
    Renewal retry { [this] { reload(); } };
    std::map<int64_t, std::vector<NewsItem>> news;       // by bar time
    std::vector<Mark> marks;
    int64_t dayOfOpenList = noDay;                       // the time of its bar
    std::unique_ptr<HintInfo> articleList;
};
