// The program's store with some shipped formulas, in a folder of its own.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "formula/FormulaChange.h"

class WithFormulas : public testing::Test
{
protected:
    void SetUp() override
    {
        folder().deleteRecursively();
        folder().createDirectory();
        {
            CFormulaMgr shipped;
            add (shipped, "BOLL", "趋势指标", "INPUT:N(20,2,300),P(2,1,10);\nMID:MA(CLOSE,N);\nUPPER:MID+P*STD(CLOSE,N);");
            add (shipped, "MACD", "趋势指标", "DIF:EMA(C,12)-EMA(C,26);");
            add (shipped, "主力资金", "秋泽指标", "A:C;");
            for (const auto& formula : shipped.getAllFormulas())
                formula->isSystem = true;
            ASSERT_TRUE (shipped.writeFormulaFile ("Formula/sysFormula.dat", true));
        }
        // The store is one for the whole program: it is emptied by hand.
        for (const auto& formula : store().getAllFormulas())
            store().removeFormula (formula->getName());
        for (int category = 0; category < 3; ++category)
            for (const auto& group : store().getTreeItems (category))
                store().removeTreeItem (group, category);
        store().loadFormulas();
        store().loadFile ("Formula/sysFormula.dat");
        store().setFormulaIdRecords ({ { "10115", "主力资金", false, 224, 0 } });
        store().setGroupCatalogue ({ { "主升浪", { "MACD" } } });
    }

    static CFormulaMgr& store() { return *CFormulaMgr::getInstance(); }

    static std::shared_ptr<CFormula> add (CFormulaMgr& to, const char* name, const char* group, const char* source, int type = 0)
    {
        auto formula = makeFormula (type);
        formula->setName (name);
        formula->setGroupText (group);
        formula->setSource (source);
        EXPECT_FALSE (formula->checkSource (&to).isError()) << name;
        to.addFormula (formula);
        return formula;
    }

    // While it lives, the store's files can't be written.
    struct FullDisk
    {
        FullDisk() { files = { block ("customFormula"), block ("commonFormula"), block ("customParamter") }; }
        ~FullDisk() { for (auto& file : files) file.deleteRecursively(); }
        static juce::File block (const juce::String& name)
        {
            const auto file = folder().getChildFile (name + ".dat.tmp");
            file.getChildFile ("x").createDirectory();
            return file;
        }
        std::vector<juce::File> files;
    };

    static juce::File folder() { return juce::File::getCurrentWorkingDirectory().getChildFile ("Formula"); }
};
