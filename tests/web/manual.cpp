#include "Web.h"

// A chapter, a link or a picture that isn't there is named in the failure.
TEST (Manual, ItsLinksAndPicturesAreThereAndWhatIsTypedIsFound)
{
    writeWebPage ("web.tarnwick.test/reader.html", R"(
        const frame = Object.assign (document.createElement ('iframe'), { src: '/help' })
        document.body.append (frame)
        const waiting = setInterval (() =>
        {
            const page = frame.contentDocument, pictures = [...page.querySelectorAll ('main img')]
            if (! pictures.length || pictures.some (picture => ! picture.complete))
                return
            clearInterval (waiting)
            const lost = pictures.filter (picture => ! picture.naturalWidth).map (picture => picture.src)
            for (const link of page.querySelectorAll ('main a'))
                if (! page.getElementById (decodeURIComponent (link.hash.slice (1))))
                    lost.push (link.href)
            frame.contentWindow.dispatchEvent (new KeyboardEvent ('keydown', { key: ' ' }))
            if (! frame.contentWindow.scrollY)
                lost.push ('the space bar reads on')
            const field = page.querySelector ('input')
            const search = text =>
            {
                field.value = text
                field.oninput()
                return page.querySelector ('nav a.on').firstChild.textContent
            }
            if (/^[A-Z]/.test (search ('卖出')))
                lost.push ('EXITLONG stands before the chapters that speak of selling')
            search ('drawicon')
            qzClient.setBrowserTitle (lost.join() || page.querySelector ('nav a.on').firstChild.textContent)"
            R"( + ' ' + page.querySelector ('h3 mark').textContent)
        }, 50))"_s);
    ShownBrowser shown;
    shown.browser->loadURL ("https://web.tarnwick.test/reader");
    EXPECT_TRUE (shown.waitForTitle ("DRAWICON DRAWICON")) << shown.texts.joinIntoString ("\n");
}
