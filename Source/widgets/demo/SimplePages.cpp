#include "widgets/demo/WidgetsDemo.h"

#include "widgets/Bubble.h"
#include "widgets/Buttons.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/MessagePanels.h"
#include "widgets/Pictures.h"
#include "widgets/Placeholders.h"
#include "widgets/SkinColourIds.h"
#include "widgets/SkinColours.h"
#include "widgets/Toggles.h"

namespace
{
// A page of samples for developers: widgets side by side, each under a caption. A new row begins where the last one is full.
class FlowPage : public juce::Component
{
public:
    template <typename Widget, typename... Arguments>
    Widget& add (const juce::String& caption, juce::Point<int> size, Arguments&&... arguments)
    {
        auto widget = std::make_unique<Widget> (std::forward<Arguments> (arguments)...);
        auto& result = *widget;
        result.setSize (size.x, size.y);
        addAndMakeVisible (result);
        entries.push_back ({ caption, std::move (widget), size, {} });
        return result;
    }

    void paint (juce::Graphics& g) override
    {
        g.setColour (findColour (skin::selection::optionText));
        g.setFont (font);
        for (auto& entry : entries)
            drawText (g, entry.caption, entry.captionArea, juce::Justification::centredLeft, false);
    }

    void resized() override
    {
        constexpr int gap = 18, captionHeight = 20;
        int x = gap, y = 8, rowHeight = 0;
        for (auto& entry : entries)
        {
            const int width = std::max (entry.size.x, getTextWidth (font, entry.caption));
            if (x + width + gap > getWidth())
            {
                x = gap;
                y += rowHeight + captionHeight + 10;
                rowHeight = 0;
            }
            entry.captionArea = { x, y, width, captionHeight };
            entry.widget->setBounds (x, y + captionHeight, entry.size.x, entry.size.y);
            x += width + gap;
            rowHeight = std::max (rowHeight, entry.size.y);
        }
    }

private:
    struct Entry
    {
        juce::String caption;
        std::unique_ptr<juce::Component> widget;
        juce::Point<int> size;
        juce::Rectangle<int> captionArea;
    };

    juce::Font font { makeYaHeiFont (14.0f) };
    std::vector<Entry> entries;
};

// Adds samples of all buttons with a text, each under a caption that tells what is special about the sample.
void addTextButtons (FlowPage& page)
{
    const auto font = makeYaHeiFont (18.0f);
    page.add<CHvButton> ("CHvButton", { 90, 30 }, "确 定"_s).setFont (font);

    auto& on = page.add<CHvButton> ("on", { 90, 30 }, "确 定"_s);
    on.setFont (font);
    on.setToggleState (true, juce::dontSendNotification);

    auto& disabled = page.add<CHvButton> ("disabled", { 90, 30 }, "确 定"_s);
    disabled.setFont (font);
    disabled.setEnabled (false);

    auto& round = page.add<CHvButton> ("corner 5, frame", { 110, 30 }, "保存组合"_s);
    round.setFont (font);
    round.setCornerSize (5.0f);
    round.setColour (skin::button::fill, juce::Colours::transparentBlack);
    round.setColour (skin::button::text, juce::Colour (0xffff6600));
    round.setColour (skin::button::frame, juce::Colour (0xffff6600));

    auto& second = page.add<CHvButton> ("second text", { 140, 30 }, "沪深Ａ股"_s);
    second.setFont (font);
    second.setJustification (juce::Justification::centredLeft);
    second.setSecondText ("5012");

    auto& vertical = page.add<CHvButton> ("vertical", { 26, 88 }, "自选股"_s, CHvButton::verticalText);
    vertical.setFont (makeYaHeiFont (16.0f));

    page.add<CHvButtonEx> ("CHvButtonEx", { 90, 30 }, "登 录"_s).setFont (font);

    auto& gradient = page.add<GradientHvButton> ("GradientHvButton", { 140, 36 }, "立即领取"_s);
    gradient.setFont (font);
    gradient.setCornerSize (18.0f);
    const juce::Colour from (0xffff9c27), to (0xffff5a00);
    gradient.setGradientColours ({ from, to }, { from.brighter(), to.brighter() }, { from.darker(), to.darker() });

    for (int shape : { SubHvButton::plain, SubHvButton::roundedOutline, SubHvButton::tab, SubHvButton::underline, SubHvButton::lineWhenOn,
                       SubHvButton::rectangle })
    {
        auto& button = page.add<SubHvButton> ("shape " + juce::String (shape), { 90, 28 }, "主力资金"_s, shape);
        button.setFont (font);
        button.setClickingTogglesState (true);
        button.setColour (skin::button::frame, juce::Colour (0xffff9c27));
        button.setColour (skin::button::frameOn, juce::Colour (0xffff9c27));
    }
    for (int placement : { SubHvButton::leftOfText, SubHvButton::rightOfText })
    {
        auto& button = page.add<SubHvButton> ("picture", { 110, 28 }, "播放"_s, SubHvButton::rectangle);
        button.setFont (font);
        constexpr int filmPicture = 27, filmPictureUnderMouse = 28;
        button.setImages (getEmbeddedImage (filmPicture), getEmbeddedImage (filmPictureUnderMouse), placement);
    }
    for (auto kind : { LearnFormulaButton::learn, LearnFormulaButton::change })
    {
        auto& button = page.add<LearnFormulaButton> ("LearnFormulaButton", { 80, 24 }, kind);
        button.setSize (button.getPreferredWidth(), 24);
    }
}

// Adds a sample of a NumberButton: a row of small buttons with numbers, of which only the chosen one is on.
void addNumberButtons (FlowPage& page)
{
    const juce::String chosenAtFirst = "2";
    auto& numbers = page.add<NumberButton> ("NumberButton", { 120, 24 }, juce::StringArray { "1", "2", "3", "4" }, chosenAtFirst);

    // The row doesn't remember which number is chosen, but asks for it through getChosenText().
    auto chosenNumber = std::make_shared<juce::String> (chosenAtFirst);
    numbers.getChosenText = [chosenNumber] { return *chosenNumber; };

    // After a click, refreshToggles() makes the row ask again, and turn on the button with the new number.
    numbers.onChosen = [&numbers, chosenNumber] (const juce::String& clickedNumber)
    {
        *chosenNumber = clickedNumber;
        numbers.refreshToggles();
    };
}

// Adds samples of the small buttons in chart titles, of arrows, picture buttons and links to a page for developers.
void addSmallButtons (FlowPage& page)
{
    // page.add() takes the caption above the sample, the sample's size, and what the constructor of its class needs.
    for (auto& text : { "加自选"_s, "删自选"_s })
        page.add<titleButton> ("titleButton", { 64, 22 }, "zixuan").setText (text);
    for (auto& text : { "指标参数"_s, "画线"_s })
        page.add<titleButton> (text, { 80, 22 }, "other").setText (text);
    for (auto* sign : { "+", "-" })
        page.add<titleButton> (sign, { 28, 22 }, "other").setText (sign);
    auto& on = page.add<titleButton> ("on", { 60, 22 }, "other");
    on.setText ("叠加"_s);
    on.setToggleState (true, juce::dontSendNotification);

    addNumberButtons (page);
    for (auto direction : { ArrowDirection::right, ArrowDirection::down, ArrowDirection::left, ArrowDirection::up })
        page.add<CArrowButton> ("arrow", { 20, 20 }, "arrow", direction);

    constexpr int basicPoolPicture = 119;
    auto& image = page.add<CImageButton> ("CImageButton", { 100, 34 });
    if (const auto pictures = findPictures (basicPoolPicture); ! pictures.empty())
        image.setImages (pictures[0], pictures[1]);

    page.add<CLinkButton> ("CLinkButton", { 110, 24 }, "【风险提示】"_s);
    page.add<CHyperlinkButton> ("CHyperlinkButton", { 80, 24 }, "用户协议"_s, juce::URL ("https://web.tarnwick.test/agreement"));
    page.add<CFormulaHyperlinkButton> ("CFormulaHyperlinkButton", { 80, 24 }, "恢复默认"_s);
}

// Adds samples of all check boxes and radio buttons to a page for developers.
void addToggles (FlowPage& page)
{
    // page.add() takes the caption above the sample, the sample's size, and what the constructor of its class needs:
    // here one or two texts for the check box.
    page.add<CToggleButton> ("CToggleButton", { 150, 24 }, "剔除ST股"_s).setToggleState (true, juce::dontSendNotification);
    page.add<CToggleButton> ("second text", { 150, 24 }, "净利润增长率"_s, "(近三年)"_s);

    // Of the radio buttons with the same group number, only one is on.
    constexpr int radioGroup = 7;
    struct RadioRow : juce::Component
    {
        CRadioButton all { radioGroup, true, "全部"_s }, largeShares { radioGroup, false, "沪深300"_s };
        CImgRadioButton rising { radioGroup, false, "趋势共振"_s, "上涨状态"_s };
        const std::vector<CRadioButton*> radioButtons { &all, &largeShares, &rising };
        COffButton removableCaption { "新能源"_s, juce::Colour (0xff169dff) };

        // A row of samples: radio buttons, and a caption that goes away when the user clicks its cross.
        RadioRow()
        {
            for (auto* button : radioButtons)
                button->addToParent (this);
            removableCaption.onOff = [this] (const juce::String&) { removableCaption.setVisible (false); };
            addAndMakeVisible (removableCaption);
        }
        void resized() override
        {
            int x = 0;
            for (auto* button : radioButtons)
            {
                button->setBounds (x, 0, button->getPreferredWidth(), getHeight());
                x += button->getPreferredWidth() + 16;
            }
            removableCaption.setBounds (x, 0, removableCaption.getPreferredWidth(), getHeight());
        }
    };
    page.add<RadioRow> ("CRadioButton, CImgRadioButton, COffButton", { 440, 24 });
}

// Adds samples of the toolkit's own controls, as the skin draws them. Each stands under a caption.
void addStandardControls (FlowPage& page)
{
    page.add<juce::ToggleButton> ("ToggleButton", { 110, 24 }, "记住密码"_s).setToggleState (true, juce::dontSendNotification);
    auto& periods = page.add<juce::ComboBox> ("ComboBox", { 140, 28 });
    periods.addItemList ({ "日线"_s, "周线"_s, "月线"_s }, 1);
    periods.setSelectedId (1);
    auto& editor = page.add<juce::TextEditor> ("TextEditor", { 160, 28 });
    editor.setFont (makeYaHeiFont (17.0f));
    editor.setText ("浦发银行 600000"_s);
    auto& bar = page.add<juce::ScrollBar> ("ScrollBar", { 160, 13 }, false);
    bar.setRangeLimits (0.0, 100.0);
    bar.setCurrentRange (30.0, 30.0);
    static double progress = 0.4;
    page.add<juce::ProgressBar> ("ProgressBar", { 160, 20 }, progress);

    auto& menu = page.add<CHvButton> ("PopupMenu", { 90, 28 }, "菜单"_s);
    menu.setFont (makeYaHeiFont (17.0f));
    menu.setTooltip ("弹出菜单按皮肤绘制；鼠标停留时显示这条提示，长的提示会自动换行，标点不会出现在行首。"_s);
    menu.onClick = [&menu]
    {
        juce::PopupMenu sub, popup;
        sub.addItem (10, "黑色"_s, true, true);
        sub.addItem (11, "白色"_s);
        popup.addItem (1, "加入自选股"_s);
        popup.addItem (2, "从自选股中删除这只很久以前加入的股票"_s);
        popup.addItem (3, "不可用"_s, false);
        popup.addSeparator();
        popup.addSubMenu ("皮肤"_s, sub);
        popup.showMenuAsync (juce::PopupMenu::Options().withTargetComponent (menu));
    };
}

std::unique_ptr<juce::Component> makeButtonPage()
{
    auto page = std::make_unique<FlowPage>();
    addTextButtons (*page);
    addSmallButtons (*page);
    addToggles (*page);
    addStandardControls (*page);
    return page;
}

// A page for developers, with a button for each kind of dialog and notice. The button opens a sample.
std::unique_ptr<juce::Component> makeDialogPage()
{
    static const auto sentence = "不能同时打开更多的页面，请先关闭一些页面。"_s;
    static const struct { juce::String caption; std::function<void (juce::Component&)> show; } boxes[] = {
        { "showQZMessageBox", [] (auto&) { showQZMessageBox ("提示"_s, "自选股组合最多可添加200只股票！"_s); } },
        { "withCancel", [] (auto&) { askOkOrCancel ("提示"_s, "确定删除该分组吗？"_s); } },
        { "60 characters", [] (auto&) { showQZMessageBox ("提示"_s, sentence + sentence + sentence); } },
        { "showClearMessageBox", [] (auto&) { showClearMessageBox ("提示"_s, "是否清空所有选股条件？"_s); } },
        { "showMessageComponentDialog",
          [] (auto&) { showMessageComponentDialog ({ .heading = "程序已经运行"_s, .message = sentence + sentence, .cancelText = "取消"_s }); } },
        { "without icon", [] (auto&) { showMessageComponentDialog ({ .heading = "请先选择股票"_s, .icon = MessageIcon::none, .centreSingleOk = true }); } },
        { "showMsgComponentDialog",
          [] (auto&) { showMsgComponentDialog ({ .message = "是否保存修改？"_s, .okText = "保存"_s, .cancelText = "放弃"_s }); } },
        { "showOkTip", [] (auto&) { showOkTip ("修改成功"_s); } },
        { "showWarningTip", [] (auto&) { showWarningTip ("请输入手机号"_s); } },
        { "showRedWarningTip", [] (auto&) { showRedWarningTip ("密码错误"_s); } },
        { "showResizableMsgDialog",
          [] (auto&) { showResizableMsgDialog ({ .message = "组合数量已达上限"_s, .okText = "知道了"_s, .textHeight = 20.0f }); } },
        { "showLargeMsgDialog", [] (auto&) { showLargeMsgDialog ("领取成功"_s, "立即体验"_s); } },
        { "showPrompt", [] (auto&) { showPrompt ("为不影响浏览效果，最多叠加三种产品"_s); } },
        { "CInputComponent",
          [] (auto&)
          {
              CInputComponent panel ("新建分组"_s, "最多12个字"_s);
              panel.setOkText ("保存"_s);
              runComponentInDialog (panel, "新建分组"_s);
          } },
        { "ShadowDialogEx",
          [] (auto&)
          {
              PromptComp panel ("带阴影的窗口"_s);
              ShadowDialogEx dialog ("提示"_s, &panel);
              dialog.runModal();
          } },
        { "DocumentTopWindow",
          [] (auto&)
          {
              struct Window : DocumentTopWindow
              {
                  Window() : DocumentTopWindow ("直播"_s, juce::Colours::black, allButtons, false)
                  {
                      setLookAndFeel (&look);
                      setTitleBarHeight (40);
                      setPinVisible (true);
                      centreWithSize (600, 400);
                      addToDesktop();
                      setVisible (true);
                  }
                  ~Window() override { setLookAndFeel (nullptr); }
                  void closeButtonPressed() override { setVisible (false); }
                  LookAndFeel_S3 look;
              };
              static juce::Component::SafePointer<Window> open;
              open.deleteAndZero();
              open = new Window;
          } },
        { "showBubble", [] (auto&) { showBubble ("已添加自选股"_s); } },
        { "warning bubble", [] (juce::Component& owner) { showBubbleOver (owner, "暂无搜索结果"_s, BubbleIcon::warning); } },
        { "success bubble", [] (juce::Component& owner) { showBubbleOver (owner, "保存成功"_s, BubbleIcon::success); } }
    };

    auto page = std::make_unique<FlowPage>();
    for (auto& box : boxes)
    {
        auto& button = page->add<CHvButton> (box.caption, { 190, 30 }, "打开"_s);
        button.setFont (makeYaHeiFont (17.0f));
        button.onClick = [&button, &box] { box.show (button); };
    }
    return page;
}

std::unique_ptr<juce::Component> makePlaceholderPage()
{
    struct Page : FlowPage
    {
        // Shows developers what the user sees while data are missing, and what hints look like. Each sample has a caption and a size.
        Page()
        {
            add<emptyData_Component> ("emptyData_Component", { 300, 180 });
            add<emptyData_ComponentEx> ("emptyData_ComponentEx", { 300, 180 }, emptyData_ComponentEx::nothingFound).text = "没有符合条件的股票"_s;
            add<Loading_Component> ("Loading_Component", { 240, 120 }).startLoading();
            auto& below = add<Loading_Component> ("textBelow", { 240, 180 });
            below.textBelowSpinner = true;
            below.startLoading();
            add<CWarmPrompt> ("CWarmPrompt", { 900, 46 });
            add<QuestionComponent> ("QuestionComponent", { 16, 16 }, "当日资金净流入，为买入成交额减去卖出成交额。额度余额由交易所公布，每分钟更新一次。"_s);
            auto& buttonWithTip = add<CHvButton> ("TipComponent", { 110, 28 }, "小提示"_s);
            buttonWithTip.setFont (makeYaHeiFont (17.0f));
            buttonWithTip.onClick = [this, &buttonWithTip] { tip.showTip (&buttonWithTip, "请输入数字"_s); };
        }
        TipComponent tip;
    };
    return std::make_unique<Page>();
}

// Shows all colour ids, each beside its colour in the present skin.
std::unique_ptr<juce::Component> makeColourPage()
{
    struct Page : juce::Component
    {
        void paint (juce::Graphics& g) override
        {
            constexpr int margin = 5, columnWidth = 104, rowHeight = 24, sampleWidth = 28;
            const int numRows = std::max (1, (getHeight() - 2 * margin) / rowHeight);
            int index = 0;
            g.setFont (makeYaHeiFont (14.0f));
            for (auto& colour : getSkinColours())
            {
                const int column = index / numRows, row = index % numRows;
                juce::Rectangle<int> area (2 * margin + column * columnWidth, margin + row * rowHeight, columnWidth, rowHeight);
                ++index;
                g.setColour (findColour (colour.id));
                g.fillRect (area.removeFromLeft (sampleWidth).reduced (2));
                g.setColour (findColour (skin::selection::text));
                drawText (g, juce::String::toHexString (colour.id), area, juce::Justification::centredLeft, false);
            }
        }
    };
    return std::make_unique<Page>();
}

// Shows the same texts in all fonts and sizes that the program uses.
std::unique_ptr<juce::Component> makeFontPage()
{
    struct Page : juce::Component
    {
        void paint (juce::Graphics& g) override
        {
            constexpr int lineHeight = 30, numLines = 20;
            juce::Rectangle<int> area (20, 10, 900, numLines * lineHeight);
            g.setColour (findColour (skin::selection::text));
            for (float height : { 14.0f, 16.0f, 17.0f, 18.0f, 19.0f, 22.0f, 24.0f })
            {
                for (int style : { juce::Font::plain, juce::Font::bold })
                {
                    g.setFont (makeYaHeiFont (height, style));
                    drawText (g, "微软雅黑 "_s + juce::String (height) + " 上证指数 3287.45 +1.23% 成交额 4521.6亿 Abcdefg 0123456789"_s,
                              area.removeFromTop (lineHeight), juce::Justification::centredLeft);
                }
            }
            for (auto& name : { "宋体"_s, "仿宋"_s, "楷体"_s, "黑体"_s, "SimSun"_s, "Arial"_s })
            {
                g.setFont ({ name, 20.0f, juce::Font::plain });
                drawText (g, name + " 上证指数 MA5:MA(CLOSE,5); 0123456789"_s, area.removeFromTop (lineHeight), juce::Justification::centredLeft);
            }
        }
    };
    return std::make_unique<Page>();
}
}

DemoPages makeSimplePages()
{
    DemoPages pages;
    pages.emplace_back ("按钮"_s, makeButtonPage());
    pages.emplace_back ("对话框"_s, makeDialogPage());
    pages.emplace_back ("提示"_s, makePlaceholderPage());
    pages.emplace_back ("颜色"_s, makeColourPage());
    pages.emplace_back ("字体"_s, makeFontPage());
    return pages;
}
