// Groups, common formulas and choosing.
#include "Answers.h"
#include "Store.h"

#include "tests/support/MessageLoop.h"
#include "formula/editor/GroupDialog.h"
#include "formula/editor/ManagerWindow.h"

namespace
{
struct Owner final : FormulaMainComponentListener
{
    void managerClosed() override { heard.add ("closed"); }
    void commonFlagChanged (const CFormula&, bool isCommon) override { heard.add (isCommon ? "common" : "not common"); }
    void formulasChanged() override { heard.add ("changed"); }
    void formulaChosen (const juce::String& name) override { heard.add ("chosen " + name); }

    juce::StringArray heard;
};

class FormulaManager : public WithFormulas
{
protected:
    using Use = CFormulaMainComponent::Use;

    static juce::String enabledButtons (const CFormulaMainComponent& window)
    {
        juce::StringArray enabled;
        for (const auto& text : { "新建"_s, "修改"_s, "删除"_s, "设为常用"_s, "取消常用"_s, "预览图效"_s, "确 定"_s })
            if (auto* button = window.findButton (text); button != nullptr && button->isEnabled())
                enabled.add (text);
        return enabled.joinIntoString (" ");
    }

    Owner owner;
};
}

TEST_F (FormulaManager, OffersWhatCanBeDone)
{
    add (store(), "均线", "我的", "A:C;");
    CFormulaMainComponent window (Use::manage, &owner);
    EXPECT_EQ (enabledButtons (window), "");
    const struct { const char* name; int level; const char* buttons; } cases[] {
        { "技术指标", categoryLevel, "新建" }, { "组合条件", categoryLevel, "" }, { "秋泽指标", categoryLevel, "" },
        { "趋势指标", groupLevel, "新建" }, { "我的", groupLevel, "新建 修改 删除" },
        { "MACD", formulaLevel, "修改 设为常用 预览图效" }, { "均线", formulaLevel, "修改 删除 设为常用 预览图效" }, { "主力资金", formulaLevel, "设为常用 预览图效" } };
    for (const auto& [name, level, buttons] : cases)
    {
        EXPECT_TRUE (window.selectItem (juce::String::fromUTF8 (name), level));
        EXPECT_EQ (enabledButtons (window), juce::String::fromUTF8 (buttons)) << name;
    }

    window.selectItem ("我的"_s, groupLevel);
    const Answers answers (dialogCancel);
    window.createNew();
    EXPECT_EQ (answers.said.size(), 1) << "the editor of a new one";

    window.selectItem ("均线"_s, formulaLevel);
    auto& category = *window.getTree().getRoot()->getSubItem (0);
    const auto isGroupOpen = [&category]
    {
        for (int i = 0; i < category.getNumSubItems(); ++i)
            if (category.getSubItem (i)->isOpen())
                return true;
        return false;
    };
    EXPECT_TRUE (isGroupOpen());
    category.setOpen (false);
    EXPECT_EQ (enabledButtons (window), "");             // nobody deletes what he doesn't see
    category.setOpen (true);
    EXPECT_FALSE (isGroupOpen());

    CFormulaMainComponent chooser (Use::chooseTemplate, nullptr);
    EXPECT_FALSE (chooser.selectItem ("主力资金"_s, formulaLevel));              // its text belongs to paid levels
    EXPECT_TRUE (chooser.findMatches ("主力"_s).isEmpty());
    EXPECT_EQ (window.findMatches ("主力"_s).size(), 1);
}

TEST_F (FormulaManager, KeepsGroups)
{
    CFormulaMainComponent window (Use::manage, &owner);
    ASSERT_TRUE (window.createGroup ("我的"_s, 1));
    ASSERT_TRUE (window.renameGroup ("趋势指标"_s, "均线"_s, 0));
    EXPECT_TRUE (window.selectItem ("我的"_s, groupLevel));
    EXPECT_FALSE (store().getFormula ("MACD")->isSystem);                        // the user's now
    EXPECT_TRUE (store().hasShippedText (*store().getFormula ("MACD")));
    {
        Answers answers (dialogOk);
        EXPECT_FALSE (window.removeGroup ("均线"_s, 0));
        EXPECT_EQ (answers.said, juce::StringArray ("删除失败请先删除分类下的指标！"_s));
    }
    for (int i = 0; i < 3; ++i)
    {
        const FullDisk full;
        Answers answers (dialogOk);
        EXPECT_FALSE (i == 0 ? window.createGroup ("x", 0) : i == 1 ? window.renameGroup ("我的"_s, "x", 1) : window.removeGroup ("我的"_s, 1));
        EXPECT_TRUE (answers.said[0].endsWith ("公式未能保存：文件无法写入"_s));
        EXPECT_FALSE (window.selectItem ("x", groupLevel));
    }
    ASSERT_TRUE (window.removeGroup ("我的"_s, 1));

    CFormulaMgr again;
    again.loadFormulas();
    EXPECT_EQ (again.getTreeItems (0), std::vector<std::string> { "均线" });
    EXPECT_TRUE (again.getTreeItems (1).empty());
}

TEST_F (FormulaManager, LeavesARenamedGroupOpen)
{
    add (store(), "均线", "我的", "A:C;");
    CFormulaMainComponent window (Use::manage, &owner);
    for (const bool isOpen : { true, false })
    {
        ASSERT_TRUE (window.selectItem (isOpen ? "我的"_s : "别的"_s, groupLevel));
        window.getTree().getSelected()->setOpen (isOpen);
        Answers answers ({ [isOpen] (CQZCommonDialog& dialog)
        {
            auto& content = dynamic_cast<CNewFormulaGroupComponent&> (*dialog.getContentComponent());
            EXPECT_EQ (dialog.getBounds().withZeroOrigin(), juce::Rectangle<int> (360, 200));
            content.setName (isOpen ? "别的"_s : "再改"_s);
            content.saveChanges();
        } });
        window.modify();
        EXPECT_EQ (window.getTree().getSelected()->getText(), isOpen ? "别的"_s : "再改"_s);
        EXPECT_EQ (window.getTree().getSelected()->isOpen(), isOpen);
    }
}

TEST_F (FormulaManager, HasStopsForTabOnlyWhereOneSeesThem)
{
    CFormulaMainComponent window (Use::manage, &owner);
    const auto getStops = [&window] { return window.createKeyboardFocusTraverser()->getAllComponents (&window); };
    const auto stops = getStops();
    ASSERT_FALSE (stops.empty());
    for (const auto* stop : stops)
        EXPECT_TRUE (window.getLocalBounds().intersects (window.getLocalArea (stop, stop->getLocalBounds()))) << typeid (*stop).name();

    window.selectItem ("MACD", formulaLevel);            // its note comes in, and can be read with the keys
    const auto isNote = [] (const juce::Component* stop)
    {
        const auto* text = dynamic_cast<const juce::TextEditor*> (stop);
        return text != nullptr && text->isReadOnly();
    };
    EXPECT_TRUE (std::ranges::any_of (getStops(), isNote));
}

TEST_F (FormulaManager, DeletesAndMarks)
{
    auto changed = store().getFormula ("MACD")->clone();
    changed->setSource ("A:O;");
    store().addFormula (changed);
    add (store(), "均线", "我的", "A:C;");
    CFormulaMainComponent window (Use::manage, &owner);

    window.selectItem ("均线"_s, formulaLevel);
    {
        Answers answers ({ [] (auto& question) { question.exitModalState (dialogOk); }, [] (auto& told) { told.exitModalState (dialogOk); } });
        window.remove();
        EXPECT_EQ (answers.said, juce::StringArray ("是否删除[均线]？"_s, "删除成功"_s));
    }
    EXPECT_EQ (store().getFormula ("均线"), nullptr);
    EXPECT_TRUE (window.removeFormula ("MACD"));
    EXPECT_EQ (store().getFormula ("MACD")->getSource(), "DIF:EMA(C,12)-EMA(C,26);");        // as it was shipped

    window.selectItem ("MACD", formulaLevel);
    {
        const FullDisk full;
        Answers answers (dialogOk);
        window.toggleCommon();
        EXPECT_EQ (answers.said, juce::StringArray ("设置失败公式未能保存：文件无法写入"_s));
        EXPECT_FALSE (store().getFormula ("MACD")->isCommon);
    }
    {
        Answers answers (dialogOk);
        window.toggleCommon();
    }
    EXPECT_EQ (owner.heard, juce::StringArray ("changed", "common"));
    window.showView (commonFormulas);
    EXPECT_TRUE (window.getTree().getRoot()->getSubItem (0)->isOpen());
    CFormulaMgr again;
    again.loadFormulas();
    EXPECT_TRUE (again.getFormula ("MACD")->isCommon);
}

TEST_F (FormulaManager, ShowsTheChosenFormulaOfMany)
{
    for (int i = 0; i < 60; ++i)
        add (store(), ("M" + juce::String (i + 10)).toRawUTF8(), "我的", "A:C;");
    CFormulaMainComponent window (Use::manage, &owner);
    const auto getPlace = [&window] { return window.getTree().getViewport()->getViewPositionY(); };
    window.selectItem ("M50", formulaLevel);             // in a group that was closed
    EXPECT_TRUE (waitUntil ([&] { return getPlace() > 0; }));
    const int place = getPlace();
    Answers answers (dialogOk);
    window.toggleCommon();
    runMessageLoop (20);
    EXPECT_EQ (getPlace(), place);
}

TEST_F (FormulaManager, IsOnlyOneAndTellsTheChoice)
{
    Answers answers ({ [this] (CQZCommonDialog& dialog)
    {
        EXPECT_EQ (showFormulaManager (owner, ManagerMode::manage), managerIsOpen);
        auto& window = dynamic_cast<CFormulaMainComponent&> (*dialog.getContentComponent());
        EXPECT_EQ (window.findButton ("新建"_s), nullptr);
        window.selectItem ("BOLL", formulaLevel);
        window.confirm();
    } });
    EXPECT_EQ (showFormulaManager (owner, ManagerMode::chooseAndMarkCommon), dialogOk);
    EXPECT_EQ (owner.heard, juce::StringArray ("chosen BOLL"));                  // and not "closed"
}

// The page that opened the manager may go first: another page comes, or the program ends.
TEST_F (FormulaManager, OutlivesItsOwner)
{
    auto gone = std::make_unique<Owner>();
    CFormulaMainComponent window (Use::choose, gone.get());
    gone = nullptr;
    window.selectItem ("BOLL", formulaLevel);
    window.confirm();
}
