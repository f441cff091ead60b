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
    void listFailed() override { hasFailed = true; repaint(); }
    void timerCallback() override { refresh(); }

    int  getNumRows() override { return data.getNumRows(); }
    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override;
    void listBoxItemClicked (int row, const juce::MouseEvent& event) override;
    void listWasScrolled() override;

    struct TopArticle { juce::String id {}; int row = 0; };
    int  getTopRow() const;
    TopArticle findTopArticleIfScrolled() const;
    void rememberTopArticle() { topArticle = findTopArticleIfScrolled(); }
    void requestArticlesInSight() { data.request (getTopRow()); }
    void refresh();
    void returnTo (const juce::String& article, int scrollPosition);
    void scrollBelowNewArticles();
    int  findRow (const juce::String& article, int firstRow) const;

    const NewsListData::Kind kind;
    NewsListData data { kind };
    bool hasFailed = false;
    TopArticle topArticle;                               // what the user sees first, to find it again when new articles have moved it down
    struct Place { juce::String article {}; int scroll = 0; } placeToRestore;    // where he left the list, until its articles are there
    juce::ListBox list { {}, this };
    RowHover hover { list };
};

juce::String addressOf (const NewsListRecord& article, NewsListData::Kind kind);
