#include <gtest/gtest.h>

#include <sys/stat.h>

#include "QZ_Common/AppConfig.h"
#include "QZ_Common/Channel.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/Log.h"
#include "platform/paths/Paths.h"
#include "tests/support/MessageLoop.h"

using platform::fileInRunFolder;

TEST (Files, AFailedWritingKeepsWhatWasThere)
{
    const auto file = fileInRunFolder ("files/a.json");
    EXPECT_TRUE (replaceFile (file, "old"));
    fileInRunFolder ("files/a.json.tmp").createDirectory();                  // nothing can be written beside it
    fileInRunFolder ("files/a.json.tmp/x").create();
    EXPECT_FALSE (replaceFile (file, "new"));
    EXPECT_EQ (file.loadFileAsString(), "old");

    fileInRunFolder ("files/a.json.tmp").deleteRecursively();
    EXPECT_TRUE (replaceFile (file, "new"));
    EXPECT_EQ (file.loadFileAsString(), "new");
    EXPECT_FALSE (fileInRunFolder ("files/a.json.tmp").exists());
}

TEST (Files, OnlyTheOwnerReadsAPrivateFile)
{
    const auto file = fileInRunFolder ("files/private");
    EXPECT_TRUE (replaceFile (file, "x") && replaceFile (file, "x", { .ownerOnly = true }));
    struct stat status {};
    stat (file.getFullPathName().toRawUTF8(), &status);
    EXPECT_EQ (status.st_mode & 0777, 0600u);
}

TEST (Files, AnUnreadableFileIsKept)
{
    const auto file = fileInRunFolder ("files/broken.json");
    juce::String told;
    setUnreadableFilesCallback ([&told] (const juce::String& names) { told = names; });
    EXPECT_TRUE (readJsonFile (file).isVoid());
    EXPECT_TRUE (replaceFile (file, "{\"a\":"));
    EXPECT_TRUE (readJsonFile (file).isVoid());
    EXPECT_TRUE (waitUntil ([&told] { return told.contains ("broken.json"); }));
    setUnreadableFilesCallback (nullptr);
    EXPECT_FALSE (file.exists());
    EXPECT_EQ (fileInRunFolder ("files/broken.json.bad").loadFileAsString(), "{\"a\":");
}

// JSON of another structure than expected, or something that can't be read as a file at all.
TEST (Files, WhatIsntBuiltAsExpectedIsKept)
{
    const char* const navigation = R"({"content":[{"child":[{}]}]})";
    const std::tuple<const char*, const char*, bool> cases[] {
        { "{}", R"({"a":[1]})", true }, { "{}", "[1]", false }, { "[{}]", R"([{"a":1}])", true }, { "[{}]", "[1]", false }, { "[{}]", "{}", false },
        { navigation, R"({"content":[{"menu_name":"a"},{"child":[{}]}]})", true }, { navigation, R"({"content":[{"child":["a"]}]})", false },
        { navigation, R"({"content":"a"})", false } };
    const auto file = fileInRunFolder ("files/other.json"), kept = fileInRunFolder ("files/other.json.bad");
    for (const auto& [example, content, fits] : cases)
    {
        file.deleteFile();
        kept.deleteFile();
        replaceFile (file, content);
        EXPECT_EQ (! readJsonFile (file, example).isVoid(), fits) << content;
        EXPECT_EQ (kept.loadFileAsString() == content, ! fits) << content;
    }
    kept.deleteFile();
    file.deleteFile();
    file.getChildFile ("x").create();
    EXPECT_TRUE (readJsonFile (file).isVoid());
    EXPECT_TRUE (kept.getChildFile ("x").existsAsFile());
    EXPECT_TRUE (replaceFile (file, "{}"));
}

TEST (Files, WhatCouldNotBeWrittenIsReadAndWrittenLater)
{
    const auto file = fileInRunFolder ("files/settings.json"), block = fileInRunFolder ("files/settings.json.tmp");
    juce::StringArray told;
    setUnsavedSettingsCallback ([&] (const juce::String& names) { told.add (names); });
    EXPECT_TRUE (writeJsonFile (file, juce::JSON::parse (R"({"a":1})")));
    block.getChildFile ("x").create();
    for (int value : { 2, 3 })
    {
        juce::var json (new juce::DynamicObject);
        json.getDynamicObject()->setProperty ("a", value);
        EXPECT_FALSE (writeJsonFile (file, json, { .nameForUser = "settings" }));
        runMessageLoop (20);
    }
    EXPECT_EQ (told.joinIntoString (","), "settings") << "once";
    EXPECT_EQ ((int) readJsonFile (file)["a"], 3);
    EXPECT_EQ ((int) juce::JSON::parse (file)["a"], 1);
    EXPECT_FALSE (saveUnsavedFiles());

    block.deleteRecursively();
    EXPECT_TRUE (waitUntil ([&] { return (int) juce::JSON::parse (file)["a"] == 3; }));
    EXPECT_TRUE (waitUntil ([&] { return told.joinIntoString (",") == "settings,"; })) << "all of it is saved";
    EXPECT_TRUE (saveUnsavedFiles());
    setUnsavedSettingsCallback (nullptr);
}

TEST (AppConfig, SettingsAreThereAtTheNextStart)
{
    {
        AppConfig config;
        EXPECT_TRUE (config.getValue ("log_level").isVoid());
        config.setValue ("log_level", "off");
        EXPECT_FALSE (fileInRunFolder ("UserCustom/config").exists()) << "changes are collected";
        EXPECT_TRUE (waitUntil ([] { return fileInRunFolder ("UserCustom/config").exists(); }));
        config.setValue ("net_type_name", 1);                        // a moment before the end
    }
    AppConfig next;
    EXPECT_EQ (next.getValue ("log_level").toString(), "off");
    EXPECT_EQ ((int) next.getValue ("net_type_name"), 1);
}

TEST (Channel, IsReadOnceAndItsNameIsGbk)
{
    const char content[] = "[channel]\r\nid=12\r\nname=\xc6\xd6\xb6\xab\r\n[run]\r\nfirst=1\r\n";
    fileInRunFolder ("channel.ini").replaceWithData (content, sizeof (content) - 1);
    EXPECT_EQ (readChannel().id, 12);
    EXPECT_EQ (readChannel().name, "浦东"_s);
}

TEST (Log, NothingIsWrittenWhenItIsOff)
{
    getLogger().error ("nobody listens yet");
    createLogger ("test", fileInRunFolder ("logs/off.txt"), 6);
    getLogger().error ("nor now");
    EXPECT_FALSE (fileInRunFolder ("logs").exists());

    createLogger ("test", fileInRunFolder ("logs/daily.txt"), 4);
    getLogger().warn ("too small");
    getLogger().error ("a fault");
    getLogger().flush();
    const auto files = fileInRunFolder ("logs").findChildFiles (juce::File::findFiles, false);
    ASSERT_EQ (files.size(), 1);
    EXPECT_TRUE (files[0].loadFileAsString().contains ("[error] a fault"));
    EXPECT_FALSE (files[0].loadFileAsString().contains ("too small"));

    createLogger ("test", juce::File ("/proc/nothing/daily.txt"), 0);  // the program runs on
}
