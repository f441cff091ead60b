#include "widgets/LargePictures.h"

#include "QZ_Common/WebImage.h"

// The property of a picture that leads to its copy of twice the size: the path of the copy's file, or the copy's pixels once they have been read.
static const juce::Identifier doubleSizeCopy ("large");

void linkDoubleSizeCopy (juce::Image& picture, const juce::File& file)
{
    picture.getProperties()->set (doubleSizeCopy, file.getSiblingFile ("large").getChildFile (file.getFileName()).getFullPathName());
}

static juce::var getPixels (const juce::Image& picture)
{
    const juce::ImagePixelData::Ptr pixels = picture.getPixelData();
    return pixels.get();
}

// The picture's copy of twice the size, which windows paint on screens with a scale. Its file is read when the copy is needed for the first time.
juce::Image getDoubleSizeCopy (const juce::Image& picture)
{
    auto* copy = picture.isValid() ? picture.getProperties()->getVarPointer (doubleSizeCopy) : nullptr;
    if (copy == nullptr)
        return {};
    const bool isStillPath = copy->isString();
    if (isStillPath)
        *copy = getPixels (readWebImage (juce::File (copy->toString())));
    return juce::Image (dynamic_cast<juce::ImagePixelData*> (copy->getObject()));
}

// A part of a picture. It keeps the same part of the picture's copy of twice the size, which windows paint on screens with a scale.
juce::Image cutPicture (const juce::Image& picture, juce::Rectangle<int> area)
{
    auto part = picture.getClippedImage (area);
    if (const auto largePicture = getDoubleSizeCopy (picture); largePicture.isValid())
    {
        const auto largePart = largePicture.getClippedImage (area * 2);
        part.getProperties()->set (doubleSizeCopy, getPixels (largePart));
    }
    return part;
}
