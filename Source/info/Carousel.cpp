#include "info/Carousel.h"

#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/UsageRecords.h"
#include "QZ_Common/UserManager.h"
#include "widgets/Pictures.h"

namespace
{
constexpr int slideInterval = 3000, slideDuration = 500, dotSize = 18, backgroundPicture = 71;
const char* const archiveKey = "SellComponent";
const juce::Identifier nameKey ("pictureName"), linkKey ("pictureLink");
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

CSellComponent::CSellComponent() : cache (userFolder().getChildFile ("carousel"))
{
    setMouseClickGrabsKeyboardFocus (false);

    // Until the new pictures are here, the first advert that the user saw last time is shown.
    const auto advertsOfLastTime = readElements (UserSettings::getInstance()->getValue (archiveKey));
    if (! advertsOfLastTime.isEmpty())
    {
        const auto& first = advertsOfLastTime[0];
        const auto address = readText (first, nameKey);
        substitute = { .address = address, .link = readText (first, linkKey), .image = cache.find (address) };
    }
    setSize (200, 300);
    data.listener = this;
    data.request();
}

CSellComponent::~CSellComponent() = default;

// The server has named the adverts to show. Pictures that were kept from last time are shown at once, the others are fetched.
void CSellComponent::dataArrived()
{
    const auto part = data.getPartForUserLevel();
    auto* entries = part.getDynamicObject();
    if (entries == nullptr)
        return;

    adverts.clear();
    picturesOnTheirWay = 0;
    for (const auto& advert : readAdverts (entries->getProperties()))
        if (advert.image.isValid())
            adverts.push_back (advert);
        else
            fetchPicture (advert);
    showAdverts();
    if (picturesOnTheirWay == 0)
        rememberAdverts();
}

std::vector<CSellComponent::Advert> CSellComponent::readAdverts (const juce::NamedValueSet& entries) const
{
    std::vector<Advert> result;
    for (const auto& entry : entries)
        if (const auto address = readText (entry.value, "image"); address.isNotEmpty())
            result.push_back ({ .address = address, .link = readText (entry.value, "link"), .image = cache.find (address) });
    return result;
}

// Fetches the picture of an advert. Until it is here, the first advert of last time is shown in its place.
void CSellComponent::fetchPicture (const Advert& advert)
{
    if (substitute.image.isValid())
    {
        adverts.push_back (substitute);
        adverts.back().standsInFor = advert.address;
    }
    ++picturesOnTheirWay;
    cache.fetch (advert.address, [self = SafePointer (this), advert] (const juce::Image& image)
    {
        if (self != nullptr)
            self->pictureArrived ({ .address = advert.address, .link = advert.link, .image = image });
    });
}

// The picture of an advert has arrived, or can't be had: then it isn't valid.
void CSellComponent::pictureArrived (const Advert& advert)
{
    --picturesOnTheirWay;
    if (advert.image.isValid())
    {
        const auto standIn = std::ranges::find (adverts, advert.address, &Advert::standsInFor);
        if (standIn != adverts.end())
            adverts.erase (standIn);
        adverts.push_back (advert);
        showAdverts();
    }
    if (picturesOnTheirWay == 0)
        rememberAdverts();
}

// Keeps the adverts on show for the next start, and deletes the pictures of all others.
void CSellComponent::rememberAdverts() const
{
    juce::Array<juce::var> list;
    juce::StringArray addresses;
    for (const auto& advert : adverts)
    {
        list.add (makeObject ({ { nameKey, advert.address }, { linkKey, advert.link } }));
        addresses.add (advert.address);
    }
    if (addresses.isEmpty())
        return;                                          // the pictures kept before may still serve
    cache.deleteAllExcept (addresses);
    UserSettings::getInstance()->setValue (archiveKey, list);
}

// Makes a picture for each advert. If there are several, each has a dot below with which the user can go to it.
void CSellComponent::showAdverts()
{
    animator.cancelAllAnimations (false);
    pictures.clear();
    dots.clear();
    for (const auto& advert : adverts)
        addAndMakeVisible (*pictures.emplace_back (std::make_unique<Picture> (*this, advert)));
    const int numDots = getNumPictures() > 1 ? getNumPictures() : 0;
    for (int i = 0; i < numDots; ++i)
    {
        auto& dot = *dots.emplace_back (std::make_unique<Dot>());
        dot.onClick = [this, i] { showPicture (i); };
        addAndMakeVisible (dot);
    }
    resized();
    if (! pictures.empty() && onPictures)
        onPictures();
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

void CSellComponent::open (const juce::String& link)
{
    const auto place = std::ranges::find (adverts, link, &Advert::link);
    trackAdClick ({ .sourcePage = "轮播图"_s, .title = "轮播图"_s, .position = "首页弹窗"_s, .type = "轮播"_s,
                    .number = static_cast<int> (place - adverts.begin()) + 1 });
    if (onLink)
        onLink (juce::String (link));                    // may destroy this component
}

void CSellComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colour (0xffdedede));
    g.drawImage (findPicture (backgroundPicture), getLocalBounds().toFloat(), juce::RectanglePlacement::stretchToFit);
}
