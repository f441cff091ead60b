#include "K_Chart/page/NewsMarks.h"

#include <dvex/news.h>

#include "constants/Labels.h"
#include "shell/framework/FeatureWindows.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int flamePicture = 4, litFlamePicture = 5;
constexpr int narrowest = 250, widest = 480, rowHeight = 25;
constexpr int closeDelay = 200;                          // milliseconds to get from a mark to its list
}

juce::String NewsItem::getText() const { return (isAnnouncement() ? "【公告】"_s : "【新闻】"_s) + title; }

//======================================================================================================================
// The articles of one day, below its flame.
class HintInfo final : public juce::Component, private juce::ListBoxModel
{
public:
    explicit HintInfo (const std::vector<NewsItem>& shown) : items (shown), font (makeYaHeiFont (16.0f))
    {
        rows.setModel (this);
        rows.setRowHeight (rowHeight);
        rows.setMouseMoveSelectsRows (true);
        rows.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
        addAndMakeVisible (rows);
        setAlwaysOnTop (true);
        int width = narrowest;
        for (const auto& item : items)
            width = juce::jlimit (width, widest, getTextWidth (font, item.getText()) + 12);
        setSize (width, rowHeight * (int) items.size() + 2);
    }

    std::function<void (const NewsItem& item)> onChosen;

    void paint (juce::Graphics& g) override
    {
        g.fillAll (findColour (skin::newsHint::fill));
        g.setColour (findColour (skin::newsHint::border));
        g.drawRect (getLocalBounds());
    }

    void resized() override { rows.setBounds (getLocalBounds().reduced (1)); }

private:
    int getNumRows() override { return (int) items.size(); }

    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override
    {
        if (row < 0 || row >= getNumRows())
            return;
        if (selected)
            g.fillAll (findColour (skin::newsHint::rowOver));
        g.setColour (findColour (selected ? skin::newsHint::textOver : skin::newsHint::text));
        g.setFont (font);
        drawText (g, items[(size_t) row].getText(), 0, 0, width, height, juce::Justification::centredLeft, true);
    }

    void listBoxItemClicked (int row, const juce::MouseEvent&) override
    {
        if (row >= 0 && row < getNumRows() && onChosen != nullptr)
            onChosen (items[(size_t) row]);
    }

    juce::MouseCursor getMouseCursorForRow (int) override { return juce::MouseCursor::PointingHandCursor; }

    std::vector<NewsItem> items;
    juce::Font font;
    juce::ListBox rows;
};

//======================================================================================================================
InfoLandMine::InfoLandMine (CK_Data& bars, const CK_View<CK_Data>& candles) : data (bars), view (candles) {}
InfoLandMine::~InfoLandMine() = default;

// Asks for the news of the security. An empty answer may be a failure, or there may be no news yet: the question is asked again later.
void InfoLandMine::reload()
{
    const int number = newsRequest.startNew();
    retry.cancel();
    if (codeOfNews.isEmpty())
        return;

    const auto onAnswer = [number] (InfoLandMine& self, const std::string&, const v1::NewsOfDays& answer)
    {
        if (! self.newsRequest.isLatest (number))
            return;
        if (answer.empty())
            return self.retry.schedule();
        self.retry.resetPause();
        self.news.clear();
        for (const auto& [milliseconds, articles] : answer)
            for (const auto& [title, link] : articles)
                self.news[(int64_t) (milliseconds / 1000)].push_back ({ juce::String (title), juce::String (link) });
        self.refresh();
    };
    v1::QZdata_getNews (codeOfNews.toStdString(), toMessageThread (*this, onAnswer));
}

// After the security, the period or the bars on show changed. Only shares have news, and only daily bars have marks.
void InfoLandMine::refresh()
{
    const bool showsNews = data.getPeriod() == dayBars && ! data.getSecurity().isIndex();
    if (showsNews && codeOfNews != data.getCode())
    {
        codeOfNews = data.getCode();
        news.clear();
        retry.resetPause();                              // retries begin with the shortest pause again
        reload();
    }

    marks.clear();
    if (showsNews && ! news.empty())
    {
        const auto flame = getEmbeddedImage (flamePicture).getBounds();
        for (int i = std::max (data.getFirstIndex(), 0); i <= data.getLastIndex(); ++i)
            if (const auto time = data.getBarTime (i); news.count (time) != 0)
            {
                const int centre = (int) view.getSlots().getCentre (i - data.getFirstIndex());
                marks.push_back ({ time, flame.withCentre ({ centre, getHeight() / 2 }) });
            }
    }

    const bool isOpenMarkOnShow = std::any_of (marks.begin(), marks.end(), [this] (const Mark& mark) { return mark.time == timeOfOpenMark; });
    if (timeOfOpenMark != noMark && ! isOpenMarkOnShow)
        closeList();
    repaint();
}

std::vector<int64_t> InfoLandMine::getMarkedTimes() const
{
    std::vector<int64_t> times;
    for (const auto& mark : marks)
        times.push_back (mark.time);
    return times;
}

void InfoLandMine::resized() { refresh(); }

const InfoLandMine::Mark* InfoLandMine::findMark (juce::Point<int> position) const
{
    const auto found = std::ranges::find_if (marks, [position] (const Mark& mark) { return mark.area.expanded (1).contains (position); });
    return found != marks.end() ? &*found : nullptr;
}

bool InfoLandMine::hitTest (int x, int y) { return findMark ({ x, y }) != nullptr; }

void InfoLandMine::paint (juce::Graphics& g)
{
    const auto flame = getEmbeddedImage (flamePicture), lit = getEmbeddedImage (litFlamePicture);
    for (const auto& mark : marks)
        g.drawImageAt (mark.time == timeOfOpenMark ? lit : flame, mark.area.getX(), mark.area.getY());
}

// Over a mark, its list of articles opens.
void InfoLandMine::mouseMove (const juce::MouseEvent& event)
{
    const auto* mark = findMark (event.getPosition());
    if (mark == nullptr)
        return;
    stopTimer();                                         // which would close the open list
    if (mark->time != timeOfOpenMark)
        showList (*mark);
}

void InfoLandMine::mouseExit (const juce::MouseEvent&) { startTimer (closeDelay); }

// Runs since the mouse left the mark, perhaps for its list. The list closes once the mouse is on neither of them.
void InfoLandMine::timerCallback()
{
    const auto* markUnderMouse = findMark (getMouseXYRelative());
    const bool isOnMark = markUnderMouse != nullptr && markUnderMouse->time == timeOfOpenMark;
    const bool isOnList = articleList != nullptr && articleList->getLocalBounds().contains (articleList->getMouseXYRelative());
    if (! isOnMark && ! isOnList)
        closeList();
}

// Below the mark, within the window. A click on an article closes the list and opens the article.
void InfoLandMine::showList (const Mark& mark)
{
    closeList();
    auto* window = getTopLevelComponent();
    timeOfOpenMark = mark.time;
    articleList = std::make_unique<HintInfo> (news[mark.time]);
    articleList->onChosen = [this] (const NewsItem& chosen)
    {
        // Later, because this click is still the list's.
        juce::MessageManager::callAsync ([item = chosen, alive = SafePointer<InfoLandMine> (this)]
        {
            if (alive != nullptr)
                alive->closeList();
            runCallback (getFeatureWindows().showArticle, item.link, item.isAnnouncement());
        });
    };

    const auto corner = window->getLocalPoint (this, mark.area.getBottomLeft());
    const int width = std::min (articleList->getWidth(), window->getWidth());
    const int height = std::min (articleList->getHeight(), window->getHeight() - corner.y);          // a longer list scrolls
    articleList->setBounds (std::min (corner.x, window->getWidth() - width), corner.y, width, height);
    window->addAndMakeVisible (*articleList);
    repaint();
}

void InfoLandMine::closeList()
{
    stopTimer();
    articleList = nullptr;
    timeOfOpenMark = noMark;
    repaint();
}
