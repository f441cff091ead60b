// draw_pictures <data folder>          draws every picture of the program into the folder
// draw_pictures --sheet <png> [scale]  one sheet with all pictures on the grounds of both skins, to look at
#include <span>

#include "Canvas.h"

namespace
{
juce::Image draw (const PictureSize& size, PictureSkin skin, int scale = 1)
{
    static const auto drawings = []
    {
        Drawings all;
        for (auto* group :
             { windowDrawings, controlDrawings, messageDrawings, sceneDrawings, positionDrawings, chartDrawings, toolDrawings })
            all.merge (group());
        return all;
    }();

    const auto found = drawings.find (size.drawing);
    if (found == drawings.end())
    {
        std::cerr << "Nobody draws \"" << size.drawing << "\" (" << size.file << ")" << std::endl;
        std::exit (1);
    }
    Canvas canvas (size, skin, scale);
    found->second (canvas);
    return canvas.getImage();
}

// Returns false when the file could not be written. A file that is the same already stays untouched.
bool write (const juce::Image& image, const juce::File& file)
{
    juce::MemoryOutputStream png;
    juce::PNGImageFormat().writeImageToStream (image, png);
    juce::MemoryBlock old;
    if (file.loadFileAsData (old) && old == png.getMemoryBlock())
        return true;
    if (file.getParentDirectory().createDirectory().failed() || ! file.replaceWithData (png.getData(), png.getDataSize()))
    {
        std::cerr << "Cannot write " << file.getFullPathName() << std::endl;
        return false;
    }
    return true;
}

bool drawAll (const juce::File& data)
{
    bool written = true;
    for (const auto& [skin, folder, embedded] : { std::tuple (PictureSkin::dark, "res", "embedded/dark"),
                                                  std::tuple (PictureSkin::light, "res/white", "embedded/light") })
    {
        for (const auto& size : namedPictures)
            written &= write (draw (size, skin), data.getChildFile (folder).getChildFile (size.file + ".png"_s));
        for (const auto& size : numberedPictures)
            written &= write (draw (size, skin), data.getChildFile (embedded).getChildFile (size.file + ".png"_s));
        for (const auto& sizes : { std::span<const PictureSize> (namedPictures), std::span<const PictureSize> (numberedPictures) })
            for (const auto& size : sizes)               // for screens with a scale
                written &= write (draw (size, skin, 2), data.getChildFile (folder).getChildFile ("large").getChildFile (size.file + ".png"_s));
    }
    return written;
}

bool drawSheet (const juce::File& file, int scale, const juce::String& filter)
{
    constexpr int width = 1900, gap = 8;
    juce::Image sheet (juce::Image::RGB, width, 4000, true);
    juce::Graphics g (sheet);
    g.setImageResamplingQuality (juce::Graphics::lowResamplingQuality);
    int x = gap, y = gap, row = 0;

    auto place = [&] (const PictureSize& size, PictureSkin skin)
    {
        if (filter.isNotEmpty() && ! juce::String (size.drawing).matchesWildcard (filter, true))
            return;
        const auto image = draw (size, skin);
        const int w = image.getWidth() * scale, h = image.getHeight() * scale;
        for (int cut = 0; cut < w; cut += width - 2 * gap) // strips go over several lines
        {
            const int part = std::min (w - cut, width - 2 * gap);
            if (x + part + gap > width)
            {
                x = gap;
                y += row + gap;
                row = 0;
            }
            g.drawImage (image, x, y, part, h, cut / scale, 0, part / scale, image.getHeight());
            x += part + gap;
            row = std::max (row, h);
        }
    };

    for (const auto skin : { PictureSkin::dark, PictureSkin::light })
    {
        g.setColour (skin == PictureSkin::dark ? juce::Colour (0xff1d1f23) : juce::Colours::white);
        g.fillRect (0, y - gap, width, 4000 - y + gap);
        for (const auto& size : namedPictures)
            place (size, skin);
        for (const auto& size : numberedPictures)
            place (size, skin);
        x = gap;
        y += row + 2 * gap;
        row = 0;
    }
    return write (sheet.getClippedImage ({ 0, 0, width, std::min (y, 4000) }), file);
}
}

int main (int count, char** arguments)
{
    const juce::StringArray words (arguments + 1, count - 1);
    const auto here = juce::File::getCurrentWorkingDirectory();
    if (words[0] == "--sheet" && words.size() > 1)
        return drawSheet (here.getChildFile (words[1]), std::max (1, words[2].getIntValue()), words[3]) ? 0 : 1;
    if (words.size() == 1)
        return drawAll (here.getChildFile (words[0])) ? 0 : 1;
    std::cerr << "draw_pictures <data folder>, or draw_pictures --sheet <png> [scale] [drawing*]" << std::endl;
    return 2;
}
