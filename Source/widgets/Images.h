// The program's pictures: files of the skin's folder by id or by name, and the small icons compiled into the program.
// Each is decoded once and dropped when the skin changes. What the light skin lacks is taken from the dark one; a missing
// picture is logged once and drawn as nothing.
#pragma once

#include <map>
#include <set>
#include <vector>

#include <juce_gui_basics/juce_gui_basics.h>

class Image_Mgr
{
public:
    ~Image_Mgr();

    std::vector<juce::Image> getImages (int id) const;   // normal, over, down; a missing state repeats the last. Empty: no such picture
    void reload();                                       // after a change of skin: forgets every decoded picture

    JUCE_DECLARE_SINGLETON (Image_Mgr, true)

private:
    Image_Mgr() = default;

    friend juce::Image loadImageFile (const juce::String& name);
    friend juce::Image getEmbeddedImage (int number);
    juce::Image getFile (const juce::String& name) const;
    juce::Image getEmbedded (int number) const;
    void reportMissing (const juce::String& picture) const;

    mutable std::map<juce::String, juce::Image> decodedFiles;
    mutable std::map<int, juce::Image> decodedEmbedded;
    mutable std::set<juce::String> reportedPictures;

    JUCE_DECLARE_NON_COPYABLE (Image_Mgr)
};

juce::Image readPicture (const juce::File& file);
juce::Image loadImageFile (const juce::String& name);    // <name>.png of the skin; plain names only
juce::Image getEmbeddedImage (int number);               // for the current skin; invalid for an unknown number
