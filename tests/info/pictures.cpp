// Pictures from servers, and the offers made of them.
#include <sys/resource.h>

#include "QZ_Common/WebImage.h"
#include "info/Carousel.h"
#include "tests/info/Info.h"

using namespace library_test;

namespace
{
const juce::String shop = "https://static.tarnwick.test/carousel/";

juce::Image fetchNow (const WebImageCache& cache, const juce::String& address)
{
    std::optional<juce::Image> answer;
    cache.fetch (address, [&] (const juce::Image& image) { answer = image; });
    EXPECT_TRUE (waitUntil ([&] { return answer.has_value(); }));
    return answer.value_or (juce::Image());
}
}

class Pictures : public InfoTest
{
protected:
    void SetUp() override
    {
        InfoTest::SetUp();
        const juce::File from (juce::File (DATA_FOLDER).getSiblingFile ("dvex/www/static.tarnwick.test"));
        from.copyDirectoryTo (juce::File::getCurrentWorkingDirectory().getChildFile ("market/www/static.tarnwick.test"));
    }
    juce::File folder = juce::File::getCurrentWorkingDirectory().getChildFile ("pictures");
};

TEST_F (Pictures, TheWholeAddressDecides)
{
    const WebImageCache cache (folder);
    EXPECT_TRUE (cache.find (shop + "funds.png").isNull());
    EXPECT_TRUE (fetchNow (cache, shop + "funds.png").isValid());
    EXPECT_TRUE (cache.find (shop + "funds.png").isValid());
    EXPECT_TRUE (cache.find ("https://static.tarnwick.test/tomorrow/funds.png").isNull());
    EXPECT_TRUE (fetchNow (cache, "https://static.tarnwick.test/..").isNull());

    // Nobody is asked for what is no address.
    const auto countCalls = [] { return callsOf ("dvex::QZdata_get").size(); };
    const auto calls = countCalls();
    EXPECT_GT (calls, 0u);
    for (const auto* address : { "https://static.tarnwick.test", "https://static.tarnwick.test:443:1/carousel/funds.png" })
        EXPECT_TRUE (fetchNow (cache, address).isNull()) << address;
    EXPECT_EQ (countCalls(), calls);

    // A broken file is fetched again, not shown as nothing for ever.
    for (const int share : { 1, 50, 99 })
    {
        const auto file = folder.findChildFiles (juce::File::findFiles, false)[0];
        juce::MemoryBlock content;
        file.loadFileAsData (content);
        file.replaceWithData (content.getData(), content.getSize() * (size_t) share / 100);
        EXPECT_TRUE (cache.find (shop + "funds.png").isNull()) << share << " %";
        EXPECT_FALSE (file.exists());
        EXPECT_TRUE (fetchNow (cache, shop + "funds.png").isValid());
    }

    EXPECT_TRUE (fetchNow (cache, shop + "signals.png").isValid());
    cache.deleteAllExcept ({ shop + "signals.png" });
    EXPECT_EQ (folder.getNumberOfChildFiles (juce::File::findFiles), 1);
}

TEST_F (Pictures, DamageIsNoticedAndHarmless)
{
    const juce::Image image (juce::Image::RGB, 24, 16, true);
    juce::MemoryOutputStream png, jpeg, gif;
    juce::PNGImageFormat().writeImageToStream (image, png);
    juce::JPEGImageFormat().writeImageToStream (image, jpeg);
    juce::Base64::convertFromBase64 (gif, "R0lGODlhGAAQAPAAAGZmZpmZmSH5BAAAAAAALAAAAAAYABAAAAImjI8Jy5yP"
                                          "moRUNgqtw0oD3mlg5I2H95kBqq6lysKvGdPziOYTVQAAOw==");
    for (const auto* stream : { &png, &jpeg, &gif })
    {
        auto content = stream->getMemoryBlock();
        const auto read = [&content] { return readWebImage (content.getData(), content.getSize()); };
        EXPECT_EQ (read().getBounds(), image.getBounds());
        EXPECT_TRUE (readWebImage (content.getData(), content.getSize() * 9 / 10).isNull());
        for (auto& byte : content)
        {
            const auto former = std::exchange (byte, static_cast<char> (~byte));
            read();
            byte = former;
        }
    }
}

TEST_F (Pictures, CanBeAsLargeAsAScreen)
{
    for (const auto& [width, height, isRead] : { std::tuple { 3840, 2160, true }, { 4000, 2600, false } })
    {
        const juce::Image image (juce::Image::RGB, width, height, true);
        juce::MemoryOutputStream png, jpeg, gif;
        juce::PNGImageFormat().writeImageToStream (image, png);
        juce::JPEGImageFormat().writeImageToStream (image, jpeg);
        gif << "GIF89a";
        gif.writeShort (static_cast<short> (width));
        gif.writeShort (static_cast<short> (height));
        juce::Base64::convertFromBase64 (gif, "8AAAZmZmmZmZLAAAAAAYABAAAAImjI8Jy5yP"
                                              "moRUNgqtw0oD3mlg5I2H95kBqq6lysKvGdPziOYTVQAAOw==");     // one small frame
        for (const auto* stream : { &png, &jpeg, &gif })
            EXPECT_EQ (readWebImage (stream->getData(), stream->getDataSize()).isValid(), isRead) << width << ' ' << stream->getDataSize();
    }
}

TEST_F (Pictures, APngMayHaveSixteenBitsForEachColourButNoEndlessText)
{
    juce::MemoryOutputStream png;                        // 3 x 3 points, interlaced
    juce::Base64::convertFromBase64 (png, "iVBORw0KGgoAAAANSUhEUgAAAAMAAAADEAIAAAH+3c49AAAAKElEQVR42h2IQQEAABDB"
                                          "FlUU0UQ7x2MGNDbJioqdPJH2SVtUbOmZPA9nWhaBLa76RgAAAABJRU5ErkJggg==");
    const auto image = readWebImage (png.getData(), png.getDataSize());
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 3; ++x)
        {
            EXPECT_NEAR (image.getPixelAt (x, y).getRed(), x * 0x60, 1) << x << ' ' << y;
            EXPECT_NEAR (image.getPixelAt (x, y).getGreen(), y * 0x60, 1) << x << ' ' << y;
        }

    juce::MemoryOutputStream linear;                     // 0x40, 0x80 and 0xc0 of the light, as its gAMA says
    juce::Base64::convertFromBase64 (linear, "iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAABGdBTUEAAYagMeiW"
                                             "XwAAABBJREFUeJxjcGg4AEQMEAoAKA4GAUM6Y9oAAAAASUVORK5CYII=");
    EXPECT_EQ (readWebImage (linear.getData(), linear.getDataSize()).getPixelAt (0, 0), juce::Colour (0xff88bae0));

    const auto getMostMemory = [] { rusage usage {}; getrusage (RUSAGE_SELF, &usage); return usage.ru_maxrss; };      // kilobytes
    const auto before = getMostMemory();
    auto content = png.getMemoryBlock();
    content.insert ("\x7f\xff\xff\0tEXt", 8, 33);         // two gigabytes long, it says
    EXPECT_TRUE (readWebImage (content.getData(), content.getSize()).isNull());
    EXPECT_LT (getMostMemory() - before, 100'000);
}

TEST_F (Pictures, OneThatWouldTakeMinutesIsGivenUp)
{
    // A grey JPEG of 3000 x 3000, all of it sent four thousand times.
    juce::MemoryOutputStream jpeg;
    jpeg.write ("\xff\xd8\xff\xdb\0\x43\0", 7);
    jpeg.writeRepeatedByte (1, 64);
    jpeg.write ("\xff\xc2\0\x0b\x08\x0b\xb8\x0b\xb8\1\1\x11\0\xff\xc4\0\x14\x10\1", 19);
    jpeg.writeRepeatedByte (0, 15);
    jpeg.writeByte ('\xe0');
    for (int scan = 0; scan < 4000; ++scan)
    {
        jpeg.write ("\xff\xda\0\x08\1\1\0\1\x3f\0", 10);
        jpeg.writeRepeatedByte (0, 16);
        jpeg.writeByte (1);
    }
    jpeg.write ("\xff\xd9", 2);
    const auto start = juce::Time::getMillisecondCounter();
    EXPECT_TRUE (readWebImage (jpeg.getData(), jpeg.getDataSize()).isNull());
    EXPECT_LT (juce::Time::getMillisecondCounter() - start, 20'000u);
}

TEST_F (Pictures, TheCarouselShowsAllThatArriveTogether)
{
    {
        CSellComponent carousel;
        ASSERT_TRUE (waitUntil ([&] { return carousel.getNumPictures() == 3; }));
        carousel.showPicture (2);
        EXPECT_EQ (carousel.getCurrentPicture(), 2);
        runMessageLoop (100);
    }
    CSellComponent next;                                 // everything is kept
    ASSERT_TRUE (waitUntil ([&] { return next.getNumPictures() == 3; }));

    const juce::File answer (juce::File::getCurrentWorkingDirectory().getChildFile ("one.json"));
    answer.replaceWithText ("{\"1\":{\"1\":{\"image\":\"" + shop + "funds.png\",\"link\":\"a\"}}}");
    control ("next yxhd::QZdata_getLunBoTu json=" + answer.getFullPathName().toStdString());
    CSellComponent single;
    ASSERT_TRUE (waitUntil ([&] { return single.getNumPictures() == 1; }));
    EXPECT_EQ (single.getNumChildComponents(), 1) << "no dots";
}
