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

// When the user leaves the program, a dialog shows him an advertisement. It begins with the one that he saw last time,
// or else with a picture of the program's own, because the server must first be asked for the present one.
ExitPicture::ExitPicture() : cache (userFolder().getChildFile ("exit"))
{
    setSize (200, 300);
    const auto lastAdvertisement = UserSettings::getInstance()->getValue (archiveKey);
    if (const auto image = cache.find (readText (lastAdvertisement, imageKey)); image.isValid())
        show (image, readText (lastAdvertisement, linkKey));
    else if (const auto own = findPicture (ownPicture); own.isValid())
        show (own, {});

    // When the server has answered, dataArrived() is called.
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

// The server has told which advertisement to show in the dialog that asks whether the user wants to leave the program.
// Its picture is downloaded, unless it was kept from last time.
void ExitPicture::dataArrived()
{
    // The advertisements are numbered, and this dialog shows the first one. A click on its picture opens the link.
    const auto advert = readNested (data.getAdvertsForUser(), "1");
    const auto pictureAddress = readText (advert, imageKey);
    const auto newLink = readText (advert, linkKey);
    if (pictureAddress.isEmpty())
        return;

    if (const auto keptPicture = cache.find (pictureAddress); keptPicture.isValid())
        return showAndRemember (keptPicture, pictureAddress, newLink);

    // The dialog may be closed before the picture arrives, and a picture that can't be had is invalid.
    cache.fetch (pictureAddress, [self = SafePointer (this), pictureAddress, newLink] (const juce::Image& image)
    {
        if (self != nullptr && image.isValid())
            self->showAndRemember (image, pictureAddress, newLink);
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
