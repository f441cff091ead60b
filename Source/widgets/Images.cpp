#include "widgets/Images.h"

#include <span>

#include "QZ_Common/Log.h"
#include "QZ_Common/WebImage.h"
#include "platform/paths/Paths.h"
#include "widgets/EmbeddedPictures.h"
#include "widgets/LargePictures.h"
#include "widgets/LookAndFeelManager.h"

JUCE_IMPLEMENT_SINGLETON (Image_Mgr)

namespace
{
constexpr int stateCount = 3; // normal, over, down

struct RegisteredPicture
{
    int id;
    const char* files[stateCount];
};

constexpr RegisteredPicture registeredPictures[]{
    { 4, { "login_close", "login_close_hover" } },
    { 9, { "main_logo_system_menu" } },
    { 10, { "backpage_normal", "backpage" } },
    { 17, { "system_menu_skin_normal", "system_menu_skin" } },
    { 18, { "system_menu_minimize_normal", "system_menu_minimize" } },
    { 19, { "system_menu_maximize_reduce_normal", "system_menu_maximize_reduce" } },
    { 20, { "system_menu_maximize_normal", "system_menu_maximize" } },
    { 21, { "system_menu_close_normal", "system_menu_close" } },
    { 22, { "system_menu_service_normal", "system_menu_service" } },
    { 23, { "system_menu_service_new_normal", "system_menu_service_new" } },
    { 24, { "system_menu_message_normal", "system_menu_message" } },
    { 25, { "system_menu_message_new_normal", "system_menu_message_new" } },
    { 38, { "tab_home" } },
    { 39, { "tab_close", "tab_close_selected" } },
    { 40, { "tab_more_left", "tab_more_left_over" } },
    { 41, { "tab_more_right", "tab_more_right_over" } },
    { 42, { "add_mystock", "add_mystock_over" } },
    { 43, { "import_button" } },
    { 44, { "import_back" } },
    { 47, { "setting_icon" } },
    { 48, { "radio_off", "radio_on" } }, // has pictures for off and on, as have 49, 60, 63 and 119 to 123
    { 49, { "check_off", "check_hover", "check_on" } },
    { 50, { "sort_backwards" } },
    { 51, { "sort_forwards" } },
    { 53, { "sort_none" } },
    { 54, { "intro_arrow" } },
    { 55, { "warn_tip" } },
    { 56, { "correct_tip" } },
    { 57, { "date" } },
    { 58, { "date_hover" } },
    { 59, { "date_small" } },
    { 60, { "switch_on", "switch_off", "switch_over" } },
    { 61, { "block_select_close", "block_select_close_over", "block_select_close_down" } },
    { 62, { "product_logo" } },
    { 63, { "always_on_top_normal", "always_on_top", "always_on_top_on" } },
    { 64, { "tray_icon" } },
    { 65, { "system_incompatible" } },
    { 66, { "living" } },
    { 67, { "leave" } },
    { 69, { "history_income_up" } },
    { 70, { "history_income_down" } },
    { 71, { "exit_default" } },
    { 72, { "window_title_bar_bk" } },
    { 73, { "loading" } },
    { 75, { "empty_data" } },
    { 76, { "find_data" } },
    { 78, { "get_rights", "get_rights_over" } },
    { 79, { "live_course" } },
    { 80, { "activity" } },
    { 83, { "remote_assist_custom" } },
    { 84, { "remote_assist_custom_nosupport" } },
    { 85, { "remote_assist_apply" } },
    { 86, { "remote_assist_icon" } },
    { 87, { "remote_display_apply" } },
    { 89, { "cangwei_bg" } },
    { 90, { "empty_house_cang" } },
    { 91, { "cangimage" } },
    { 92, { "chnengcang" } },
    { 93, { "emptycang" } },
    { 94, { "onecang" } },
    { 95, { "twocang" } },
    { 96, { "threecang" } },
    { 97, { "fourcang" } },
    { 98, { "fivecang" } },
    { 99, { "sixcang" } },
    { 100, { "sevencang" } },
    { 101, { "eightcang" } },
    { 102, { "ninecang" } },
    { 103, { "positionAnalysis_Emotion" } },
    { 104, { "positionAnalysis_trend" } },
    { 105, { "positionAnalysis_performance" } },
    { 106, { "positionAnalysis_funamental" } },
    { 107, { "question", "question_over", "question_down" } },
    { 108, { "tag_tech" } },
    { 109, { "tag_up" } },
    { 110, { "tag_down" } },
    { 111, { "tag_range" } },
    { 112, { "tag_funds" } },
    { 113, { "tag_combined" } },
    { 119, { "pool_basic", "pool_basic_on" } },
    { 120, { "pool_combined", "pool_combined_on" } },
    { 121, { "pool_forecast", "pool_forecast_on" } },
    { 122, { "pool_research", "pool_research_on" } },
    { 123, { "pool_whitehorse", "pool_whitehorse_on" } },
    { 124, { "import_upload" } },
};

bool isPlainName (const juce::String& name) { return name.isNotEmpty() && ! name.startsWithChar ('.') && ! name.containsAnyOf ("/\\:"); }

// Reads a small icon that is compiled into the program. Only its larger copy, for screens with a scale, is a file.
juce::Image readEmbeddedIcon (int number)
{
    const auto* skins = CLookAndFeelMgr::getInstance();
    for (const auto& icon : std::span (embeddedPictures, embeddedPictureCount))
    {
        if (icon.number != number || icon.skin != (int) skins->getStyle())
            continue;
        auto image = juce::ImageFileFormat::loadFrom (icon.bytes, icon.size);
        if (image.isValid())
            linkDoubleSizeCopy (image, juce::File (skins->getSkinPath()).getChildFile (juce::String (number) + ".png"));
        return image;
    }
    return {};
}
}

// Reads a picture, and links it to its copy of twice the size, which screens with a scale show. The picture is invalid if its file is missing.
juce::Image readPicture (const juce::File& file)
{
    auto image = readWebImage (file);
    if (image.isValid())
        linkDoubleSizeCopy (image, file);
    return image;
}

Image_Mgr::~Image_Mgr() { clearSingletonInstance(); }

void Image_Mgr::reload()
{
    decodedFiles.clear();
    decodedEmbedded.clear();
}

// The pictures of a control: normal, under the mouse, pressed. If there are fewer than three, the last one is repeated.
std::vector<juce::Image> Image_Mgr::getImages (int id) const
{
    const auto* found = std::find_if (std::begin (registeredPictures), std::end (registeredPictures), [id] (auto& entry) { return entry.id == id; });
    if (found == std::end (registeredPictures))
        return {};

    std::vector<juce::Image> images;
    for (const auto* file : found->files)
    {
        const auto image = file != nullptr ? getFile (file) : juce::Image();
        if (image.isValid())
            images.push_back (image);
    }
    if (! images.empty())
        images.resize (stateCount, juce::Image (images.back()));
    return images;
}

// The picture of this name in the current skin. Its file is read only once, even if it is missing.
juce::Image Image_Mgr::getFile (const juce::String& name) const
{
    const auto known = decodedFiles.find (name);
    if (known != decodedFiles.end())
        return known->second;
    juce::Image image;
    if (isPlainName (name))
    {
        const juce::File skinFolder (CLookAndFeelMgr::getInstance()->getSkinPath());
        image = readPicture (skinFolder.getChildFile (name + ".png"));
        if (! image.isValid())                           // The light skin may lack a picture that the dark skin has.
            image = readPicture (platform::fileInRunFolder ("res/" + name + ".png"));
    }
    if (! image.isValid())
        reportMissing (name + ".png");
    decodedFiles.emplace (name, image);
    return image;
}

juce::Image Image_Mgr::getEmbedded (int number) const
{
    const auto known = decodedEmbedded.find (number);
    if (known != decodedEmbedded.end())
        return known->second;
    const auto image = readEmbeddedIcon (number);
    if (! image.isValid())
        reportMissing ("embedded " + juce::String (number));
    decodedEmbedded.emplace (number, image);
    return image;
}

// Writes the name of a missing picture to the log, once for each picture.
void Image_Mgr::reportMissing (const juce::String& picture) const
{
    const bool isNew = reportedPictures.insert (picture).second;
    if (! isNew)
        return;
    getLogger().error ("Missing picture: {}", picture.toStdString());
    DBG ("Missing picture: " << picture);
    jassertfalse; // draw it with tools/pictures
}

juce::Image loadImageFile (const juce::String& name)
{
    const auto* images = Image_Mgr::getInstance(); // null once the program ends
    return images != nullptr ? images->getFile (name) : juce::Image();
}

juce::Image getEmbeddedImage (int number)
{
    const auto* images = Image_Mgr::getInstance();
    return images != nullptr ? images->getEmbedded (number) : juce::Image();
}
