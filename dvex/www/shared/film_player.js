// Films that the page draws itself: charts of this market grow while captions explain them.
//
//     film ('12月30日收盘复盘', [{ text: '上证指数高开0.18%……', show: () => chart (…) }, …])
//
// A scene stays as long as its text takes to read, unless it says how many `seconds`. What it shows may have `reveal (part)`, as charts do, and then
// grows in the beginning, unless it was there before (`settled`). waits: it begins when the reader starts it. live (): the seconds since it began, for a film that all see at the same time; nobody winds that one.
const timeText = seconds => Math.floor (seconds / 60) + ':' + String (Math.floor (seconds % 60)).padStart (2, '0')
const icons = { play: 'M3 1L13 7.5L3 14Z', pause: 'M3 1H6V14H3ZM9 1H12V14H9Z', full: 'M1 5V1H5M10 1H14V5M14 10V14H10M5 14H1V10' }
const icon = name => draw ('svg', { width: 15, height: 15, class: name }, draw ('path', { d: icons[name] }))

function film (title, scenes, { live, waits, onScene = () => {} } = {})
{
    const lengths = scenes.map (({ text, seconds }) => seconds || Math.max (5, 2.5 + text.length / 6)), ends = lengths.map ((_, i) => lengths.slice (0, i + 1).reduce ((sum, length) => sum + length)), whole = ends.at (-1)
    const stage = make ('div', { class: 'stage' }), caption = make ('p', { class: 'caption' }), heading = make ('header', {}, title), clock = make ('span'), passed = make ('i')
    const line = make ('div', { class: 'time' }, passed, ends.slice (0, -1).map (end => make ('b', { style: `left:${100 * end / whole}%` })))
    const start = make ('button', { title: '播放或暂停（空格）', onclick: () => play (! runs) }), speed = make ('button', { title: '快慢', onclick: () => { rate = { 1: 1.5, 1.5: 2, 2: 1 }[rate]; speed.textContent = rate + '×' } }, '1×')
    const large = make ('button', { title: '全屏', onclick: () => document.webkitFullscreenElement ? document.webkitExitFullscreen() : place.webkitRequestFullscreen() }, icon ('full'))
    const place = make ('div', { class: 'film', tabindex: 0 }, heading, stage, caption, make ('footer', {}, live ? make ('span', { class: 'up' }, '● 直播') : start, clock, live ? make ('span', { style: 'flex:1' }) : line, live ? null : speed, large))
    let at = 0, runs = false, rate = 1, shown, part, latest

    function showTime (seconds)
    {
        at = Math.max (0, Math.min (whole - 0.01, seconds))
        const i = ends.findIndex (end => at < end), since = at - (ends[i] - lengths[i])
        if (shown != i)
        {
            shown = i
            part = scenes[i].show?.()
            renew (stage, part)
            caption.textContent = scenes[i].text
            onScene (i, at)
        }
        stage.querySelectorAll ('figure').forEach (figure => figure.reveal?.(scenes[i].settled || ! runs && ! live && ! at ? 1 : Math.min (1, (since + 0.3) / Math.min (12, lengths[i] * 0.6))))
        clock.textContent = timeText (at) + (live ? '' : ' / ' + timeText (whole))
        passed.style.width = 100 * at / whole + '%'
    }
    function step (now)
    {
        if (! place.isConnected)
            return
        if (! live && ! runs)
            return latest = null
        if (! latest || now - latest >= 45)              // ms: twenty pictures a second are enough for a chart
        {
            showTime (live ? live() % whole : at + (latest ? Math.min (1, (now - latest) / 1000) * rate : 0))
            latest = now
            if (! live && at >= whole - 0.02)
                play (false)
        }
        requestAnimationFrame (step)
    }
    function play (shouldRun)
    {
        if (shouldRun && at >= whole - 0.02)
            at = 0
        runs = shouldRun
        start.replaceChildren (icon (runs ? 'pause' : 'play'))
        if (runs)
            requestAnimationFrame (step)
    }
    line.onpointerdown = press =>
    {
        const wind = ({ clientX }) => { const { left, width } = line.getBoundingClientRect(); showTime (whole * (clientX - left) / width) }
        line.setPointerCapture (press.pointerId)
        line.onpointermove = wind
        line.onpointerup = () => line.onpointermove = null
        wind (press)
    }
    const keys = { ' ': () => play (! runs), ArrowRight: () => showTime (at + 5), ArrowLeft: () => showTime (at - 5) }
    place.onkeydown = key =>
    {
        if (live || ! keys[key.key] || key.target != place && key.key == ' ')
            return
        key.preventDefault()
        keys[key.key]()
    }
    stage.onclick = ({ detail, target }) => { if (! live && detail < 2 && ! target.closest ('a')) play (! runs) }
    place.goTo = scene => showTime (ends[scene] - lengths[scene])
    if (waits)
        showTime (0)
    play (! waits)
    return place
}

// A film with its text beside it, where there is room. A click on a passage plays it from there; of a live one there is only what was said.
function filmWithText (title, scenes, live)
{
    const said = make ('ul', { class: 'list talk' })
    function tell (now)
    {
        if (live)
            return renew (said, scenes.slice (0, now + 1).reverse().map (({ text }, i) => make ('li', { class: i ? '' : 'now' }, text)))
        renew (said, scenes.map (({ text }, i) => make ('li', { class: i == now ? 'now' : '' }, make ('a', { title: '从这里看起', onclick: opens (() => player.goTo (i)) }, text))))
        said.children[now].scrollIntoView ({ block: 'nearest' })
    }
    const player = film (title, scenes, { live, onScene: tell })
    return make ('div', { class: 'with-detail' }, player, make ('aside', { class: 'detail' }, make ('h2', {}, live ? '讲到哪里' : '全文'), said))
}

// Lines of text that come one after the other, as on a slide.
function slide (...texts)
{
    const lines = texts.map (text => make ('li', {}, text)), list = make ('figure', { class: 'points' }, make ('ul', {}, lines))
    list.reveal = part => lines.forEach ((line, i) => line.classList.toggle ('hidden', i > part * texts.length))
    return list
}

// A picture of the program, drawn near to what the caption speaks of: [left, top, width, height] in percent.
function screen (file, frame)
{
    const [left, top, width, height] = frame || [0, 0, 100, 100], zoom = Math.max (1, Math.min (2.6, 90 / Math.max (width, height)))
    const shift = (start, length) => Math.max (100 - 100 * zoom, Math.min (0, 50 - zoom * (start + length / 2)))
    return make ('figure', { class: 'screen' }, make ('div', {}, make ('div', { style: `transform: translate(${shift (left, width)}%, ${shift (top, height)}%) scale(${zoom})` }, make ('img', { src: file }),
        make ('i', { style: `left:${left}%; top:${top}%; width:${width}%; height:${height}%; opacity:${frame ? 1 : 0}` }))))
}

// Scenes over one picture of the program: [text, frame], …
const pictureScenes = (file, scenes) => scenes.map (([text, frame]) => ({ text, show: () => screen (file, frame) }))
