// Every page as it is shipped.
#include "Shell.h"

#include <map>
#include <set>

#include "QZ_Common/Json.h"
#include "constants/Pages.h"
#include "constants/Tables.h"
#include "shell/framework/PageTitles.h"

namespace
{
struct Leaf
{
    juce::String name;
    juce::var node;
    juce::StringArray names;                             // of the panel and of those inside it: all may send commands
};

// The pages as users get them: some are written by the build, and other tests change those of the run folder.
std::map<juce::String, juce::var> readPages()
{
    static const auto pages = []
    {
        const auto folder = fileInRunFolder ("shipped");
        juce::ChildProcess build;
        build.start (juce::StringArray { "cmake", "-DFROM=" DATA_FOLDER, "-DTO=" + folder.getFullPathName(), "-P", DATA_FOLDER "/lay_out.cmake" });
        build.readAllProcessOutput();

        std::map<juce::String, juce::var> found;
        for (const auto& file : folder.getChildFile ("Page").findChildFiles (juce::File::findFiles, false, "*.json"))
        {
            juce::var layout;
            const auto result = juce::JSON::parse (file.loadFileAsString(), layout);
            EXPECT_TRUE (result.wasOk() && layout.isObject()) << file.getFileName() << ": " << result.getErrorMessage();
            found[file.getFileNameWithoutExtension()] = layout;
        }
        return found;
    }();
    return pages;
}

void collectLeaves (const juce::var& node, std::vector<Leaf>& leaves)
{
    if (node["FIRSTCOMPONENT"].isObject())
    {
        collectLeaves (node["FIRSTCOMPONENT"], leaves);
        collectLeaves (node["SECONDCOMPONENT"], leaves);
        return;
    }
    Leaf leaf { node["CONTENTNAME"].toString(), node, { node["CONTENTNAME"].toString() } };
    for (const auto& inner : readElements (node["Archive"], "CombineContent"))
        leaf.names.add (inner["ContentName"].toString());
    if (node["Archive"]["analysis"].isObject())
        leaf.names.addArray ({ "LiteQuotationComponent-mystock", "LiteQuotationComponent-recent", "WebBrowser" });
    leaves.push_back (leaf);
}

std::vector<Leaf> getLeaves (const juce::String& page)
{
    std::vector<Leaf> leaves;
    collectLeaves (readPages().at (page), leaves);
    return leaves;
}

void expectUnique (const juce::StringArray& texts, const juce::String& where)
{
    std::set<juce::String> seen;
    for (const auto& text : texts)
        EXPECT_TRUE (seen.insert (text).second) << where << ": " << text << " twice";
}

// All objects of a page file, at any depth.
void forEachObject (const juce::var& value, const std::function<void (const juce::var&)>& function)
{
    for (const auto& element : readElements (value))
        forEachObject (element, function);
    if (auto* object = value.getDynamicObject())
    {
        function (value);
        for (const auto& property : object->getProperties())
            forEachObject (property.value, function);
    }
}

juce::StringArray getAll (const juce::var& list, const juce::Identifier& key)
{
    juce::StringArray texts;
    for (const auto& entry : readElements (list))
        texts.add (entry[key].toString());
    return texts;
}
}

TEST (PageFiles, AreCompleteAndConsistent)
{
    ASSERT_GT (readPages().size(), 80u);
    juce::StringArray archiveNames;

    for (const auto& [page, layout] : readPages())
    {
        const auto leaves = getLeaves (page);
        juce::StringArray names;
        int mainModules = 0, keyboards = 0;
        for (const auto& leaf : leaves)
        {
            names.addArray (leaf.names);
            mainModules += static_cast<bool> (leaf.node["Archive"]["mainModule"]);
            keyboards += static_cast<bool> (leaf.node["FOCUSKEYBOARD"]);

            for (const auto& name : leaf.names)
            {
                // An analysis panel tells its lists apart by what follows a "-".
                const auto panel = name.startsWith ("LiteQuotationComponent-") ? "LiteQuotationComponent"_s : name;
                EXPECT_TRUE (PanelFactory::getInstance()->knows (panel)) << page << ": unknown panel " << name;
            }
        }
        expectUnique (names, page);
        EXPECT_EQ (mainModules, 1) << page;
        EXPECT_LE (keyboards, 1) << page;

        // Followers need their sender, and links run one way.
        std::map<juce::String, juce::StringArray> sendersOf;
        for (const auto& leaf : leaves)
            for (const auto& link : readElements (leaf.node["LINKAGE"]))
                for (const auto& sender : readElements (link["byComponentName"]))
                {
                    if (sender == "KEYBOARDSPIRIT")
                        continue;
                    const auto owner = std::ranges::find_if (leaves, [&] (const Leaf& other) { return other.names.contains (sender.toString()); });
                    ASSERT_NE (owner, leaves.end()) << page << ": " << leaf.name << " follows " << sender.toString() << ", which is not there";
                    if (static_cast<int> (link["funcno"]) == 200 && owner->name != leaf.name)
                        sendersOf[leaf.name].add (owner->name);
                }
        const std::function<void (const juce::String&, juce::StringArray)> follow = [&] (const juce::String& name, juce::StringArray way)
        {
            ASSERT_FALSE (way.contains (name)) << page << ": ring " << way.joinIntoString (" <- ");
            way.add (name);
            for (const auto& sender : sendersOf[name])
                follow (sender, way);
        };
        for (const auto& leaf : leaves)
            follow (leaf.name, {});

        forEachObject (layout, [&, &file = page] (const juce::var& object)
        {
            if (const auto name = object["ArchiveName"].toString(); name.isNotEmpty())
                archiveNames.add (name);
            expectUnique (getAll (object["item"], "id"), file + ", tabs");
            expectUnique (getAll (object["FUNCLIST"], "id"), file + ", sidebar");
            const auto address = object["url"].toString();
            EXPECT_EQ (address.contains ("#staysAtSignIn#"), address.startsWith ("#newsAddr#/")) << file << ": only news stays";
            EXPECT_TRUE (object["EXTENDBUTTONTYPE"].isVoid() || object["Archive"]["ArchiveName"].toString().isNotEmpty()) << file;
        });
        EXPECT_TRUE (pageTitleOf (page).isNotEmpty()) << page << " has no title";
    }
    expectUnique (archiveNames, "ArchiveName");
}

TEST (PageFiles, SidebarEntriesOpenPagesBesideTheirFrame)
{
    for (const auto& [page, layout] : readPages())
        for (const auto& frame : getLeaves (page))
            for (const auto& function : getAll (frame.node["Archive"]["siderBar"]["FUNCLIST"], "function"))
            {
                if (frame.name == "FundsRevealed")       // shows its three entries itself
                    continue;
                ASSERT_TRUE (readPages().contains (function)) << page << ": no page " << function;
                EXPECT_EQ (findRow (PageFileTitles, &stPageFileTitle::page, function + ".json")->owner, page + ".json")
                    << function << ": whose right it needs";

                auto names = frame.names;
                for (const auto& leaf : getLeaves (function))
                    names.addArray (leaf.names);
                expectUnique (names, page + " with " + function);
            }
}

TEST (PageFiles, OpenAndKeepTheirSecurity)
{
    for (const auto& [file, layout] : readPages())
    {
        const auto page = std::make_unique<BaseContent>();
        page->setPageName (file + ".json");
        page->buildFromLayout (layout, { .code = "SH600000" }, {});
        page->setVisible (true);
        page->setSize (1280, 630);
        ASSERT_NE (page->findActiveComponent(), nullptr) << file;
        runMessageLoop (2);
        page->createComponentSnapshot (page->getLocalBounds());
    }
}

TEST (PageTitles, FollowTheTable)
{
    EXPECT_EQ (pageTitleOf ("kline"), "K线图"_s);
    EXPECT_EQ (pageTitleOf ("lh.json"), "龙虎榜"_s);
    EXPECT_EQ (pageTitleOf ("nothing"), juce::String());
    EXPECT_EQ (filesWithSameTitle ("min9.json"), (juce::StringArray { "min4.json", "min9.json" }));
}

TEST (SystemMenu, LeadsToPagesThatExist)
{
    const auto menu = juce::JSON::parse (juce::File (DATA_FOLDER "/system/system_menu.json"));
    ASSERT_EQ (menu.size(), 10);
    forEachObject (menu, [] (const juce::var& entry)
    {
        EXPECT_TRUE (static_cast<bool> (entry["visible"])) << entry["menu_name"].toString();
        const auto page = entry["page_name"].toString();
        EXPECT_TRUE (page.isEmpty() || readPages().contains (page.upToLastOccurrenceOf (".", false, false))) << page;
    });
}
