// Writing formulas.
#include "Answers.h"
#include "Store.h"

#include "tests/support/FindChild.h"
#include "tests/support/MessageLoop.h"
#include "QZ_Common/CustomArchive.h"
#include "QZ_Common/Json.h"
#include "formula/Inputs.h"
#include "formula/editor/FormulaEditor.h"

namespace
{
struct Owner final : CFormulaEditorComponent::Listener
{
    bool isFormulaNameUsed (const juce::String& name) override { return name == "在用"_s; }
    void formulaAdded (const std::shared_ptr<CFormula>& formula) override { heard.add ("added " + juce::String (formula->getName())); }
    void formulaRenamed (const juce::String& name) override { heard.add ("saved " + name); }
    void previewFormula (const std::shared_ptr<CFormula>& formula) override { shown = formula; }
    void editCancelled() override { heard.add ("cancelled"); }

    juce::StringArray heard;
    std::shared_ptr<CFormula> shown;
};

class FormulaEditor : public WithFormulas
{
protected:
    static void write (CFormulaEditorComponent& editor, const char* name, const char* source)
    {
        editor.getNameField().setText (juce::String::fromUTF8 (name));
        runMessageLoop (1);                              // the field tells of it later
        editor.getDocument().replaceAllContent (juce::String::fromUTF8 (source));
    }
    static std::vector<ParamRow> rowsOf (CFormulaEditorComponent& editor)
    {
        std::vector<ParamRow> rows;
        editor.getParamTable().readRows (rows);
        return rows;
    }
    static void edit (CFormulaEditorComponent& editor, const std::vector<ParamRow>& rows)        // as the user would
    {
        editor.getParamTable().setRows (rows);
        editor.getParamTable().onEdited();
    }

    Owner owner;
};
}

TEST_F (FormulaEditor, KeepsANewFormula)
{
    CFormulaEditorComponent editor ({ .formulaType = 0, .group = "我的"_s }, owner);
    EXPECT_FALSE (editor.hasChanges());
    write (editor, "测试", "A:MA(C,N);");
    edit (editor, { { "N", 5, 1, 100 } });
    EXPECT_TRUE (editor.hasChanges());
    {
        const FullDisk full;
        Answers answers (dialogOk);
        editor.saveChanges();
        EXPECT_EQ (answers.said, juce::StringArray ("新建失败公式未能保存：文件无法写入"_s));
        EXPECT_EQ (store().getFormula ("测试"), nullptr);
        EXPECT_TRUE (owner.heard.isEmpty());
    }
    editor.saveChanges();                                // it can be tried again
    EXPECT_EQ (owner.heard, juce::StringArray ("added 测试"_s));

    CFormulaMgr again;
    again.loadFormulas();
    const auto formula = again.getFormula ("测试");
    ASSERT_NE (formula, nullptr);
    EXPECT_EQ (formula->getGroupText(), "我的");
    EXPECT_EQ (formula->getInitials(), "CS");
    ASSERT_EQ (formula->params.size(), 1u);
    EXPECT_EQ (formula->params[0].getValue(), 5.0f);
    EXPECT_TRUE (formula->onMainChart);
}

TEST_F (FormulaEditor, TellsWhatIsWrong)
{
    CFormulaEditorComponent editor ({ .formulaType = 0, .group = "我的"_s }, owner);
    const auto resultOf = [&editor] { editor.buildFormula (false); return editor.getTestResult(); };
    EXPECT_EQ (resultOf(), "错误：指标算法为空！"_s);
    write (editor, "", "\n\nA:C;\nB:MA(C);");
    EXPECT_EQ (resultOf(), "错误：行4, 函数调用参数数量不对"_s);
    write (editor, "", "A:C //price\n\nB:O;");
    EXPECT_EQ (resultOf(), "错误：行1, 语句缺少分号"_s);
    auto& code = getChild<CCodeEditorCtrl> (editor);
    code.insertTextAtCaret (";");                        // as typed next
    EXPECT_EQ (resultOf(), "正确：编译测试通过"_s) << editor.getDocument().getAllContent();
    write (editor, "", "A:C；\nB:O;");                   // a Chinese semicolon
    EXPECT_EQ (resultOf(), "错误：行1, 未定义的标识符"_s);
    code.keyPressed (juce::KeyPress (juce::KeyPress::backspaceKey));
    code.insertTextAtCaret (";");
    EXPECT_EQ (editor.getDocument().getAllContent(), "A:C;\nB:O;");

    const struct { std::vector<ParamRow> rows; const char* complaint; } cases[] {
        { { { "N", 5, 1, 3 } }, "参数1缺省值超出范围最大！" },
        { { { "N", 2, 4, 3 } }, "参数1最小值超出范围最大！" },
        { { { "M", 2, 1, 3 }, { "N", 2, 3, 9 } }, "参数2缺省值超出范围最小！" },
        { { { "L", 2, 1, 3 } }, "参数1: 保留字,不可作为变量名" },
        { { { "N", 2, 1, 3 }, { "N", 2, 1, 3 } }, "参数2: 参数名重复" },
        { { { "N", 2, 1, 3 }, {}, { "M", 2, 1, 3 } }, "请输入合理的参数！" },
    };
    for (const auto& [rows, complaint] : cases)
    {
        edit (editor, rows);
        EXPECT_EQ (resultOf(), "错误："_s + juce::String::fromUTF8 (complaint));
    }

    // Names
    edit (editor, {});
    for (const auto* name : { "", "MACD", "在用", "主升浪", "12345678901234567" })
    {
        write (editor, name, "A:C;");
        EXPECT_FALSE (editor.buildFormula (true)) << name;
    }
    write (editor, "1234567890123456", "A:C;");
    EXPECT_TRUE (editor.buildFormula (true));
}

// In most formulas the parameters stand in the table and in the text: both show what was changed last.
TEST_F (FormulaEditor, KeepsTableAndTextTogether)
{
    CFormulaEditorComponent editor ({ .formula = store().getFormula ("BOLL") }, owner);
    ASSERT_EQ (rowsOf (editor).size(), 2u);
    edit (editor, { { "N", 30, 2, 300 }, { "P", 2, 1, 10 } });
    ASSERT_TRUE (editor.buildFormula (true)) << editor.getTestResult();
    EXPECT_TRUE (editor.getDocument().getAllContent().startsWith ("INPUT:N(30,2,300),P(2,1,10);"));
    EXPECT_EQ (editor.getBuiltFormula()->params[0].getValue(), 30.0f);

    editor.getDocument().replaceAllContent ("INPUT:N(40,2,300);\nA:MA(C,N);");
    EXPECT_TRUE (waitUntil ([&] { const auto rows = rowsOf (editor); return rows.size() == 1 && rows[0].defaultValue == 40; }));
    editor.getDocument().replaceAllContent ("INPUT:N(4");                        // still being written
    runMessageLoop (400);
    EXPECT_EQ (rowsOf (editor).size(), 1u);
    editor.getDocument().replaceAllContent ("A:MA(C,9);");
    ASSERT_TRUE (editor.buildFormula (true));
    EXPECT_TRUE (editor.getBuiltFormula()->params.empty());
}

// Also while a row of the table is only half written.
TEST_F (FormulaEditor, KeepsTheNewestOfEachParameter)
{
    add (store(), "混合", "我的", "INPUT:N(20,2,300);\nA:MA(C,N);");
    const auto mixed = store().getFormula ("混合");
    mixed->params.push_back ({ "Q", 7, 1, 9 });
    CFormulaEditorComponent editor ({ .formula = mixed }, owner);
    const auto values = [&editor]
    {
        juce::StringArray texts;
        for (const auto& row : rowsOf (editor))
            texts.add (row.name + juce::String (formatParamValue (row.defaultValue)));
        return texts.joinIntoString (" ");
    };
    const auto typeInto = [&editor] (int cell, const char* text)
    {
        dynamic_cast<juce::TextEditor&> (*editor.getParamTable().getChildComponent (cell)).setText (text);
    };
    EXPECT_EQ (values(), "N20 Q7");

    editor.getDocument().replaceAllContent ("INPUT:N(20,2,300),Q(3,1,9);\nA:MA(C,N+Q);");
    editor.hasChanges();
    EXPECT_EQ (values(), "N20 Q3");
    editor.getButton ("恢复默认"_s).onClick();
    EXPECT_EQ (values(), "N20 Q7");                      // Q stands in the table alone, whatever the text said before
    editor.hasChanges();
    EXPECT_EQ (values(), "N20 Q7");

    typeInto (4 + 1, "8");                               // Q
    typeInto (2 * 4, "M");                               // a third row begins
    runMessageLoop (5);
    editor.getDocument().replaceAllContent ("INPUT:N(40,2,300);\nA:MA(C,N);");
    EXPECT_TRUE (waitUntil ([&] { return values() == "N40 Q8"; })) << values();
    juce::CodeDocument::Position cursor (editor.getDocument(), 1, 2);
    cursor.setPositionMaintained (true);
    for (int column = 1; column < 4; ++column)
        typeInto (2 * 4 + column, "5");
    runMessageLoop (5);
    ASSERT_TRUE (editor.buildFormula (true)) << editor.getTestResult();
    EXPECT_EQ (values(), "N40 Q8 M5");
    EXPECT_TRUE (editor.getDocument().getAllContent().startsWith ("INPUT:N(40,2,300),Q(8,1,9),M(5,5,5);")) << editor.getDocument().getAllContent();
    EXPECT_EQ (cursor.getCharacter(), 'M') << "a function would be inserted elsewhere";
}

TEST_F (FormulaEditor, ChangesAStoredFormulaOnlyWhenItIsSaved)
{
    const auto shown = store().getFormula ("BOLL");      // by a chart
    shown->params[0].userValue = 77;                     // from the dialog of parameters
    CFormulaEditorComponent editor ({ .formula = shown }, owner);
    EXPECT_FALSE (editor.hasChanges());
    write (editor, "布林", "INPUT:N(25,2,300);\nA:MA(C,N);");
    editor.getButton ("预览图效"_s).onClick();
    ASSERT_NE (owner.shown, nullptr);
    editor.getDocument().replaceAllContent ("broken");
    editor.buildFormula (false);
    EXPECT_EQ (owner.shown->outputs.size(), 1u);         // the chart has a copy
    EXPECT_EQ (shown->getSource().find ("broken"), std::string::npos);
    write (editor, "布林", "INPUT:N(25,2,300);\nA:MA(C,N);");
    {
        const FullDisk full;
        Answers answers (dialogOk);
        editor.saveChanges();
        EXPECT_EQ (answers.said.size(), 1);
        EXPECT_EQ (store().getFormula ("BOLL"), shown);
        EXPECT_TRUE (shown->isSystem);
    }
    CustomMgr::getInstance()->setValue ("k_chart", makeObject ({ { "SubChart", juce::StringArray ({ "VOL", "BOLL" }) } }));
    editor.saveChanges();
    EXPECT_EQ (CustomMgr::getInstance()->getValue ("k_chart")["SubChart"][1].toString(), "布林"_s) << "lost when the chart is opened again";
    EXPECT_EQ (owner.heard, juce::StringArray ("saved 布林"_s));
    EXPECT_EQ (shown->getName(), "布林");                // panes follow
    EXPECT_TRUE (store().getFormula ("BOLL")->isSystem); // the shipped one is there for those that refer to it

    CFormulaMgr again;
    again.loadFormulas();
    EXPECT_EQ (again.getFormula ("布林")->params[0].getValue(), 25.0f);
    EXPECT_EQ (again.getFormula ("BOLL")->params[0].getValue(), 20.0f);
}

TEST_F (FormulaEditor, BringsTheShippedTextBack)
{
    auto changed = store().getFormula ("MACD")->clone();
    changed->setSource ("DIF:O;");
    changed->setDescription ("一\r\n二");
    ASSERT_FALSE (changed->checkSource().isError());
    store().addFormula (changed);
    CFormulaEditorComponent editor ({ .formula = changed }, owner);
    EXPECT_FALSE (editor.hasChanges());                  // line ends of the note are no change
    editor.getButton ("恢复默认"_s).onClick();
    EXPECT_EQ (editor.getDocument().getAllContent(), "DIF:EMA(C,12)-EMA(C,26);");
    EXPECT_TRUE (editor.hasChanges());
    editor.saveChanges();
    EXPECT_TRUE (store().getFormula ("MACD")->isSystem); // nothing of the user's is left
}

TEST_F (FormulaEditor, ForgetsThatAnotherTextPassed)
{
    CFormulaEditorComponent editor ({ .formula = store().getFormula ("BOLL") }, owner);
    ASSERT_TRUE (editor.buildFormula (false));
    EXPECT_TRUE (editor.getTestResult().isNotEmpty());
    editor.getDocument().replaceAllContent ("A:C");
    EXPECT_EQ (editor.getTestResult(), "");
    editor.getDocument().replaceAllContent ("A:C(");
    ASSERT_FALSE (editor.buildFormula (false));
    editor.getDocument().replaceAllContent ("A:C;");
    EXPECT_TRUE (editor.getTestResult().isNotEmpty());   // an error stays in sight while the user mends it
}

TEST_F (FormulaEditor, TakesEntryPricesOfTradingSystems)
{
    CFormulaEditorComponent editor ({ .formulaType = 2, .group = "我的"_s }, owner);
    write (editor, "买卖", "ENTERLONG:CROSS(C,MA(C,5));");
    std::vector<juce::ComboBox*> choices;
    for (auto* child : editor.getChildren())
        if (auto* choice = dynamic_cast<juce::ComboBox*> (child); choice != nullptr && choice->isVisible())
            choices.push_back (choice);
    ASSERT_EQ (choices.size(), 3u);
    choices[1]->setSelectedId (4, juce::sendNotificationSync);                   // 空头卖出
    choices[2]->setSelectedId (10, juce::sendNotificationSync);                  // 次周期收盘价
    choices[1]->setSelectedId (1, juce::sendNotificationSync);
    EXPECT_EQ (choices[2]->getSelectedId(), 1);
    ASSERT_TRUE (editor.buildFormula (true)) << editor.getTestResult();
    EXPECT_EQ (std::dynamic_pointer_cast<CTrader> (editor.getBuiltFormula())->signalPrice, (std::array<int32_t, 4> { 0, 0, 0, 9 }));
}

// ---------------------------------------------------------------------------------------------------------------------
// Fields

TEST (FormulaFields, JudgeByWhatRemains)
{
    juce::TextEditor field;
    field.setInputFilter (new CGroupInputFilter, true);
    const auto typeInto = [&field] (const juce::String& text) { field.insertTextAtCaret (text); return field.getText(); };
    EXPECT_EQ (typeInto ("中文A1"_s), "中文A1"_s);
    EXPECT_EQ (typeInto ("a-b"), "中文A1"_s);
    EXPECT_EQ (typeInto ("，"_s), "中文A1"_s);
    EXPECT_EQ (typeInto ("12345678901234567"), "中文A11234567890123"_s);
    EXPECT_EQ (typeInto ("x"), "中文A11234567890123"_s);
    field.selectAll();
    EXPECT_EQ (typeInto ("x"), "x");
    field.selectAll();
    EXPECT_EQ (typeInto ("12345678901234567,"), "x");    // also where the comma would be cut off

    CParamComponent table (0);
    table.setSize (260, 410);
    table.setRows ({ { "N", 1.234567, 0, 9 } });
    auto& value = dynamic_cast<juce::TextEditor&> (*table.getChildComponent (1));
    value.moveCaretToEnd();
    value.insertTextAtCaret ("8");
    EXPECT_EQ (value.getText(), "1.234567");
    value.selectAll();
    value.insertTextAtCaret ("x");
    EXPECT_EQ (value.getText(), "1.234567");             // what was marked is still there
    value.selectAll();
    value.insertTextAtCaret ("a2");
    EXPECT_EQ (value.getText(), "2");
    value.moveCaretToEnd();
    value.deleteBackwards (false);
    EXPECT_TRUE (value.isEmpty());
    for (const auto* text : { "-", "1.2.3", "." })
    {
        value.setText (text);
        std::vector<ParamRow> rows;
        EXPECT_FALSE (table.readRows (rows)) << text;
    }
}
