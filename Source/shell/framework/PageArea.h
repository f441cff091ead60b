// The place of a page: shows one page file at a time, or says which one could not be read.
#pragma once

#include "shell/framework/BaseContent.h"

struct PageFile
{
    juce::String      fileName {};                       // "kline.json"
    juce::String      titleOfOuterPage {};               // of the page that holds this one
    juce::String      chosenEntry {};                    // title of the side bar's entry that opens it; told to the panel as "realName"
    ComponentParams   params {};
    juce::var         openingOptions {};
    juce::StringArray openedFrom {};
    std::function<void (juce::String& url)> changeAddress {};
};

class PageArea : public juce::Component
{
public:
    PageArea();

    bool showPage (const PageFile& page);                // false: a notice stands in its place
    bool hasFailed() const;                              // the page, or what its panel shows
    BaseContent& getContent() const { return *content; } // empty at first

    void setVisible (bool shouldBeVisible) override;     // the panels hear of it
    void resized() override;

private:
    void showFailure (const juce::String& pageName);
    void replaceContent (std::unique_ptr<BaseContent> newContent);

    std::unique_ptr<BaseContent> content;
    std::unique_ptr<juce::Component> failure;            // what a page that could not be built shows
};
