// Films that the page draws itself: charts of this market grow while captions explain them.
//
//     film ('12月30日收盘复盘', [{ text: '上证指数高开0.18%……', show: () => chart (…) }, …])
//
// A scene stays as long as its text takes to read, unless it says how many `seconds`. What it shows may have `reveal (part)`, as charts
// do, and then grows in the beginning, unless it was there before (`settled`).
//
// waits: it begins when the reader starts it. live(): the seconds since it began, for a film that all see at the same time; nobody winds
// that one.
// onScene (i): is called when a scene begins.
function film (title, scenes, { live, waits, onScene = () => {} } = {})
{
    const lengths = scenes.map (({ text, seconds }) => seconds || Math.max (5, 2.5 + text.length / 6))
    const ends = lengths.map ((_, i) => sumOf (lengths.slice (0, i + 1)))
    const whole = ends.at (-1)

    let at = 0                                           // seconds
    let runs = false
    let rate = 1
    let shownScene
    let lastDrawn                                        // when, in milliseconds

    const stage = html`<div class="stage"></div>`
    const caption = html`<p class="caption"></p>`
    const clock = html`<span></span>`
    const passed = html`<i></i>`
    const timeLine = html`
        <div class="time" onpointerdown=${wind}>
            ${passed}
            ${ends.slice (0, -1).map (end => html`<b style="left:${100 * end / whole}%"></b>`)}
        </div>`
    const startButton = html`<button title="播放或暂停（空格）" onclick=${() => play (! runs)}></button>`
    const speedButton = html`<button title="快慢" onclick=${changeSpeed}>1×</button>`
    const player = html`
        <div class="film" tabindex="0" onkeydown=${pressKey}>
            <header>${title}</header>
            ${stage}
            ${caption}
            <footer>
                ${live ? html`<span class="up">● 直播</span>` : startButton}
                ${clock}
                ${live ? html`<span style="flex:1"></span>` : timeLine}
                ${! live && speedButton}
                <button title="全屏" onclick=${fillScreen}>${filmIcon ('full')}</button>
            </footer>
        </div>`

    function showTime (seconds)
    {
        at = Math.max (0, Math.min (whole - 0.01, seconds))
        const scene = ends.findIndex (end => at < end)
        if (scene != shownScene)
        {
            shownScene = scene
            renew (stage, scenes[scene].show?.())
            caption.textContent = scenes[scene].text
            onScene (scene)
        }
        for (const figure of stage.querySelectorAll ('figure'))
            figure.reveal?.(partDrawn (scene))
        clock.textContent = live ? timeText (at) : timeText (at) + ' / ' + timeText (whole)
        passed.style.width = 100 * at / whole + '%'
    }

    // How much of its picture a scene shows by now: all of it, too, before the film begins.
    function partDrawn (scene)
    {
        const hasBegun = runs || live || at > 0
        if (scenes[scene].settled || ! hasBegun)
            return 1
        const since = at - (ends[scene] - lengths[scene])
        return Math.min (1, (since + 0.3) / Math.min (12, lengths[scene] * 0.6))
    }

    function play (shouldRun)
    {
        if (shouldRun && at >= whole - 0.02)
            at = 0
        runs = shouldRun
        startButton.replaceChildren (filmIcon (runs ? 'pause' : 'play'))
        if (runs)
            requestAnimationFrame (goOn)
    }

    function goOn (now)
    {
        if (! player.isConnected)
            return
        if (! live && ! runs)
        {
            lastDrawn = null
            return
        }
        if (! lastDrawn || now - lastDrawn >= 45)        // ms: twenty pictures a second are enough for a chart
        {
            const since = lastDrawn ? Math.min (1, (now - lastDrawn) / 1000) : 0
            showTime (live ? live() % whole : at + since * rate)
            lastDrawn = now
            if (! live && at >= whole - 0.02)
                play (false)
        }
        requestAnimationFrame (goOn)
    }

    function changeSpeed()
    {
        rate = { 1: 1.5, 1.5: 2, 2: 1 }[rate]
        speedButton.textContent = rate + '×'
    }

    function fillScreen()
    {
        if (document.webkitFullscreenElement)
            document.webkitExitFullscreen()
        else
            player.webkitRequestFullscreen()
    }

    function wind (press)
    {
        const follow = ({ clientX }) =>
        {
            const { left, width } = timeLine.getBoundingClientRect()
            showTime (whole * (clientX - left) / width)
        }
        timeLine.setPointerCapture (press.pointerId)
        timeLine.onpointermove = follow
        timeLine.onpointerup = () => timeLine.onpointermove = null
        follow (press)
    }

    function pressKey (key)
    {
        const keys = {
            ' ': () => play (! runs),
            ArrowRight: () => showTime (at + 5),
            ArrowLeft: () => showTime (at - 5) }
        const isForButton = key.key == ' ' && key.target != player
        if (live || ! keys[key.key] || isForButton)
            return
        key.preventDefault()
        keys[key.key]()
    }

    stage.onclick = ({ detail, target }) =>
    {
        if (! live && detail < 2 && ! target.closest ('a'))
            play (! runs)
    }
    player.goTo = scene => showTime (ends[scene] - lengths[scene])
    if (waits)
        showTime (0)
    play (! waits)
    return player
}

const timeText = seconds => Math.floor (seconds / 60) + ':' + String (Math.floor (seconds % 60)).padStart (2, '0')

const filmIcons = {
    play: 'M3 1L13 7.5L3 14Z',
    pause: 'M3 1H6V14H3ZM9 1H12V14H9Z',
    full: 'M1 5V1H5M10 1H14V5M14 10V14H10M5 14H1V10' }
const filmIcon = name => html`<svg width="15" height="15" class=${name}><path d=${filmIcons[name]}></path></svg>`

//----------------------------------------------------------------------------------------------------------------------
// A film with its text beside it, where there is room. A click on a passage plays it from there; of a live one there is only what was
// said.
function filmWithText (title, scenes, live)
{
    const passages = html`<ul class="list talk"></ul>`
    const player = film (title, scenes, { live, onScene: live ? showSaid : showAll })

    function showSaid (now)                              // the latest first
    {
        const texts = scenes.slice (0, now + 1).reverse().map (scene => scene.text)
        renew (passages, texts.map ((text, i) => html`<li class=${i ? '' : 'now'}>${text}</li>`))
    }
    function showAll (now)
    {
        const passage = ({ text }, i) => html`
            <li class=${i == now ? 'now' : ''}>
                <a title="从这里看起" onclick=${opens (() => player.goTo (i))}>${text}</a>
            </li>`
        renew (passages, scenes.map (passage))
        passages.children[now].scrollIntoView ({ block: 'nearest' })
    }

    return html`
        <div class="with-detail">
            ${player}
            <aside class="detail">
                <h2>${live ? '讲到哪里' : '全文'}</h2>
                ${passages}
            </aside>
        </div>`
}

//----------------------------------------------------------------------------------------------------------------------
// Lines of text that come one after the other, as on a slide.
function slide (...texts)
{
    const lines = texts.map (text => html`<li>${text}</li>`)
    const list = html`<figure class="points"><ul>${lines}</ul></figure>`
    list.reveal = part => lines.forEach ((line, i) => line.classList.toggle ('hidden', i > part * texts.length))
    return list
}

// A picture of the program, drawn near to what the caption speaks of: [left, top, width, height] in percent.
function screen (file, frame)
{
    const [left, top, width, height] = frame || [0, 0, 100, 100]
    const zoom = Math.max (1, Math.min (2.6, 90 / Math.max (width, height)))
    const shift = (start, length) => Math.max (100 - 100 * zoom, Math.min (0, 50 - zoom * (start + length / 2)))
    return html`
        <figure class="screen">
            <div>
                <div style="transform: translate(${shift (left, width)}%, ${shift (top, height)}%) scale(${zoom})">
                    <img src=${file}>
                    <i style="left:${left}%; top:${top}%; width:${width}%; height:${height}%; opacity:${frame ? 1 : 0}"></i>
                </div>
            </div>
        </figure>`
}

// Scenes over one picture of the program: [text, frame], …
const pictureScenes = (file, scenes) => scenes.map (([text, frame]) => ({ text, show: () => screen (file, frame) }))
