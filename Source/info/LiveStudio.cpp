#include "info/LiveStudio.h"

#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"
#include "shell/framework/PageCommands.h"
#include "web/WebWindows.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"

namespace
{
constexpr int studioPicture = 79;

void openRecordings() { CLiveWindow::getInstance()->openRoom (LiveVideoPageUrl, "回看历史"_s); }
}

LiveComponent::LiveComponent (const PanelContext& context) : BaseComponent (context)
{
    addChildComponent (overlay);
    overlay.onStateClicked = [this] { reportUse ("观看"_s); };
    overlay.onEnterRoom = [this] { openSelectorZbjPage (getComponentName()); };
    overlay.onPlayback = openRecordings;
    data.listener = this;
    request();
}

void LiveComponent::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    historyButton = std::make_unique<CHvButtonEx> ("历史解盘课>>"_s);
    for (const int id : { skin::button::fill, skin::button::fillHover, skin::button::fillOn })
        historyButton->setColour (id, juce::Colours::transparentBlack);
    for (const int id : { skin::button::textHover, skin::button::textOn })
        historyButton->setColour (id, juce::Colour (0xff169dff));
    historyButton->setFont (makeYaHeiFont (18.0f));
    historyButton->setTriggeredOnMouseDown (true);
    historyButton->onClick = [this]
    {
        reportUse ("回看"_s);
        openRecordings();
    };
    addAndMakeVisible (*historyButton);
    lookAndFeelChanged();
    resized();
}

void LiveComponent::lookAndFeelChanged()
{
    if (historyButton != nullptr)                        // the button stands in the tab bar, and has its colour
        historyButton->setColour (skin::button::text, getSkinColour (skin::tabBar::text));
}

// Asks for the lesson of the present user. The lesson and the cover of a former user go.
void LiveComponent::request()
{
    const auto folder = userFolder().getChildFile ("zhibokecheng");
    const bool isOtherUser = folder != coverFolder;
    coverFolder = folder;
    if (isOtherUser)
    {
        coverRequest.ignoreAnswers();
        cover = {};
        overlay.setVisible (false);
        repaint();
    }
    data.request();
}

void LiveComponent::resized()
{
    const auto content = placeTabBarAndGetRest();
    overlay.setBounds (content);
    if (historyButton == nullptr)
        return;
    const auto strip = tabBar != nullptr ? tabBar->getBounds() : juce::Rectangle<int>();
    const int buttonWidth = getTextWidth (historyButton->getFont(), historyButton->getButtonText()) + 10;
    historyButton->setBounds (strip.withLeft (strip.getRight() - buttonWidth));
    historyButton->setVisible (tabBar != nullptr);
}

void LiveComponent::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    const auto area = overlay.getBounds().toFloat();
    g.drawImage (cover.isValid() ? cover : findPicture (studioPicture), area, juce::RectanglePlacement::stretchToFit);
}

void LiveComponent::onLiveInfo()
{
    const auto& info = data.getInfo();
    overlay.setVisible (info.status != LiveInfo::none);
    if (info.status != LiveInfo::none)
        overlay.setLiveInfo (info);
}

// The recording of the lesson can be watched now.
void LiveComponent::onVideoUrl()
{
    if (overlay.stateButton.getState() == LiveStateButton::State::uploading)
        overlay.stateButton.setState (LiveStateButton::State::recorded);
}

// The server has named the cover picture. Until it is here, the former cover stays, or the latest one that was kept is shown.
void LiveComponent::onCover (const juce::String& address)
{
    const int number = coverRequest.startNew();
    const WebImageCache cache (coverFolder);
    const auto keptPicture = cache.find (address);
    if (keptPicture.isValid())
        return showCover (keptPicture);
    if (cover.isNull())
        showCover (cache.findLatest());
    if (address.isNotEmpty())
        cache.fetch (address, [self = SafePointer (this), number, address, cache] (const juce::Image& picture)
        {
            if (self == nullptr || picture.isNull() || ! self->coverRequest.isLatest (number))
                return;
            cache.deleteAllExcept ({ address });
            self->showCover (picture);
        });
}

void LiveComponent::showCover (const juce::Image& picture)
{
    cover = picture;
    repaint();
}

// Clicks are counted on the home page only, whose panels are in the group 全景图.
void LiveComponent::reportUse (const juce::String& what) const
{
    if (getGroupName() != "全景图"_s)
        return;
    reportElementClick ({ .page = "pc首页"_s, .element = getGroupName(), .firstModule = "视频解盘"_s, .secondModule = what });
    reportPageView (what);
}
