#include "Engine.h"

#include <memory>

#include <leptonica/allheaders.h>
#include <omp.h>
#include <tesseract/baseapi.h>
#include <tesseract/ocrclass.h>

using platform::RecognitionResult;

namespace
{
struct PictureDeleter { void operator() (Pix* picture) const { pixDestroy (&picture); } };
using Picture = std::unique_ptr<Pix, PictureDeleter>;

// The program reads the text in pictures, and does so best if large dark letters stand on a light ground. This changes
// a picture accordingly. If a step fails, the picture stays as it is by then.
Picture improve (Picture picture)
{
    // Grey has 8 bits for each pixel, from 0 (black) to 255 (white).
    constexpr int withoutColourTable = 0;
    Picture grey (pixConvertTo8 (picture.get(), withoutColourTable));
    if (grey == nullptr)
        return picture;

    // If the picture is dark on average, its letters are light: dark and light change places.
    constexpr int everyFourthPixel = 4;
    constexpr l_float32 darkGround = 110, white = 255;
    l_float32 averageBrightness = white;
    pixGetAverageMasked (grey.get(), nullptr, 0, 0, everyFourthPixel, L_MEAN_ABSVAL, &averageBrightness);
    if (averageBrightness < darkGround)
        pixInvert (grey.get(), grey.get());

    // In a large picture, the letters are large enough. Any other one is made twice as wide and high.
    constexpr int widthOfLargePicture = 1600, heightOfLargePicture = 2400;
    if (pixGetWidth (grey.get()) >= widthOfLargePicture || pixGetHeight (grey.get()) >= heightOfLargePicture)
        return grey;
    Picture enlarged (pixScale (grey.get(), 2.0f, 2.0f));
    if (enlarged == nullptr)
        return grey;
    return enlarged;
}

// Several threads would be slower on a busy machine, because they use up processor time while they wait for each other.
void useOneThread() { omp_set_max_active_levels (0); }

bool callFunction (void* function, int) { return (*static_cast<std::function<bool()>*> (function))(); }

// Finds the text in the engine's picture. False: this was cancelled.
bool findText (tesseract::TessBaseAPI& engine, std::function<bool()>& isCancelled)
{
    tesseract::ETEXT_DESC monitor;
    monitor.cancel = callFunction;
    monitor.cancel_this = &isCancelled;
    return engine.Recognize (&monitor) == 0 && ! isCancelled();
}
}

// Reads the Chinese text in a picture, such as a list of shares that the user wants to import. This takes seconds, so
// `isCancelled` is asked again and again whether to give up.
RecognitionResult recognizePicture (const std::string& pictureFile, const std::string& languageFolder,
                                    std::function<bool()> isCancelled, std::string& text)
{
    // Several threads would be slower on a busy machine: they use up processor time while they wait for each other.
    useOneThread();

    // The library for pictures shall print no messages.
    setMsgSeverity (L_SEVERITY_NONE);
    Picture picture (pixRead (pictureFile.c_str()));
    if (picture == nullptr)
        return RecognitionResult::unreadable;

    // Large dark letters on a light ground are easier to recognise.
    picture = improve (std::move (picture));

    // The engine, which recognises the letters, needs a file on the language: "chi_sim" is simplified Chinese.
    tesseract::TessBaseAPI engine;
    const bool isChineseInstalled = engine.Init (languageFolder.c_str(), "chi_sim") == 0;
    if (! isChineseInstalled)
        return RecognitionResult::unavailable;

    // The engine shall print no messages either, and find out by itself where on the picture there is text.
    engine.SetVariable ("debug_file", "/dev/null");
    engine.SetPageSegMode (tesseract::PSM_AUTO);

    // It also wants to know how fine the picture is. A usual value will do.
    constexpr int usualDotsPerInch = 150;
    engine.SetImage (picture.get());
    engine.SetSourceResolution (usualDotsPerInch);

    if (! findText (engine, isCancelled))
        return RecognitionResult::cancelled;
    const std::unique_ptr<char[]> foundText (engine.GetUTF8Text());
    if (foundText != nullptr)
        text = foundText.get();
    return RecognitionResult::done;
}
