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

// Returns the address of the web page that shows an article. Announcements of companies have a page each. Research
// papers share one, and its address also tells which paper it is to show.
juce::String addressOf (const NewsListRecord& article, NewsListData::Kind kind)
{
    if (kind == NewsListData::Kind::announcements)
        return article.link;
    const auto& addressOfPaper = article.content;

    // In the date, "%20" stands for the blank before the time. urlEncode() writes a "+" for it.
    const auto date = urlEncode (article.date).replace ("+", "%20");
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

// Returns what the list of articles needs so that the user can go on reading where he was when he comes back to the
// page: the first article that he sees, and how far the list is scrolled.
juce::var CNewsListView::getPageState() const
{
    // If the list isn't scrolled, there is nothing to remember: he will see the newest articles.
    const auto article = findTopArticleIfScrolled().id;
    if (article.isEmpty())
        return {};

    const auto placeInList = makeObject ({ { "Article", article }, { "Scrolled", list.getViewport()->getViewPositionY() } });
    return makeObject ({ { "List", placeInList } });
}

int CNewsListView::getTopRow() const { return list.getViewport()->getViewPositionY() / rowHeight; }

// Brings the list of articles up to date, as the server may have newer ones.
void CNewsListView::refresh()
{
    // Marks all articles as outdated. They stay in the list until they have been loaded again.
    data.refresh();

    // New articles will move the others down. The list then scrolls to the one that is at the top now.
    rememberTopArticle();
    requestArticlesInSight();
}

void CNewsListView::listWasScrolled() { rememberTopArticle(); requestArticlesInSight(); }

// Finds the first article that the user sees. When new articles move it down, the list scrolls to it, so that he can go
// on reading. At the beginning of the list, the id is empty: he sees the new articles as they come.
CNewsListView::TopArticle CNewsListView::findTopArticleIfScrolled() const
{
    // There is no record yet if the article hasn't been loaded.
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

// The user has come back to the list of articles. Scrolls to where he left it, so that he can go on reading.
void CNewsListView::returnTo (const juce::String& articleId, int scrollPosition)
{
    list.getViewport()->setViewPosition (0, scrollPosition);

    // This article was at the top then. If newer ones have moved it down since, the list scrolls down to it.
    topArticle = { .id = articleId, .row = scrollPosition / rowHeight };
    scrollBelowNewArticles();
}

// New articles at the beginning of the list have moved the others down. Scrolls down as far, so that the user still
// sees the same ones.
void CNewsListView::scrollBelowNewArticles()
{
    // `topArticle` is the first article that he saw, with its former row. It may have disappeared from the list.
    const int newRow = findRow (topArticle.id, topArticle.row);
    if (newRow < 0)
        return;
    const int numNewArticles = newRow - topArticle.row;
    list.getViewport()->setViewPosition (0, list.getViewport()->getViewPositionY() + numNewArticles * rowHeight);
}

// Finds the row in which an article is now, or returns -1. The search begins at `firstRow`, where the article was
// before: new articles only move the others down.
int CNewsListView::findRow (const juce::String& articleId, int firstRow) const
{
    // There is no record yet of an article that hasn't been loaded.
    for (int row = firstRow; row < data.getNumRows(); ++row)
        if (const auto* record = data.getRecord (row); record != nullptr && record->id == articleId)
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
