#include "info/NewsList.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Text.h"
#include "constants/Servers.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int rowHeight = 26, scrollBarWidth = 13, refreshInterval = 300000, margin = 5, dateWidth = 100, dateMargin = 15;
}

// The address of the web page that shows an article. The page for research papers is told which paper it is to show.
juce::String addressOf (const NewsListRecord& article, NewsListData::Kind kind)
{
    if (kind == NewsListData::Kind::announcements)
        return article.link;
    const auto& addressOfPaper = article.content;
    const auto date = urlEncode (article.date).replace ("+", "%20");             // the blank before the time is written so
    return WebPageBaseUrl.toString() + "/info_detail/2?url=" + urlEncode (addressOfPaper) + "&title=" + urlEncode (article.title) + "&date=" + date;
}

CNewsListView::CNewsListView (const PanelContext& context, NewsListData::Kind itsKind) : BaseComponent (context), kind (itsKind)
{
    list.setRowHeight (rowHeight);
    list.setWantsKeyboardFocus (false);
    list.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    list.getViewport()->setScrollBarThickness (scrollBarWidth);
    addAndMakeVisible (list);

    const auto state = getStateToRestore()["List"];
    placeToRestore = { readText (state, "Article"), readInt (state, "Scrolled") };
    data.listener = this;
    requestArticlesInSight();
    startTimer (refreshInterval);
}

// When the user comes back to the page, he goes on reading where he was. At the beginning of the list, there is nothing to remember.
juce::var CNewsListView::getPageState() const
{
    const auto article = findTopArticleIfScrolled().id;
    if (article.isEmpty())
        return {};
    return makeObject ({ { "List", makeObject ({ { "Article", article }, { "Scrolled", list.getViewport()->getViewPositionY() } }) } });
}

int CNewsListView::getTopRow() const { return list.getViewport()->getViewPositionY() / rowHeight; }

// Asks for the newest articles, and remembers what the user is reading, so that he can go on there when they come.
void CNewsListView::refresh()
{
    data.refresh();
    rememberTopArticle();
    requestArticlesInSight();
}

void CNewsListView::listWasScrolled() { rememberTopArticle(); requestArticlesInSight(); }

// The first article that the user sees. Its id is empty if the list isn't scrolled, or if the article hasn't come yet.
CNewsListView::TopArticle CNewsListView::findTopArticleIfScrolled() const
{
    const int row = getTopRow();
    const auto* article = data.getRecord (row);
    const bool isScrolled = row > 0;
    return isScrolled && article != nullptr ? TopArticle { article->id, row } : TopArticle();
}

// Shows the articles that the server has sent. The user goes on reading where he was, even if new articles have moved
// the others down.
void CNewsListView::listArrived()
{
    hasFailed = false;
    list.updateContent();

    // If he has just come back to the page, the list scrolls to where he left it. This is done only once.
    const auto placeOfLastVisit = std::exchange (placeToRestore, {});
    const bool hasComeBack = placeOfLastVisit.scroll > 0;

    // If he has been on the page all the time and has scrolled down, `topArticle` is the first article that he saw. New
    // articles may have moved this one down, so the list scrolls after it. If he hasn't scrolled, the list stays at the
    // beginning, where he sees the new articles.
    const bool isTopArticleKnown = topArticle.id.isNotEmpty();
    if (hasComeBack)
        returnTo (placeOfLastVisit.article, placeOfLastVisit.scroll);
    else if (isTopArticleKnown)
        scrollBelowNewArticles();
    else
        rememberTopArticle();

    requestArticlesInSight();
    repaint();
}

// Scrolls to where the user left the list, and then further down if new articles have moved his article down.
void CNewsListView::returnTo (const juce::String& article, int scrollPosition)
{
    list.getViewport()->setViewPosition (0, scrollPosition);
    topArticle = { .id = article, .row = scrollPosition / rowHeight };
    scrollBelowNewArticles();
}

// Scrolls down to the article that was at the top before new articles moved it down.
void CNewsListView::scrollBelowNewArticles()
{
    const int newRow = findRow (topArticle.id, topArticle.row);
    if (newRow < 0)
        return;
    const int numNewArticles = newRow - topArticle.row;
    list.getViewport()->setViewPosition (0, list.getViewport()->getViewPositionY() + numNewArticles * rowHeight);
}

// The row of an article, searched from the first row downwards, or -1 if it isn't there.
int CNewsListView::findRow (const juce::String& article, int firstRow) const
{
    for (int row = firstRow; row < data.getNumRows(); ++row)
        if (const auto* record = data.getRecord (row); record != nullptr && record->id == article)
            return row;
    return -1;
}

void CNewsListView::resized() { list.setBounds (placeTabBarAndGetRest()); requestArticlesInSight(); }

void CNewsListView::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    if (data.getNumRows() == 0 && hasFailed)
        drawFailure (g, list.getBounds());
}

void CNewsListView::paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool)
{
    g.fillAll (findColour (skin::window::background));
    g.setColour (findColour (row == hover.getRow() ? skin::list::lineHover : skin::list::grid));
    g.fillRect (0, height - 1, width, 1);

    const auto* article = data.getRecord (row);
    if (article == nullptr)
        return;
    g.setFont (makeYaHeiFont (18.0f));
    auto area = juce::Rectangle<int> (width, height).reduced (margin, 0);
    const auto drawFromLeft = [&] (const juce::String& text)
    {
        drawText (g, text, area.removeFromLeft (getTextWidth (g.getCurrentFont(), text)), juce::Justification::centredLeft, false);
    };
    g.setColour (findColour (skin::list::newsTag));
    drawFromLeft ("[" + data.getKindName() + "]");
    g.setColour (findColour (skin::list::text));
    const auto& company = article->secName;
    if (kind == NewsListData::Kind::papers && company.isNotEmpty())
        drawFromLeft (company + ":  ");

    const auto dateArea = area.removeFromRight (dateWidth).withTrimmedRight (dateMargin);
    const auto dayWithoutTime = article->date.upToFirstOccurrenceOf (" ", false, false);
    drawText (g, article->title, area, juce::Justification::centredLeft, true);
    drawText (g, dayWithoutTime, dateArea, juce::Justification::centredRight, false);
}

void CNewsListView::listBoxItemClicked (int row, const juce::MouseEvent& event)
{
    const auto* article = data.getRecord (row);
    if (article != nullptr && event.mods.isLeftButtonDown())
        WebDialog::getInstance()->showUrl (addressOf (*article, kind));
}
