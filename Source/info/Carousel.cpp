#include "info/Carousel.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "widgets/Callback.h"
#include "widgets/Pictures.h"

namespace
{
constexpr int slideInterval = 3000, slideDuration = 500, dotSize = 18, backgroundPicture = 71;
const char* const archiveKey = "SellComponent";
const juce::Identifier addressKey ("pictureName"), linkKey ("pictureLink");
}

class CSellComponent::Picture final : public juce::Component
{
public:
    Picture (CSellComponent& itsOwner, const Advert& advert) : owner (itsOwner), image (advert.image), link (advert.link)
    {
        if (link.isNotEmpty())
            setMouseCursor (juce::MouseCursor::PointingHandCursor);
        setMouseClickGrabsKeyboardFocus (false);
    }

    void paint (juce::Graphics& g) override { g.drawImage (image, getLocalBounds().toFloat(), juce::RectanglePlacement::stretchToFit); }
    void mouseUp (const juce::MouseEvent& event) override
    {
        if (link.trim().isNotEmpty() && event.mods.isLeftButtonDown() && contains (event.getPosition()))
            owner.open (link);
    }

private:
    CSellComponent& owner;
    const juce::Image image;
    const juce::String link;
};

class CSellComponent::Dot final : public juce::Button
{
public:
    Dot() : juce::Button ({})
    {
        setMouseCursor (juce::MouseCursor::PointingHandCursor);
        setWantsKeyboardFocus (false);
        setMouseClickGrabsKeyboardFocus (false);
    }

    void paintButton (juce::Graphics& g, bool over, bool) override
    {
        const juce::Colour lit (0xffd3d3d3);
        const auto circle = getLocalBounds().toFloat().reduced (3.0f);
        g.setColour (getToggleState() ? lit : juce::Colours::black);
        g.fillEllipse (circle);
        if (over)
        {
            g.setColour (lit);
            g.drawEllipse (circle, 2.0f);
        }
    }
};

// Asks the server which adverts there are now. Until their pictures are here, the first advert of last time is shown.
CSellComponent::CSellComponent() : cache (userFolder().getChildFile ("carousel"))
{
    setMouseClickGrabsKeyboardFocus (false);
    const auto advertsOfLastTime = readElements (UserSettings::getInstance()->getValue (archiveKey));
    if (! advertsOfLastTime.isEmpty())
    {
        const auto address = readText (advertsOfLastTime[0], addressKey);
        olderAdvert = { .address = address, .link = readText (advertsOfLastTime[0], linkKey), .image = cache.find (address) };
    }
    setSize (200, 300);
    data.listener = this;
    data.request();
}

CSellComponent::~CSellComponent() = default;

// The server has told which adverts there are. Pictures that were kept from last time are shown at once, the others are fetched.
void CSellComponent::dataArrived()
{
    for (const auto& advert : readAdverts (data.getAdvertsForUser()))
    {
        if (advert.image.isValid())
            adverts.push_back (advert);
        else
            fetchPicture (advert);
    }
    showAdverts();
    rememberAdverts();
}

// Reads the adverts from the server's answer. They have an image if their picture was kept from last time.
std::vector<CSellComponent::Advert> CSellComponent::readAdverts (const juce::var& answer) const
{
    std::vector<Advert> result;
    if (auto* entries = answer.getDynamicObject())
        for (const auto& entry : entries->getProperties())
            if (const auto address = readText (entry.value, "image"); address.isNotEmpty())
                result.push_back ({ .address = address, .link = readText (entry.value, "link"), .image = cache.find (address) });
    return result;
}

// Shows an older advert, if there is one, until the picture of the new advert has been downloaded.
void CSellComponent::showPlaceholderFor (const Advert& newAdvert)
{
    if (! olderAdvert.image.isValid())
        return;
    auto placeholder = olderAdvert;
    placeholder.placeholderFor = newAdvert.address;
    adverts.push_back (placeholder);
}

// Downloads the picture of a new advert.
void CSellComponent::fetchPicture (const Advert& advert)
{
    showPlaceholderFor (advert);
    ++runningDownloads;
    cache.fetch (advert.address, [self = SafePointer (this), advert] (const juce::Image& image)
    {
        if (self != nullptr)
            self->pictureArrived ({ .address = advert.address, .link = advert.link, .image = image });
    });
}

// Shows an advert whose picture has been downloaded, in place of its placeholder.
void CSellComponent::pictureArrived (const Advert& newAdvert)
{
    --runningDownloads;
    if (newAdvert.image.isValid())
    {
        const auto placeholder = std::ranges::find (adverts, newAdvert.address, &Advert::placeholderFor);
        if (placeholder != adverts.end())
            adverts.erase (placeholder);
        adverts.push_back (newAdvert);
        showAdverts();
    }
    rememberAdverts();
}

// Once all pictures are there, keeps the adverts until the next start of the program, and deletes the pictures of all others.
void CSellComponent::rememberAdverts() const
{
    if (runningDownloads > 0 || adverts.empty())
        return;
    juce::Array<juce::var> list;
    juce::StringArray addresses;
    for (const auto& advert : adverts)
    {
        list.add (makeObject ({ { addressKey, advert.address }, { linkKey, advert.link } }));
        addresses.add (advert.address);
    }
    cache.deleteAllExcept (addresses);
    UserSettings::getInstance()->setValue (archiveKey, list);
}

// Shows the pictures of all adverts, and a dot for each of them.
void CSellComponent::showAdverts()
{
    animator.cancelAllAnimations (false);
    pictures.clear();
    dots.clear();
    for (const auto& advert : adverts)
        addAndMakeVisible (*pictures.emplace_back (std::make_unique<Picture> (*this, advert)));
    if (getNumPictures() > 1)
        for (int i = 0; i < getNumPictures(); ++i)
        {
            auto& dot = *dots.emplace_back (std::make_unique<Dot>());
            dot.onClick = [this, i] { showPicture (i); };
            addAndMakeVisible (dot);
        }
    resized();
    if (! pictures.empty())
        runCallback (onAdvertsLoaded);
}

// Puts the pictures side by side, with the first in sight, and the dots in the middle below.
void CSellComponent::resized()
{
    animator.cancelAllAnimations (false);
    shownPicture = 0;
    for (int i = 0; i < getNumPictures(); ++i)
        pictures[static_cast<size_t> (i)]->setBounds (i * getWidth(), 0, getWidth(), getHeight());

    const int numDots = static_cast<int> (dots.size());
    const int firstDotX = (getWidth() - numDots * dotSize) / 2;
    for (int i = 0; i < numDots; ++i)
    {
        dots[static_cast<size_t> (i)]->setBounds (firstDotX + i * dotSize, getHeight() - dotSize, dotSize, dotSize);
        dots[static_cast<size_t> (i)]->setToggleState (i == 0, juce::dontSendNotification);
    }
    if (numDots > 0)
        startTimer (slideInterval);
    else
        stopTimer();
}

// The new picture comes in from the right and pushes the former one out to the left.
void CSellComponent::showPicture (int index)
{
    if (! juce::isPositiveAndBelow (index, getNumPictures()))
        return;
    startTimer (slideInterval);
    if (index == shownPicture)
        return;

    animator.cancelAllAnimations (true);
    auto& former = *pictures[static_cast<size_t> (shownPicture)];
    auto& next = *pictures[static_cast<size_t> (index)];
    next.setTopLeftPosition (getWidth(), 0);
    animator.animateComponent (&former, getLocalBounds().translated (-getWidth(), 0), 1.0f, slideDuration, false, 1.0, 1.0);
    animator.animateComponent (&next, getLocalBounds(), 1.0f, slideDuration, false, 1.0, 1.0);
    shownPicture = index;
    for (int i = 0; i < static_cast<int> (dots.size()); ++i)
        dots[static_cast<size_t> (i)]->setToggleState (i == index, juce::dontSendNotification);
}

// Goes on to the next picture, unless the mouse is over this one: then the user is looking at it.
void CSellComponent::timerCallback()
{
    if (! isMouseOver (true))
        showPicture ((shownPicture + 1) % juce::jmax (1, getNumPictures()));
}

// The user has clicked an advert: records this, and opens the web page of the advert.
void CSellComponent::open (const juce::String& link)
{
    const auto clicked = std::ranges::find (adverts, link, &Advert::link);
    const int number = static_cast<int> (clicked - adverts.begin()) + 1;
    trackAdClick ({ .sourcePage = "轮播图"_s, .title = "轮播图"_s, .position = "首页弹窗"_s, .type = "轮播"_s, .number = number });
    runCallback (onLink, link);
}

void CSellComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colour (0xffdedede));
    g.drawImage (findPicture (backgroundPicture), getLocalBounds().toFloat(), juce::RectanglePlacement::stretchToFit);
}
