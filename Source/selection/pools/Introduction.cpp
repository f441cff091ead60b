#include "selection/pools/Introduction.h"

#include <dvex/qzxg.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/LibraryQuestion.h"
#include "QZ_Common/Text.h"
#include "QZ_Common/UserManager.h"
#include "constants/Literals.h"
#include "web/WebWindows.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/Pictures.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"

constexpr int introductionPicture = 54;

CIntroduceButton::CIntroduceButton (ConstantText strategy) : SubHvButton ("查看策略介绍"_s, plain)
{
    setFont (makeYaHeiFont (20.0f));
    setCornerSize (5.0f);
    onClick = [name = juce::String (strategy)]
    {
        WebDialog::getInstance()->showUrl ("#addr#/celueIntro?clName=" + urlEncode (name) + "&clType=cl", BaseAddress::none, "策略介绍"_s);
    };
    lookAndFeelChanged();
}

void CIntroduceButton::lookAndFeelChanged()
{
    const auto icon = findPicture (introductionPicture);
    setImages (icon, icon, rightOfText);
    for (const int id : { skin::button::fill, skin::button::fillHover })
        setColour (id, getSkinColour (skin::selection::treeGroup));
    setColour (skin::button::text, getSkinColour (skin::selection::text));
    setColour (skin::button::textHover, getSkinColour (skin::selection::accent));
}

void CIntroduceButton::placeAtRightEndOf (juce::Rectangle<int> strip)
{
    const int width = getPreferredWidth();
    setBounds (strip.removeFromRight (width + 20).withSizeKeepingCentre (width, 36));
}

void CTeacherChoiceIntroduce::paint (juce::Graphics& g)
{
    g.fillAll (findColour (skin::window::background));

    const juce::Rectangle<float> redMark (20.0f, static_cast<float> (getHeight() - 16) / 2, 5.0f, 16.0f);
    g.setColour (juce::Colours::red);
    g.fillRoundedRectangle (redMark, 2.0f);

    g.setColour (findColour (skin::selection::text));
    g.setFont (makeYaHeiFont (20.0f));
    drawText (g, "策略精选"_s, getLocalBounds().withTrimmedLeft (35), juce::Justification::centredLeft);
}

void CTeacherChoiceIntroduce::resized() { introduction.placeAtRightEndOf (getLocalBounds()); }

namespace
{
// The names of the teachers who have made the strategies. Each has his certificates below his name.
class TeacherInfo_View : public juce::Component
{
public:
    // Loads the teachers from the server.
    TeacherInfo_View()
    {
        const auto token = CUserMgr::getInstance()->getToken().toStdString();
        teachersLoader.ask ([token] (JsonCallback callback) { sharePools::QZdata_getTeachers (token, std::move (callback)); });
    }

    // Breaks the texts into lines of this width. Returns the height of all lines.
    int layOut (int width)
    {
        lines.clear();
        for (const auto& [title, text] : teachers)
        {
            lines.add (title);
            lines.addArray (wrapText (font, text, static_cast<float> (width)));
            lines.add ({});
        }
        return lines.size() * lineHeight;
    }

    void paint (juce::Graphics& g) override
    {
        g.setColour (juce::Colour (0xff333333));
        g.setFont (font);
        auto area = getLocalBounds();
        for (const auto& line : lines)
            drawText (g, line, area.removeFromTop (lineHeight), juce::Justification::centredLeft);
    }

    std::function<void()> onChanged;

private:
    static constexpr int lineHeight = 24;

    // The server has told who the teachers are. If the server refuses, the question is asked again later.
    void takeTeachers (const juce::var& answer)
    {
        const auto entries = readNested (answer, "data");
        const bool isRefusal = ! readBool (answer, "success", true) || ! entries.isArray();
        if (isRefusal)
            return teachersLoader.askAgainLater();
        teachers.clear();
        for (const auto& teacher : readElements (entries))
            teachers.emplace (readText (teacher, "title"), readText (teacher, "certification_info"));
        if (onChanged)
            onChanged();
    }

    const juce::Font font { makeYaHeiFont (18.0f) };
    std::map<juce::String, juce::String> teachers;
    juce::StringArray lines;
    LibraryQuestion teachersLoader { [this] (const juce::var& answer) { takeTeachers (answer); } };
};

class TeacherInfo_List : public juce::Component
{
public:
    TeacherInfo_List()
    {
        viewport.setViewedComponent (&view, false);
        viewport.setScrollBarsShown (true, false);
        viewport.setScrollBarThickness (10);
        addAndMakeVisible (viewport);
        view.onChanged = [this] { resized(); };
        setSize (500, 290);
    }

    void paint (juce::Graphics& g) override { g.fillAll (juce::Colour (0xfffafafa)); }

    void resized() override
    {
        viewport.setBounds (getLocalBounds().reduced (20));
        const int width = viewport.getMaximumVisibleWidth() - viewport.getScrollBarThickness();
        view.setSize (width, view.layOut (width));
        view.repaint();
    }

private:
    TeacherInfo_View view;
    juce::Viewport viewport;
};
}

void showTeacherInfoDialog()
{
    TeacherInfo_List list;
    runComponentInDialog (list, "查看老师资质"_s);
}
