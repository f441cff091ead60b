#include "K_Chart/pane/ChartPicture.h"

#include "widgets/QuickRenderer.h"

namespace
{
class ChartPicture final : public juce::CachedComponentImage
{
public:
    explicit ChartPicture (juce::Component& pane) : owner (pane) {}

    void paint (juce::Graphics& g) override
    {
        const float scale = g.getInternalContext().getPhysicalPixelScaleFactor();
        const auto area = owner.getLocalBounds(), pictureArea = area * scale;
        if (image.isNull() || image.getBounds() != pictureArea)
        {
            image = juce::Image (juce::Image::ARGB, std::max (1, pictureArea.getWidth()), std::max (1, pictureArea.getHeight()), ! owner.isOpaque(), juce::SoftwareImageType());
            valid.clear();
        }
        if (! valid.containsRectangle (area))
            paintOwner (area, scale);
        valid = area;
        g.setColour (juce::Colours::black.withAlpha (owner.getAlpha()));
        if (! (owner.isOpaque() && copyPicture (g, image, area)))
            g.drawImageTransformed (image, juce::AffineTransform::scale ((float) area.getWidth() / (float) pictureArea.getWidth(), (float) area.getHeight() / (float) pictureArea.getHeight()), false);
    }

    bool invalidateAll() override { valid.clear(); return true; }
    bool invalidate (const juce::Rectangle<int>& area) override { valid.subtract (area); return true; }
    void releaseResources() override { image = {}; }

private:
    void paintOwner (juce::Rectangle<int> area, float scale)
    {
        const auto renderer = makeRenderer (image, {}, image.getBounds());
        juce::Graphics g (*renderer);
        if (scale != 1.0f)                               // NOLINT: as told by the screen
            renderer->addTransform (juce::AffineTransform::scale (scale));
        for (const auto& part : valid)
            renderer->excludeClipRectangle (part);
        if (! owner.isOpaque())
        {
            renderer->setFill (juce::Colours::transparentBlack);
            renderer->fillRect (area, true);
            renderer->setFill (juce::Colours::black);
        }
        owner.paintEntireComponent (g, true);
    }

    juce::Component& owner;
    juce::Image image;
    juce::RectangleList<int> valid;
};
}

void keepPicture (juce::Component& pane) { pane.setCachedComponentImage (new ChartPicture (pane)); }         // owned by the component
