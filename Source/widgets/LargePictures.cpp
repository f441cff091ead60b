#include "widgets/LargePictures.h"

#include "QZ_Common/WebImage.h"

static const juce::Identifier large ("large");           // the large copy: its pixels, or its path until they are read

void linkDoubleSizeCopy (juce::Image& picture, const juce::File& file)
{
    picture.getProperties()->set (large, file.getSiblingFile ("large").getChildFile (file.getFileName()).getFullPathName());
}

static juce::var getPixels (const juce::Image& picture)
{
    const juce::ImagePixelData::Ptr pixels = picture.getPixelData();
    return pixels.get();
}

juce::Image getDoubleSizeCopy (const juce::Image& picture)
{
    auto* known = picture.isValid() ? picture.getProperties()->getVarPointer (large) : nullptr;
    if (known == nullptr)
        return {};
    if (known->isString())
        *known = getPixels (readWebImage (juce::File (known->toString())));
    return juce::Image (dynamic_cast<juce::ImagePixelData*> (known->getObject()));
}

juce::Image cutPicture (const juce::Image& picture, juce::Rectangle<int> area)
{
    auto part = picture.getClippedImage (area);
    if (const auto whole = getDoubleSizeCopy (picture); whole.isValid())
        part.getProperties()->set (large, getPixels (whole.getClippedImage (area * 2)));
    return part;
}
