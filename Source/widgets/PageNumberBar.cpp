#include "widgets/PageNumberBar.h"

#include "widgets/DoubleClicks.h"
#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int height = 30, gap = 6, editorWidth = 50, buttonMargin = 9;
constexpr int maxNumbers = 7;
constexpr float fontHeight = 17.0f;
}

// A page number, a gap ("…"), or one of the words beside them.
class CPageNumberBar::PageButton : public juce::Button
{
public:
    explicit PageButton (const juce::String& caption) : juce::Button (caption), font (makeYaHeiFont (fontHeight))
    {
        setWantsKeyboardFocus (false);
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
    }

    int getPage() const { return page; }

    void setPage (int newPage, bool isCurrent)           // 0: a gap
    {
        page = newPage;
        gapOnly = page == 0;
        setName (gapOnly ? "…"_s : juce::String (page));
        setInterceptsMouseClicks (! gapOnly, false);
        setToggleState (isCurrent, juce::dontSendNotification);
        repaint();
    }

    int getPreferredWidth() const
    {
        return gapOnly ? height / 2 : juce::jmax (height, getTextWidth (font, getName()) + 2 * buttonMargin);
    }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        const bool on = getToggleState();
        if (on)
            g.fillAll (findColour (skin::tabBar::tabOn));
        else if (! gapOnly)
        {
            g.setColour (findColour (skin::sectorPicker::border));
            g.drawRect (getLocalBounds());
        }
        g.setColour (findColour (on                    ? skin::tabBar::textOn
                                 : over && isEnabled() ? skin::list::textOver
                                                       : skin::list::text)
                         .withMultipliedAlpha (isEnabled() ? 1.0f : 0.4f));
        g.setFont (font);
        drawText (g, getName(), getLocalBounds(), juce::Justification::centred, false);
    }

private:
    juce::Font font;
    bool gapOnly = false;
    int page = 0;
};

CPageNumberBar::CPageNumberBar()
    : previousButton (std::make_unique<PageButton> ("上一页"_s)), nextButton (std::make_unique<PageButton> ("下一页"_s)),
      jumpButton (std::make_unique<PageButton> ("跳转"_s))
{
    previousButton->onClick = [this] { setCurrentPage (currentPage - 1); };
    nextButton->onClick = [this] { setCurrentPage (currentPage + 1); };
    addAndMakeVisible (*previousButton);
    addAndMakeVisible (*nextButton);

    for (int i = 0; i < maxNumbers + 2; ++i)             // and two gaps
    {
        auto& button = *numberButtons.emplace_back (std::make_unique<DoubleClickCountsOnce<PageButton>> (juce::String()));
        button.onClick = [this, &button] { setCurrentPage (button.getPage()); };
        addChildComponent (button);
    }

    pageEditor.setInputRestrictions (6, "0123456789");
    pageEditor.setSelectAllWhenFocused (true);
    pageEditor.setEscapeAndReturnKeysConsumed (false);   // Escape closes the dialog
    pageEditor.setKeyboardType (juce::TextInputTarget::numericKeyboard);
    pageEditor.setFont (makeYaHeiFont (fontHeight));
    pageEditor.setJustification (juce::Justification::centred);
    pageEditor.onReturnKey = [this] { jumpToTypedPage (true); };
    jumpButton->onClick = [this] { jumpToTypedPage (false); };
    addAndMakeVisible (pageEditor);
    addAndMakeVisible (*jumpButton);
    rebuildControls();
}

CPageNumberBar::~CPageNumberBar() = default;

std::vector<int> CPageNumberBar::getShownPages (int current, int count)
{
    std::vector<int> pages;
    if (count <= maxNumbers)
    {
        for (int page = 1; page <= count; ++page)
            pages.push_back (page);
        return pages;
    }

    // First, last, and five around the current one.
    const int first = juce::jlimit (2, count - 5, current - 2), last = first + 4;
    pages.push_back (1);
    if (first > 2)
        pages.push_back (0);
    for (int page = first; page <= last; ++page)
        pages.push_back (page);
    if (last < count - 1)
        pages.push_back (0);
    pages.push_back (count);
    return pages;
}

void CPageNumberBar::setPageCount (int count)
{
    pageCount = juce::jmax (0, count);
    currentPage = juce::jmin (currentPage, pageCount);
    rebuildControls();
}

void CPageNumberBar::setCurrentPage (int page)
{
    if (page < 1 || page > pageCount || page == currentPage)
        return;
    showCurrentPage (page);
    if (onPage)
        onPage (page);
}

void CPageNumberBar::showCurrentPage (int page)
{
    currentPage = juce::jlimit (0, pageCount, page);
    rebuildControls();
}

void CPageNumberBar::jumpToTypedPage (bool holdWithinCount)
{
    const int page = pageEditor.getText().getIntValue();
    if (pageEditor.isEmpty())
        return;
    pageEditor.selectAll();                              // the next number replaces this one
    setCurrentPage (holdWithinCount ? juce::jlimit (1, juce::jmax (1, pageCount), page) : page);
}

void CPageNumberBar::rebuildControls()
{
    const auto pages = getShownPages (currentPage, pageCount);
    for (size_t i = 0; i < numberButtons.size(); ++i)
    {
        auto& button = *numberButtons[i];
        button.setVisible (i < pages.size());
        if (i < pages.size())
            button.setPage (pages[i], pages[i] == currentPage);
    }
    previousButton->setEnabled (currentPage > 1);
    nextButton->setEnabled (currentPage < pageCount);
    resized();
}

std::vector<CPageNumberBar::PageButton*> CPageNumberBar::getRow() const
{
    std::vector<PageButton*> row { previousButton.get() };
    for (const auto& button : numberButtons)
        if (button->isVisible())
            row.push_back (button.get());
    row.push_back (nextButton.get());
    return row;
}

void CPageNumberBar::resized()
{
    auto area = getLocalBounds().withHeight (height);
    const auto place = [&area] (juce::Component& component, int width)
    {
        component.setBounds (area.removeFromLeft (width));
        area.removeFromLeft (gap);
    };
    for (auto* button : getRow())
        place (*button, button->getPreferredWidth());
    place (pageEditor, editorWidth);
    place (*jumpButton, jumpButton->getPreferredWidth());
}

void CPageNumberBar::lookAndFeelChanged()
{
    pageEditor.applyColourToAllText (pageEditor.findColour (juce::TextEditor::textColourId));
}
