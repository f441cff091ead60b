#include "Login/ExitPicture.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UserManager.h"
#include "widgets/Pictures.h"

namespace
{
constexpr int ownPicture = 71;
const juce::Identifier imageKey ("image"), linkKey ("link");
const char* const archiveKey = "ExitComponent";
}

// Begins with the advertisement of last time, or else with a picture of the program's own.
ExitPicture::ExitPicture() : cache (userFolder().getChildFile ("exit"))
{
    setSize (200, 300);
    const auto kept = UserSettings::getInstance()->getValue (archiveKey);
    if (const auto image = cache.find (readText (kept, imageKey)); image.isValid())
        show (image, readText (kept, linkKey));
    else if (const auto own = findPicture (ownPicture); own.isValid())
        show (own, {});
    data.listener = this;
    data.request();
}

void ExitPicture::show (const juce::Image& image, const juce::String& newLink)
{
    picture = image;
    link = newLink;
    setMouseCursor (link.isNotEmpty() ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    repaint();
}

// The server has named the present advertisement. Its picture is fetched unless it was kept from last time.
void ExitPicture::dataArrived()
{
    const auto advert = readNested (data.getAdvertsForUser(), "1");              // pictures are numbered, and the exit dialog shows the first
    const auto address = readText (advert, imageKey);
    const auto newLink = readText (advert, linkKey);
    if (address.isEmpty())
        return;

    if (const auto kept = cache.find (address); kept.isValid())
        return showAndRemember (kept, address, newLink);
    cache.fetch (address, [self = SafePointer (this), address, newLink] (const juce::Image& image)
    {
        if (self != nullptr && image.isValid())
            self->showAndRemember (image, address, newLink);
    });
}

void ExitPicture::showAndRemember (const juce::Image& image, const juce::String& address, const juce::String& newLink)
{
    show (image, newLink);
    cache.deleteAllExcept ({ address });
    UserSettings::getInstance()->setValue (archiveKey, makeObject ({ { imageKey, address }, { linkKey, newLink } }));
}

void ExitPicture::paint (juce::Graphics& g) { g.drawImage (picture, getLocalBounds().toFloat(), juce::RectanglePlacement::fillDestination); }

void ExitPicture::mouseUp (const juce::MouseEvent& event)
{
    if (link.isNotEmpty() && event.mods.isLeftButtonDown() && contains (event.getPosition()) && onClick)
        onClick (link);
}
