#include "Engine.h"

#include <cstring>
#include <memory>

#include <leptonica/allheaders.h>
#include <omp.h>
#include <tesseract/baseapi.h>
#include <tesseract/ocrclass.h>

namespace
{
struct Cancelling { bool (*isCancelled) (void*); void* context; };

struct PictureDeleter { void operator() (Pix* picture) const { pixDestroy (&picture); } };
using Picture = std::unique_ptr<Pix, PictureDeleter>;

// Light text on a dark ground, as in the program's own lists, is read much better the other way round. Small text is enlarged.
Picture prepare (Picture picture)
{
    Picture grey (pixConvertTo8 (picture.get(), 0));
    if (grey == nullptr)
        return picture;
    constexpr int everyFourthPixel = 4;
    l_float32 brightness = 255;
    pixGetAverageMasked (grey.get(), nullptr, 0, 0, everyFourthPixel, L_MEAN_ABSVAL, &brightness);
    const bool isDark = brightness < 110;
    if (isDark)
        pixInvert (grey.get(), grey.get());
    const bool isSmall = pixGetWidth (grey.get()) < 1600 && pixGetHeight (grey.get()) < 2400;
    if (isSmall)
        if (Picture larger (pixScale (grey.get(), 2.0f, 2.0f)); larger != nullptr)
            return larger;
    return grey;
}
}

// Returns the text in a picture, to be freed with free(); null: there is none to be had, and `failure` says why. It is set before each step to what
// it means if that step fails.
char* recognizePicture (const char* path, const char* languageFolder, bool (*isCancelled) (void*), void* context, int* failure)
{
    // The engine's threads wait for each other by spinning: on a busy machine, a single one is many times faster.
    omp_set_max_active_levels (0);

    *failure = pictureUnreadable;
    setMsgSeverity (L_SEVERITY_NONE);
    Picture picture (pixRead (path));
    if (picture == nullptr)
        return nullptr;
    picture = prepare (std::move (picture));

    tesseract::TessBaseAPI engine;
    *failure = languageMissing;
    if (engine.Init (languageFolder, "chi_sim") != 0)
        return nullptr;
    engine.SetVariable ("debug_file", "/dev/null");
    engine.SetPageSegMode (tesseract::PSM_AUTO);
    engine.SetImage (picture.get());
    engine.SetSourceResolution (150);

    Cancelling cancelling { isCancelled, context };
    tesseract::ETEXT_DESC monitor;
    monitor.cancel_this = &cancelling;
    monitor.cancel = [] (void* target, int)
    {
        const auto& c = *static_cast<Cancelling*> (target);
        return c.isCancelled (c.context);
    };
    *failure = recognitionCancelled;
    if (engine.Recognize (&monitor) != 0 || isCancelled (context))
        return nullptr;

    *failure = recognitionOk;
    const std::unique_ptr<char[]> text (engine.GetUTF8Text());
    return strdup (text != nullptr ? text.get() : "");
}
