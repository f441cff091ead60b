// Which addresses are given the user's token and watch list, and which pages may ask for them.
#include "Web.h"

#include <thread>

#include "QZ_Common/UserManager.h"
#include "browser_host/Addresses.h"
#include "browser_host/KeptTexts.h"
#include "web/UrlTemplates.h"

TEST (Addresses, OnlyOwnServersAreGivenTheToken)
{
    signInUser();
    const std::pair<const char*, const char*> cases[]
    {
        { "#addr#/a?t=#token#&c=#stock#&style=#style#&l=#level#", "https://web.tarnwick.test/a?t=secret-token&c=SH600000&style=black&l=3" },
        { "#F10#?code=#stock##stock##newEachDay#", "http://f10.tarnwick.test/f10/cpbd?code=SH600000SH600000&style=black" },
        { "https://elsewhere.example/?t=#token#", "https://elsewhere.example/?t=" },
        { "https://elsewhere.example/?l=#level#&c=#channel#&f=#localfile#", "https://elsewhere.example/?l=&c=&f=#localfile#" },
        { "#addr#.elsewhere.example/?t=#token#", "https://web.tarnwick.test.elsewhere.example/?t=" },
        { "#addr#@elsewhere.example/?t=#token#", "https://web.tarnwick.test@elsewhere.example/?t=" },
        { "https://web.tarnwick.test:80@elsewhere.example/#token#", "https://web.tarnwick.test:80@elsewhere.example/" },
        { "https://elsewhere.example\\@web.tarnwick.test/#token#", "https://elsewhere.example\\@web.tarnwick.test/" },
        { "https://elsewhere.example?@web.tarnwick.test/#token#", "https://elsewhere.example?@web.tarnwick.test/" },
        { "plain#level#", "plain3" },
    };
    for (const auto& [address, expected] : cases)
        EXPECT_EQ (expandUrl (address, "SH600000"), juce::String (expected)) << address;

    CUserMgr::getInstance()->signOut();
    EXPECT_EQ (expandUrl ("#addr#/a?t=#token#&s=#style#"), juce::String()) << "a page of the account without a user";
    EXPECT_EQ (expandUrl ("#addr#/a?c=#stock#"), "https://web.tarnwick.test/a?c=0&style=black");
}

TEST (Addresses, APageIsTrustedForItsRealAddress)
{
    const auto folder = fileInRunFolder ("Page/html");
    folder.getChildFile ("own.html").create();
    fileInRunFolder ("other.html").create();
    fileInRunFolder ("other.html").createSymbolicLink (folder.getChildFile ("link.html"), true);
    const browser_host::TrustedPages places ("web.tarnwick.test,real.example:8080", folder.getFullPathName().toStdString());
    const auto file = [&] (const char* name) { return "file://" + folder.getFullPathName().toStdString() + "/" + name; };

    for (const auto& own : std::vector<std::string> { "https://web.tarnwick.test/a", "tarnwick://web.tarnwick.test/a",
                                                      "HTTP://WEB.tarnwick.test:81", "https://real.example:8080/",
                                                      file ("own.html?a=b"), file ("%6fwn.html") })
        EXPECT_TRUE (places.isTrusted (own)) << own;
    for (const auto& other : std::vector<std::string> { "https://evil.example/", "https://web.tarnwick.test.evil.example/",
                                                        "https://web.tarnwick.test@evil.example/",
                                                        "https://evil.example\\@web.tarnwick.test/",
                                                        "about:blank", "about:srcdoc", "data:text/html,x", "",
                                                        "ftp://web.tarnwick.test/", "tarnwick://real.example/",
                                                        file ("../other.html"), file ("link.html"), file ("missing.html"),
                                                        "file:///etc/passwd", "file://web.tarnwick.test/etc/passwd" })
        EXPECT_FALSE (places.isTrusted (other)) << other;

    EXPECT_EQ (browser_host::toInternalAddress ("http://web.tarnwick.test:80/a?b#c"), "tarnwick://web.tarnwick.test/a?b#c");
    EXPECT_EQ (browser_host::toInternalAddress ("https://real.example/a"), "https://real.example/a");
    EXPECT_EQ (browser_host::toPublicAddress ("tarnwick://web.tarnwick.test/a?b"), "https://web.tarnwick.test/a?b");
}

TEST (Addresses, OwnPagesAreFoundInAFolderOfAnyName)
{
    const auto here = juce::File::getCurrentWorkingDirectory(), folder = fileInRunFolder ("我的 50%25 #1"), pages = folder.getChildFile ("Page/html");
    pages.getChildFile ("own.html").create();
    folder.setAsCurrentWorkingDirectory();
    const auto address = expandUrl ("#localfile#/own.html?a=#level#");
    here.setAsCurrentWorkingDirectory();
    EXPECT_TRUE (browser_host::TrustedPages ("", pages.getFullPathName().toStdString()).isLocalPage (address.toStdString())) << address;
    EXPECT_TRUE (address.endsWith ("own.html?a=0"));
}

TEST (KeptTexts, SurviveWhateverTheyHoldAndWhoeverWritesBesides)
{
    const auto file = fileInRunFolder ("kept.bin").getFullPathName().toStdString();
    const std::string odd = " a\r\n%41 \xe6\xb5\xa6 %";
    EXPECT_TRUE (browser_host::keepText (file, "user 1", "key\n", odd));
    std::vector<std::thread> writers;
    for (int i = 0; i < 8; ++i)
        writers.emplace_back ([&, i]
        {
            for (int k = 0; k < 10; ++k)
                browser_host::keepText (file, "writer" + std::to_string (i), std::to_string (k), "text");
        });
    for (auto& writer : writers)
        writer.join();

    const auto texts = browser_host::readKeptTexts (file);
    EXPECT_EQ (browser_host::findKeptText (file, "user 1", "key\n"), odd);
    ASSERT_EQ (texts.size(), 9u);
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ (texts.at ("writer" + std::to_string (i)).size(), 10u);
}

TEST (KeptTexts, FilesOfFormerVersionsAreRead)
{
    const auto file = fileInRunFolder ("former.bin");
    file.replaceWithText ("20,181,114\n1\n10016\n2\nqz_MessageInfo\n%7B1%\nlast\ntext\n-1");
    const auto path = file.getFullPathName().toStdString();
    EXPECT_EQ (browser_host::findKeptText (path, "10016", "qz_MessageInfo"), "%7B1%") << "nothing was a code then";
    EXPECT_TRUE (browser_host::keepText (path, "10016", "new", "x"));
    EXPECT_EQ (browser_host::findKeptText (path, "10016", "qz_MessageInfo"), "%7B1%");
    EXPECT_EQ (browser_host::findKeptText (path, "10016", "last"), "text");
    EXPECT_EQ (browser_host::findKeptText (path, "10016", "none"), "");
}

TEST (KeptTexts, ADamagedFileIsSetAside)
{
    for (const auto* content : { "20240601\n2\nuser\n1\nkey\ntext\nother", "no such file" })
    {
        const auto file = fileInRunFolder ("damaged.bin"), former = file.getSiblingFile ("damaged.bin.bad");
        former.deleteFile();
        file.replaceWithText (content);
        const auto written = file.loadFileAsString();
        const auto path = file.getFullPathName().toStdString();
        EXPECT_TRUE (browser_host::keepText (path, "user", "new", "x"));
        EXPECT_EQ (former.loadFileAsString(), written);
        EXPECT_EQ (browser_host::findKeptText (path, "user", "new"), "x");
    }
    const auto file = fileInRunFolder ("folder.bin");
    file.getChildFile ("x").create();
    EXPECT_TRUE (browser_host::keepText (file.getFullPathName().toStdString(), "user", "new", "x"));
    EXPECT_TRUE (file.getSiblingFile ("folder.bin.bad").getChildFile ("x").existsAsFile());
}
