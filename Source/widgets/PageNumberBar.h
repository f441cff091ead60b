// Pages of a long list: previous, numbers around the current one, next, and a field to jump to a page.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

#include "widgets/TextEditors.h"

class CPageNumberBar : public juce::Component
{
public:
    CPageNumberBar();
    ~CPageNumberBar() override;

    void setPageCount (int count);
    int  getPageCount() const { return pageCount; }
    void setCurrentPage (int page);                      // 1 ... count; reports a change
    void showCurrentPage (int page);                     // reports nothing
    int  getCurrentPage() const { return currentPage; }  // 0: none yet

    std::function<void (int page)> onPage;

    // The numbers to show, and omittedPages for a gap between them. The first and the last page are always among them.
    static std::vector<int> getShownPages (int current, int count);
    static constexpr int omittedPages = 0;

    void resized() override;
    void lookAndFeelChanged() override;

private:
    class PageButton;

    void rebuildControls();
    std::vector<PageButton*> getShownButtons() const;    // from the left
    std::optional<int> readTypedPage();
    void jumpButtonClicked();
    void returnKeyPressed();

    int pageCount = 0, currentPage = 0;
    std::vector<std::unique_ptr<PageButton>> numbersAndEllipses;
    std::unique_ptr<PageButton> previousButton, nextButton, jumpButton;
    CCustomTextEditor pageEditor;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR (CPageNumberBar)
};
