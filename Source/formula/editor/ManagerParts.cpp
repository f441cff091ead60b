#include "formula/editor/ManagerParts.h"

#include "widgets/Fonts.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int tabWidth = 100, slideMilliseconds = 1000;
constexpr uint32_t noteGround = 0xfff4f7ff, darkBlue = 0xff3a486d, lightBlue = 0xff169dff;
constexpr int numTabs = 2, noTab = -1;
const char* const tabNames[] { "全部", "常用" };
}

int CHeadLabel::findTab (int x) const { return x >= 0 && x < numTabs * tabWidth ? x / tabWidth : noTab; }

void CHeadLabel::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::formula::tableHeader));
    g.setColour (juce::Colour (formulaColours::frame));
    g.fillRect (0, getHeight() - 1, getWidth(), 1);
    g.drawRect (0, 0, numTabs * tabWidth, getHeight());

    g.setFont (makeYaHeiFont (16.0f));
    const int tabUnderMouse = isMouseOver() ? findTab (getMouseXYRelative().x) : noTab;
    for (int i = 0; i < numTabs; ++i)
    {
        const juce::Rectangle<int> area (i * tabWidth, 0, tabWidth, getHeight());
        const bool isChosen = i == tab;
        if (isChosen)
        {
            g.setColour (juce::Colour (formulaColours::accent));
            g.fillRect (area);
        }
        const juce::Colour blue (i == tabUnderMouse ? lightBlue : darkBlue);
        g.setColour (isChosen ? juce::Colours::white : blue);
        drawText (g, juce::String::fromUTF8 (tabNames[i]), area, juce::Justification::centred);
    }
}

void CHeadLabel::mouseUp (const juce::MouseEvent& event)
{
    const int tabUnderMouse = findTab (event.x);
    if (tabUnderMouse != noTab && getLocalBounds().contains (event.getPosition()))
        setTab (tabUnderMouse);
}

void CHeadLabel::setTab (int newTab)
{
    if (tab == newTab)
        return;
    tab = newTab;
    repaint();
    onTabChanged();
}

NoteComponent::NoteComponent()
{
    addAndMakeVisible (note);
    note.showSeveralLines();
    note.setReadOnly (true);
    note.setFont (makeYaHeiFont (16.0f));
    note.setEscapeAndReturnKeysConsumed (false);
    note.setWantsKeyboardFocus (false);
    note.setColour (juce::TextEditor::backgroundColourId, juce::Colour (noteGround));
    note.setColour (juce::TextEditor::outlineColourId, juce::Colours::transparentWhite);
    note.setColour (juce::TextEditor::focusedOutlineColourId, juce::Colour (formulaColours::focusedFrame));
}

int NoteComponent::getNoteWidth() const { return getParentWidth() * 3 / 5 - 11; }

// The note on the selected formula slides in from the right edge, or out again.
void NoteComponent::setInView (bool shouldBeInView)
{
    if (inView == shouldBeInView)
        return;
    inView = shouldBeInView;
    note.setWantsKeyboardFocus (inView);                 // The Tab key skips a note that is out of sight.
    const juce::Rectangle<int> outside (getParentWidth(), 0, getNoteWidth(), getParentHeight());
    const auto inside = outside.translated (-getNoteWidth(), 0);
    if (inView)
        setBounds (outside);
    juce::Desktop::getInstance().getAnimator().animateComponent (this, inView ? inside : outside, 1.0f, slideMilliseconds, false, 1.0, 0.0);
}

void NoteComponent::resized() { note.setBounds (getLocalBounds().withTrimmedLeft (7).withTrimmedTop (38)); }

void NoteComponent::paint (juce::Graphics& g)
{
    g.fillAll (juce::Colour (noteGround));
    g.setColour (juce::Colour (darkBlue));
    g.fillRect (14, 12, 5, 14);
    g.setColour (juce::Colour (formulaColours::text));
    g.setFont (makeYaHeiFont (17.0f, juce::Font::bold));
    drawText (g, "用法注释"_s, 24, 10, getWidth() - 24, 18, juce::Justification::centredLeft);
    g.setColour (juce::Colour (formulaColours::frame));
    g.fillRect (0, 0, 1, getHeight());
}
