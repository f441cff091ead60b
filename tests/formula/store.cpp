#include "formula/FormulaChange.h"
#include "formula/FormulaText.h"
#include "formula/Inputs.h"
#include "formula/Text.h"

#include "Market.h"

#include <filesystem>
#include <fstream>

namespace {

class FormulaStore : public testing::Test
{
protected:
    void SetUp() override
    {
        std::filesystem::remove_all (folder);
        std::filesystem::create_directory (folder);

        CFormulaMgr shipped (folder);
        for (const auto* name : { "MACD", "MA" })
        {
            auto formula = make (name, "INPUT:N(5,2,99),M(7);X:MA(C,N)+M;");
            formula->isSystem = true;
            shipped.addFormula (formula);
        }
        ASSERT_TRUE (shipped.writeFormulaFile (folder + "/sysFormula.dat", true));
    }
    void TearDown() override { std::filesystem::remove_all (folder); }

    static std::shared_ptr<CFormula> make (const std::string& name, const std::string& source, int type = 0)
    {
        CFormulaMgr none ("nowhere");
        auto formula = makeFormula (type);
        formula->setName (name);
        formula->setSource (source);
        EXPECT_EQ (formula->checkSource (&none).code, 0);
        return formula;
    }

    static size_t countFiles (const std::string& part)
    {
        size_t count = 0;
        for (const auto& entry : std::filesystem::directory_iterator (folder))
            count += entry.path().filename().string().find (part) != std::string::npos ? 1u : 0u;
        return count;
    }

    static void truncate (const std::string& file, std::uintmax_t bytes) { std::filesystem::resize_file (folder + "/" + file, bytes); }

    inline static const std::string folder = "store";
};

}

TEST_F (FormulaStore, keepsWhatTheUserMade)
{
    {
        CFormulaMgr store (folder);
        EXPECT_TRUE (store.loadFormulas());           // the user's file isn't there yet
        ASSERT_EQ (store.getAllFormulas().size(), 2u);

        auto trader = std::dynamic_pointer_cast<CTrader> (make ("买卖", "ENTERLONG:CROSS(C,MA(C,5)),COLORRED;", 2));
        trader->signalPrice[0] = 9;
        trader->isCommon = true;
        store.addFormula (trader);
        store.addTreeItem ("我的", 2);
        auto changed = store.getFormula ("MACD")->clone();
        changed->setSource ("INPUT:N(5,2,99);A:C;B:STRLEN('中文')+N;");
        ASSERT_EQ (changed->checkSource (&store).code, 0);
        store.addFormula (changed);
        store.getFormula ("MA")->params[0].userValue = 30;
        store.getFormula ("MA")->changed = true;
        EXPECT_TRUE (store.saveCustomFormulas());
        EXPECT_TRUE (store.saveCustomParams());
    }                                                 // the end of the store writes the common list

    CFormulaMgr store (folder);
    EXPECT_TRUE (store.loadFormulas());
    ASSERT_EQ (store.getAllFormulas().size(), 3u);
    const auto macd = store.getFormula ("MACD");      // MACD is there once, as the user's
    EXPECT_FALSE (macd->isSystem);
    EXPECT_EQ (macd->outputs.size(), 2u);
    EXPECT_EQ (macd->texts, std::vector<std::string> { "中文" });
    EXPECT_EQ (macd->getSource(), "INPUT:N(5,2,99);A:C;B:STRLEN('中文')+N;");
    EXPECT_EQ (store.getFormula ("MA")->params[0].getValue(), 30.0f);
    EXPECT_TRUE (store.getFormula ("MA")->isSystem);
    EXPECT_EQ (store.getTreeItems (2), std::vector<std::string> { "我的" });

    const auto trader = std::dynamic_pointer_cast<CTrader> (store.getFormula ("买卖"));
    ASSERT_NE (trader, nullptr);
    EXPECT_TRUE (trader->isCommon);
    EXPECT_EQ (trader->getSignalPrice ("ENTERLONG"), 9);
    EXPECT_EQ (trader->getSignalColour ("EXITSHORT"), 0xff0000);
    EXPECT_EQ (trader->outputs[0].colour, 0xff0000);
    EXPECT_EQ (trader->getInitials(), "MM");
}

// What the user does is done in memory and in the files, or not at all.
TEST_F (FormulaStore, takesBackWhatCantBeSaved)
{
    CFormulaMgr store (folder);
    ASSERT_TRUE (store.loadFormulas());
    int changes = 0;
    store.onFormulasChanged = [&changes] { ++changes; };
    {
        FormulaChange change (store);
        store.addFormula (make ("均线", "X:MA(C,3);"));
        store.addTreeItem ("我的", 0);
        ASSERT_TRUE (change.save());
    }
    EXPECT_EQ (changes, 1);

    const auto shown = store.getFormula ("均线");
    std::filesystem::create_directories (folder + "/customFormula.dat.tmp/x");       // nothing can be written
    {
        FormulaChange change (store);
        store.renameFormula ("均线", "别的");
        store.addFormula (make ("别的", "X:1;"));
        store.removeFormula ("MACD");
        store.removeTreeItem ("我的", 0);
        store.getFormula ("MA")->isCommon = true;
        store.getFormula ("MA")->setGroupText ("我的");
        EXPECT_FALSE (change.save());
    }
    std::filesystem::remove_all (folder + "/customFormula.dat.tmp");
    {
        FormulaChange forgotten (store);
        store.removeFormula ("MA");
    }

    CFormulaMgr again (folder);
    again.loadFormulas();
    for (auto* each : { &store, &again })
    {
        ASSERT_EQ (each->getAllFormulas().size(), 3u);
        EXPECT_NE (each->getFormula ("MACD"), nullptr);
        EXPECT_TRUE (each->getFormula ("MA")->isSystem);
        EXPECT_FALSE (each->getFormula ("MA")->isCommon);
        EXPECT_EQ (each->getFormula ("均线")->getSource(), "X:MA(C,3);");
        EXPECT_EQ (each->getTreeItems (0), std::vector<std::string> { "我的" });
    }
    EXPECT_EQ (store.getFormula ("均线"), shown);
    EXPECT_EQ (changes, 1);
}

// The user's MA doesn't hide the shipped one for ever, and a shipped group that he emptied stays away.
TEST_F (FormulaStore, knowsWhatWasShipped)
{
    {
        CFormulaMgr shipped (folder);
        auto formula = make ("KDJ", "X:C;");
        formula->setGroupText ("摆动");
        formula->isSystem = true;
        shipped.addFormula (formula);
        shipped.addTreeItem ("摆动", 0);
        shipped.writeFormulaFile (folder + "/sysFormula.dat", true);

        CFormulaMgr store (folder);
        store.loadFormulas();
        EXPECT_EQ (store.getTreeItems (0), std::vector<std::string> { "摆动" });
        FormulaChange change (store);
        EXPECT_TRUE (store.renameTreeItem ("摆动", "我的", 0));
        store.getFormula ("KDJ")->setGroupText ("我的");
        store.getFormula ("KDJ")->setSource ("X:O;");
        EXPECT_TRUE (change.save());
    }
    CFormulaMgr store (folder);
    store.loadFormulas();
    EXPECT_EQ (store.getTreeItems (0), std::vector<std::string> { "我的" });
    EXPECT_EQ (store.readShippedFormula ("KDJ")->getSource(), "X:C;");
    EXPECT_EQ (store.readShippedFormula ("我的"), nullptr);
}

TEST (Inputs, standInTheText)
{
    const std::string source = "INPUT:N(20,2,300),P(2.5);\nA:MA(C,N)*P;";
    const auto params = readInputs (source);
    ASSERT_TRUE (params && params->size() == 2);
    EXPECT_EQ ((*params)[1].name, "P");
    EXPECT_EQ ((*params)[1].maximum, 100.0f);
    EXPECT_EQ (replaceInputs (source, *params), "INPUT:N(20,2,300),P(2.5,0,100);\nA:MA(C,N)*P;");
    EXPECT_EQ (replaceInputs (source, {}), "A:MA(C,N)*P;");
    EXPECT_EQ (replaceInputs ("A:1;input:n(1) ; INPUT:M(2);B:n;", { { "K", 3, 0.1f, 9, FormulaParam::unset, 0.5f } }),
               "A:1;INPUT:K(3,0.1,9,0.5) ; B:n;");
    EXPECT_EQ (replaceInputs ("A:C;", *params), "A:C;");
    EXPECT_TRUE (readInputs ("A:INPUT;")->empty());
    for (const auto* unfinished : { "INPUT:N(", "INPUT:N(5,", "INPUT:N(5)M(3);", "INPUT:", "INPUT:N;" })
        EXPECT_FALSE (readInputs (unfinished)) << unfinished;

    for (const auto& [name, code] : { std::pair ("N", 0), { "周期", 0 }, { "L", 19 }, { "close", 19 }, { "THEN", 19 },
                                      { "COLORRED", 19 }, { "A-B", 21 }, { "1A", 21 }, { "ABCDEFGHIJKLMNOP", 20 } })
        EXPECT_EQ (checkParamName (name), code) << name;
}

TEST_F (FormulaStore, setsDamagedFilesAside)
{
    CFormulaMgr writer (folder);
    writer.addFormula (make ("A", "X:1;"));
    writer.addFormula (make ("B", "X:2;"));
    ASSERT_TRUE (writer.saveCustomFormulas());
    const auto size = std::filesystem::file_size (folder + "/customFormula.dat");
    truncate ("customFormula.dat", size - 20);

    for (int start = 0; start < 2; ++start)
    {
        CFormulaMgr store (folder);
        EXPECT_FALSE (store.loadFormulas());
        EXPECT_NE (store.getFormula ("A"), nullptr);  // what could be read is there
    }
    CFormulaMgr store (folder);
    store.loadFormulas();

    // Nothing can be written: the damaged file stays as it is.
    std::filesystem::create_directories (folder + "/customFormula.dat.tmp/x");
    EXPECT_FALSE (store.saveCustomFormulas());
    EXPECT_EQ (std::filesystem::file_size (folder + "/customFormula.dat"), size - 20);
    std::filesystem::remove_all (folder + "/customFormula.dat.tmp");

    for (int save = 0; save < 2; ++save)              // set aside once
        EXPECT_TRUE (store.saveCustomFormulas());
    EXPECT_EQ (countFiles (".bad"), 1u);
    EXPECT_EQ (std::filesystem::file_size (folder + "/customFormula.dat.bad"), size - 20);
    EXPECT_EQ (countFiles (".tmp"), 0u);

    // A parameter that the file doesn't name stays unset, and nonsense isn't read.
    std::ofstream (folder + "/customParamter.dat") << "nonsense";
    CFormulaMgr again (folder);
    EXPECT_TRUE (again.loadFormulas());
    EXPECT_EQ (again.getFormula ("MACD")->params[1].userValue, FormulaParam::unset);
}

// A folder in the place of a file can be opened, but not read.
TEST_F (FormulaStore, startsWithoutFilesThatCantBeRead)
{
    const auto files = { "customFormula.dat", "commonFormula.dat", "customParamter.dat" };
    for (const auto* file : files)
        std::filesystem::create_directories (folder + "/" + file + "/x");
    {
        CFormulaMgr store (folder);
        EXPECT_FALSE (store.loadFormulas());
        ASSERT_EQ (store.getAllFormulas().size(), 2u);
        store.getFormula ("MA")->isCommon = true;
        EXPECT_TRUE (store.saveCustomFormulas() && store.saveCustomParams());
    }
    for (const auto* file : files)
        EXPECT_TRUE (std::filesystem::is_regular_file (folder + "/" + file) && std::filesystem::exists (folder + "/" + file + ".bad/x")) << file;
}

// The formulas may be back at the next start, and with them what the user had set.
TEST_F (FormulaStore, keepsSettingsOfFormulasThatAreMissing)
{
    {
        CFormulaMgr store (folder);
        store.loadFormulas();
        for (const auto* name : { "MACD", "MA" })
        {
            auto& formula = *store.getFormula (name);
            formula.isCommon = formula.changed = true;
            formula.params[0].userValue = 30;
        }
        ASSERT_TRUE (store.saveCommonFormulas() && store.saveCustomParams());
    }
    const auto shipped = folder + "/sysFormula.dat";
    std::filesystem::rename (shipped, folder + "/away");
    {
        CFormulaMgr store (folder);
        EXPECT_FALSE (store.loadFormulas() || store.hasReadAll());
        store.addFormula (make ("MA", "X:1;"));       // the user's own one of that name
        EXPECT_TRUE (store.saveCommonFormulas() && store.saveCustomParams());
    }
    std::filesystem::rename (folder + "/away", shipped);
    CFormulaMgr store (folder);
    EXPECT_TRUE (store.loadFormulas());
    for (const auto& [name, isKept] : { std::pair ("MACD", true), { "MA", false } })
    {
        EXPECT_EQ (store.getFormula (name)->isCommon, isKept) << name;
        EXPECT_EQ (store.getFormula (name)->params[0].userValue, isKept ? 30 : FormulaParam::unset) << name;
    }
}

TEST_F (FormulaStore, saysWhenNothingCouldBeWritten)
{
    std::ofstream ("occupied") << "a file";
    CFormulaMgr store ("occupied");
    EXPECT_FALSE (store.saveCustomFormulas());
    EXPECT_FALSE (store.saveCommonFormulas());
    EXPECT_FALSE (store.saveCustomParams());
}

TEST_F (FormulaStore, findsFormulas)
{
    CFormulaMgr store (folder);
    store.loadFormulas();
    auto house = make ("orva", "X:C;");
    house->setGroupText ("秋泽指标");
    store.addFormula (house);
    store.addFormula (make ("EXPMA", "X:C;"));
    EXPECT_EQ (house->categoryId, 20);

    const auto find = [&] (const std::string& word)
    {
        std::string names;
        for (auto& formula : store.searchFormulas (word, true))
            names += formula->getName() + " ";
        return names;
    };
    EXPECT_EQ (find ("ma"), "MA MACD EXPMA ");
    EXPECT_EQ (find ("or"), "");                      // house indicators only when they are on offer
    store.setFormulaIdRecords ({ { "10201", "orva", false, 3, 0 }, { "10117", "资金流入", true, 5, 0 } });
    EXPECT_EQ (find ("or"), "orva ");
    EXPECT_EQ (store.getFormulaId ("orva"), "10201");
    EXPECT_EQ (store.getFormulaId ("FIFLOW"), "10117");
    EXPECT_EQ (store.getFormulaLevel ("FIFLOW"), 5);
    EXPECT_EQ (store.getFormulaId ("MACD"), "0");

    store.setGroupCatalogue ({ { "组合", { "MACD", "nobody", "orva" } } });
    store.setGroupCatalogue ({});
    EXPECT_EQ (store.getFormulasOfGroup ("组合").size(), 2u);

    const auto kept = store.getFormula ("MA");
    EXPECT_FALSE (store.renameFormula ("MA", "MACD"));
    EXPECT_TRUE (store.renameFormula ("MA", "均线"));
    EXPECT_EQ (store.getFormula ("MA"), nullptr);
    EXPECT_EQ (store.getFormula ("均线"), kept);
    EXPECT_TRUE (store.removeFormula ("均线"));
    EXPECT_EQ (kept->getName(), "均线");              // a chart may still show it
}

TEST (FormulaTexts, countLikeTheOldCodePage)
{
    for (const auto& [name, initials] : { std::pair ("重庆银行", "CQYH"), { "西藏天路", "XZTL" }, { "MACD指标", "MACDZB" }, { "ＫＤＪ", "KDJ" }, { "⑴", "1" },
                                          { "kdj", "KDJ" }, { "鑫睿", "XR" }, { "一二三四五六七八九十", "YESSWLQ" }, { "", "" }, { "😀镕A", "A" } })
        EXPECT_EQ (toPinyinInitials (name), initials) << name;
    EXPECT_EQ (fromGbkPosition ("中国", 3), 3u);
    EXPECT_EQ (getGbkLength ("A中"), 3u);
}

// The formulas that come with the program give values over a year of days, each under its own conditions.
TEST (ShippedFormulas, run)
{
    Market market (makeDays (300));
    market.series[{ "SH600000", 6 }] = makeDays (60);
    market.series[{ "SH600000", 4 }] = makeDays (400);
    std::map<std::string, FormulaText> texts;
    for (const auto& entry : std::filesystem::directory_iterator (std::string (DATA_FOLDER) + "/Formula"))
    {
        std::ifstream stream (entry.path(), std::ios::binary);
        const std::string text ((std::istreambuf_iterator<char> (stream)), std::istreambuf_iterator<char>());
        texts[entry.path().stem().string()] = readFormulaText (entry.path().stem().string(), text);
    }
    ASSERT_GE (texts.size(), 45u);
    market.store.addFormula (texts["MA"].formula);
    for (auto& [name, text] : texts)
    {
        const auto error = text.formula->checkSource (&market.store);
        ASSERT_EQ (error.code, 0) << name << " line " << error.line;
    }
    for (auto& [name, text] : texts)
    {
        market.results.clear();
        market.run (text.formula, "SH600000", name == "小时策略" ? 4 : 5);
        EXPECT_EQ (market.getResultCode(), 0) << name;
        EXPECT_EQ (market.results.size(), text.formula->outputs.size()) << name;
        for (const auto& result : market.results)
            if (result.line != nullptr && ! name.starts_with ("估值"))
            {
                EXPECT_TRUE (std::isfinite (result.line->data->getLast()) && (result.line->data->isValid() || name == "MA"))
                    << name << " " << result.line->name;
            }
    }
}
