// "GongGaoList" and "YanBaoList": the newest announcements and research papers. A click opens one.
#pragma once

#include "info/NewsListData.h"
#include "shell/framework/BaseComponent.h"
#include "widgets/RowHover.h"

class CNewsListView final : public BaseComponent, private NewsListData::Listener, private juce::ListBoxModel, private juce::Timer
{
public:
    CNewsListView (const PanelContext& context, NewsListData::Kind kind);

    juce::var getPageState() const override;             // how far the list is scrolled, and the article there
    void reloadData() override { refresh(); }
    void resized() override;
    void paint (juce::Graphics& g) override;

private:
    void listArrived() override;
    void listFailed() override;
    void timerCallback() override { refresh(); }

    int  getNumRows() override { return data.getNumRows(); }
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent& event) override;
    void listWasScrolled() override;

    int  getTopRow() const;
    void refresh();
    void requestRowsInSight();
    void followReadersArticle();

    const NewsListData::Kind kind;
    NewsListData data { kind };
    bool hasFailed = false;
    // The top row, to find it again among new ones; no article: at the top, or not there yet
    struct { juce::String article {}; int row = 0; } readersPlace;
    int scrollOfLastVisit = 0;                           // how far the list was scrolled when the page was left, until its rows are there
    juce::ListBox list { {}, this };
    RowHover hover { list };
};

juce::String addressOf (const NewsListRecord& article, NewsListData::Kind kind);
