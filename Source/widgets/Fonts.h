// Fonts of the program. Faces are named as on the users' systems ("微软雅黑", "宋体" ...); findTypeface() gives each name an
// installed face, so stored font names stay as they are.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

juce::Font makeYaHeiFont (float height, int style = juce::Font::plain);    // held within 0.1 ... 10000

// Width of a text in pixels, and the same rounded up.
float getExactTextWidth (const juce::Font& font, const juce::String& text);
int getTextWidth (const juce::Font& font, const juce::String& text);

// The font with letters so narrow that the text fits into the width.
juce::Font fitFont (const juce::Font& font, const juce::String& text, float width);

// Draws a line of text with the font that is set. One that is too long ends with dots, or is cut without them. The toolkit's own
// function is much slower in its release 8, and cuts other letters than in release 7.
void drawText (juce::Graphics& g, const juce::String& text, juce::Rectangle<float> area, juce::Justification justification, bool hasDots = true);
void drawText (juce::Graphics& g, const juce::String& text, juce::Rectangle<int> area, juce::Justification justification, bool hasDots = true);
void drawText (juce::Graphics& g, const juce::String& text, int x, int y, int width, int height,
               juce::Justification justification, bool hasDots = true);
void drawText (juce::Graphics& g, const juce::String& text, juce::Point<float> start);       // at the left end of the base line

// Breaks a text into lines that fit into the width. Chinese text may break between any two characters, but no line starts with
// a comma or a closing bracket; the toolkit itself breaks at blanks only.
juce::StringArray wrapText (const juce::Font& font, const juce::String& text, float width);

// Draws lines with the font that is set, the last one with an ellipsis when there are more than fit.
void drawLines (juce::Graphics& g, const juce::StringArray& lines, juce::Rectangle<int> area, juce::Justification justification);

// The face behind the font's name and style. The skins use it for every font; each face is loaded once.
juce::Typeface::Ptr findTypeface (const juce::Font& font);
