#include "shell/framework/PageArea.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/MessageThread.h"
#include "constants/Literals.h"
#include "constants/Product.h"
#include "platform/paths/Paths.h"
#include "shell/framework/ComponentMgr.h"
#include "widgets/Placeholders.h"

PageArea::PageArea() : content (std::make_unique<BaseContent>()) { addAndMakeVisible (*content); }

// Shows a page as its page file describes it. Returns false if the file can't be read: then a notice in place of the
// page says so.
bool PageArea::showPage (const PageFile& page)
{
    const auto file = platform::fileInRunFolder (PageFolder).getChildFile (page.fileName);
    const auto layout = parseJson (file.loadFileAsString());

    // The former page or notice goes in any case. `openedFrom` has the menu entries that led here, for usage records.
    failure = nullptr;
    replaceContent (std::make_unique<BaseContent> (page.openedFrom));
    if (! layout.isObject())
    {
        getLogger().error ("<load_page>::{}: {}", page.fileName.toStdString(), file.existsAsFile() ? "no page" : "no such file");
        showFailure (page.fileName);
        return false;
    }

    content->setPageName (page.fileName);

    // A page that stands inside another page has the title of the outer one.
    if (page.titleOfOuterPage.isNotEmpty())
        content->setGroupName (page.titleOfOuterPage);

    // If the page contains a web page, `urlFilter` is called before the web page loads, and may change its address.
    content->urlFilter = page.changeAddress;

    // "Archive" holds the settings of the page. If the user has opened the page by an entry of a side bar, `realName`
    // tells the page the title of this entry. Some pages show a list of shares with this title.
    if (auto* settings = layout["Archive"].getDynamicObject(); settings != nullptr && page.chosenEntry.isNotEmpty())
        settings->setProperty ("realName", page.chosenEntry);

    content->buildFromLayout (layout, page.params, page.openingOptions);
    content->resized();
    return true;
}

void PageArea::showFailure (const juce::String& pageName)
{
    auto notice = std::make_unique<emptyData_Component>();
    notice->text = "页面加载失败"_s + " " + pageName;
    failure = std::move (notice);
    addAndMakeVisible (*failure);
    resized();
}

bool PageArea::hasFailed() const
{
    const auto* panel = content->findActiveComponent();
    return failure != nullptr || (panel != nullptr && panel->hasFailed());
}

// Puts a new page in place of the old one, which could otherwise still take commands that are meant for the new page.
void PageArea::replaceContent (std::unique_ptr<BaseContent> newContent)
{
    CComponentMgr::getInstance()->stopCommandsTo (*content);
    removeChildComponent (content.get());
    destroyLater (std::move (content));

    content = std::move (newContent);
    addAndMakeVisible (*content);
    resized();
}

void PageArea::setVisible (bool shouldBeVisible)
{
    Component::setVisible (shouldBeVisible);
    content->setVisible (shouldBeVisible);
}

void PageArea::resized()
{
    content->setBounds (getLocalBounds());
    if (failure != nullptr)
        failure->setBounds (getLocalBounds());
}
