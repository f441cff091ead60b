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

// Makes a picture easier to read for the text recognition, which expects large dark letters on a light ground.
Picture improve (Picture picture)
{
    Picture grey (pixConvertTo8 (picture.get(), 0));
    if (grey == nullptr)
        return picture;

    constexpr int everyFourthPixel = 4;
    constexpr l_float32 darkGround = 110, white = 255;
    l_float32 averageBrightness = white;
    pixGetAverageMasked (grey.get(), nullptr, 0, 0, everyFourthPixel, L_MEAN_ABSVAL, &averageBrightness);
    if (averageBrightness < darkGround)
        pixInvert (grey.get(), grey.get());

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

// Reads the Chinese text in a picture, unless `isCancelled` returns true meanwhile.
RecognitionResult recognizePicture (const std::string& pictureFile, const std::string& languageFolder,
                                    std::function<bool()> isCancelled, std::string& text)
{
    useOneThread();
    setMsgSeverity (L_SEVERITY_NONE);
    Picture picture (pixRead (pictureFile.c_str()));
    if (picture == nullptr)
        return RecognitionResult::unreadable;
    picture = improve (std::move (picture));

    tesseract::TessBaseAPI engine;
    const bool isChineseInstalled = engine.Init (languageFolder.c_str(), "chi_sim") == 0;
    if (! isChineseInstalled)
        return RecognitionResult::unavailable;
    engine.SetVariable ("debug_file", "/dev/null");
    engine.SetPageSegMode (tesseract::PSM_AUTO);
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
