#include "widgets/LargePictures.h"

#include "QZ_Common/WebImage.h"

// The property of a picture that leads to its copy of twice the size: the path of the copy's file, or the copy's pixels once they have been read.
static const juce::Identifier copyProperty ("large");

void linkDoubleSizeCopy (juce::Image& picture, const juce::File& file)
{
    picture.getProperties()->set (copyProperty, file.getSiblingFile ("large").getChildFile (file.getFileName()).getFullPathName());
}

static juce::var getPixels (const juce::Image& picture)
{
    const juce::ImagePixelData::Ptr pixels = picture.getPixelData();
    return pixels.get();
}
static juce::Image toImage (const juce::var& pixels) { return juce::Image (dynamic_cast<juce::ImagePixelData*> (pixels.getObject())); }

// The copy of a picture in twice its size, for screens with a scale. Its file is read when the copy is first needed.
juce::Image getDoubleSizeCopy (const juce::Image& picture)
{
    if (picture.isNull())
        return {};
    auto& properties = *picture.getProperties();
    const auto& pathOrPixels = properties[copyProperty];
    if (! pathOrPixels.isString())
        return toImage (pathOrPixels);
    const auto copy = readWebImage (juce::File (pathOrPixels.toString()));
    properties.set (copyProperty, getPixels (copy));
    return copy;
}

// Cuts out a part of a picture. If the picture has a copy of twice the size for screens with a scale, so has the part.
juce::Image cutPicture (const juce::Image& picture, juce::Rectangle<int> area)
{
    auto part = picture.getClippedImage (area);
    if (const auto largePicture = getDoubleSizeCopy (picture); largePicture.isValid())
    {
        const auto largePart = largePicture.getClippedImage (area * 2);
        part.getProperties()->set (copyProperty, getPixels (largePart));
    }
    return part;
}
