#include "shell/Dialogs.h"

#include "constants/Product.h"
#include "shell/AudioPlay.h"
#include "widgets/Buttons.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/Pictures.h"

namespace
{
constexpr juce::Point dialogSize { 400, 280 };
constexpr int settingsPicture = 47, logoPicture = 62;

class CCommonSetting final : public juce::Component
{
public:
    CCommonSetting()
    {
        icon.setImage (findPicture (settingsPicture));
        caption.setFont (makeYaHeiFont (20.0f));
        caption.setColour (juce::Label::textColourId, juce::Colours::black);
        caption.setBorderSize ({});
        sounds.addItem ("默认声音"_s, (int) NoticeSound::standard);
        sounds.addItem ("无声音"_s, (int) NoticeSound::none);
        sounds.setSelectedId ((int) getNoticeSound(), juce::dontSendNotification);

        ok.setFont (makeYaHeiFont (16.0f));
        ok.setWantsKeyboardFocus (true);
        ok.onClick = [this] { endDialog (*this, dialogOk); };
        cancel.setFont (makeYaHeiFont (16.0f));
        cancel.styleAsCancel();
        cancel.onClick = [this] { endDialog (*this, dialogCancel); };
        for (auto* child : std::initializer_list<juce::Component*> { &icon, &caption, &sounds, &ok, &cancel })
            addAndMakeVisible (child);
    }

    NoticeSound getSound() const { return (NoticeSound) sounds.getSelectedId(); }

    void paint (juce::Graphics& g) override { g.fillAll (juce::Colours::white); }

    void resized() override
    {
        const int side = icon.getImage().getWidth();
        icon.setBounds (25, 30, side, side);
        caption.setBounds (50, 20, 110, 40);
        sounds.setBounds (162, 27, 175, 25);
        ok.setBounds (237, 207, 70, 30);
        cancel.setBounds (317, 207, 70, 30);
    }

private:
    juce::ImageComponent icon;
    juce::Label caption { {}, "声音提醒设置"_s };
    juce::ComboBox sounds;
    CHvButton ok { "确 定"_s }, cancel { "取 消"_s };
};

// The date that the compiler puts into the program, "May 10 2024" or "May  1 2024", as "2024-05-10".
juce::String getReleaseDate()
{
    auto parts = juce::StringArray::fromTokens (__DATE__, " ", {});
    parts.removeEmptyStrings();
    const auto &monthName = parts[0], &day = parts[1], &year = parts[2];
    const juce::StringArray monthNames { "Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec" };
    const int month = monthNames.indexOf (monthName) + 1;
    return year + "-" + juce::String (month).paddedLeft ('0', 2) + "-" + day.paddedLeft ('0', 2);
}

class CAboutComponent final : public juce::Component
{
public:
    void paint (juce::Graphics& g) override
    {
        constexpr int logoSize = 64;
        g.fillAll (juce::Colours::white);
        g.drawImage (findPicture (logoPicture), juce::Rectangle ((getWidth() - logoSize) / 2, 20, logoSize, logoSize).toFloat());

        auto area = getLocalBounds().withTrimmedTop (100);
        g.setColour (juce::Colours::black);
        g.setFont (makeYaHeiFont (19.0f));
        drawText (g, "塔恩维克版本号：V"_s + juce::String (ProgramVersion), area.removeFromTop (22), juce::Justification::centredTop);
        area.removeFromTop (3);
        drawText (g, "发布日期："_s + getReleaseDate(), area.removeFromTop (22), juce::Justification::centredTop);

        area.removeFromTop (10);
        juce::AttributedString notice;
        notice.setJustification (juce::Justification::centredTop);
        notice.setWordWrap (juce::AttributedString::byWord);
        notice.setLineSpacing (2.0f);
        notice.append ("本软件依据 GPL-3.0 许可证发布，不提供任何担保。\n所载信息仅供参考，不构成投资建议。"_s, makeYaHeiFont (17.0f), juce::Colour (0xff808080));
        notice.draw (g, area.reduced (12, 0).toFloat());
    }
};
}

// 系统设置: the user chooses the sound for notices.
void showSystemSettings()
{
    CCommonSetting panel;
    if (runComponentInDialog (panel, "系统设置"_s, dialogSize) == dialogOk)
        setNoticeSound (panel.getSound());
}

int showAboutDialog()
{
    CAboutComponent panel;
    return runComponentInDialog (panel, "关于塔恩维克"_s, dialogSize);
}
