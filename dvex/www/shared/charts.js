// Charts that a page draws itself, as wide as their column and in the colours of the skin. They have panes from top to bottom, each
// with layers: { candles }, { line }, { columns }, { level }. What stands above them speaks of the place under the mouse, else of `at`.
function shape (tag, settings, ...children)
{
    const element = document.createElementNS ('http://www.w3.org/2000/svg', tag)
    Object.entries (settings).forEach (([name, value]) => element.setAttribute (name, value))
    element.append (...children)
    return element
}

const span = (text, tone) => make ('span', { class: tone }, text)
const pathOf = points => 'M' + points.map (point => point.map (number => number.toFixed (1)).join()).join ('L')

// marks: places with a text, such as the day of a signal. edge: room for the numbers at the right; 0 for none.
function chart ({ count, panes, labels = [], marks = [], read, at = count - 1, edge = 44 })
{
    const legend = make ('div', { class: 'legend' }), place = make ('div', { class: 'chart' }), cursor = shape ('path', { class: 'cursor' })
    const tell = i => read && legend.replaceChildren (...read (i))
    let width
    function draw()
    {
        const plain = width - edge, step = plain / count, x = i => (i + 0.5) * step, parts = [], taken = []
        const text = (words, left, bottom, anchor = 'start', kind = '') => parts.push (shape ('text', { x: left, y: bottom, 'text-anchor': anchor, class: kind }, words))
        let top = marks.length ? 18 : 4
        for (const { height, layers, digits = 2, ticks = 2 } of panes)
        {
            const valuesOf = layer => layer.candles ? layer.candles.flatMap (bar => [bar.high, bar.low]) : layer.columns ? [0, ...layer.columns] : layer.line || [layer.level]
            const values = layers.flatMap (valuesOf).filter (Number.isFinite)
            const least = Math.min (...values), most = Math.max (...values), start = top
            const y = value => start + (most > least ? (most - value) / (most - least) : 0.5) * height
            for (let i = 0; edge && i <= ticks; ++i)     // 0: only the highest value
            {
                const value = most - (most - least) * i / (ticks || 1)
                parts.push (shape ('path', { class: 'grid', d: `M0,${Math.round (y (value)) + 0.5}H${plain}` }))
                text (digits == null ? amount (value, 1).replace (/(\d{3})\.\d/, '$1') : fixed (value, digits), plain + 4, y (value) + 4)
            }
            for (const { candles, line, columns, level, tones, tone, name } of layers)
                if (candles)
                    for (const rises of [true, false])
                    {
                        const half = Math.max (0.5, step * 0.35)
                        const paths = candles.map (({ open, high, low, close }, i) => (close >= open) != rises ? '' :
                            `M${x (i)},${y (high)}V${y (Math.max (open, close))}M${x (i)},${y (low)}V${y (Math.min (open, close))}M${x (i) - half},${y (open)}H${x (i) + half}V${y (close)}H${x (i) - half}Z`)
                        parts.push (shape ('path', { class: rises ? 'rising' : 'sinking', d: paths.join ('') }))
                    }
                else if (columns)
                    for (const kind of new Set (columns.map (tones)))
                    {
                        const paths = columns.map ((value, i) => tones (value, i) != kind ? '' : `M${x (i)},${y (0)}V${y (value)}`)
                        parts.push (shape ('path', { class: 'columns ' + kind, d: paths.join (''), 'stroke-width': Math.max (1, step * 0.7) }))
                    }
                else if (line)
                    parts.push (shape ('path', { class: 'line ' + tone, d: pathOf (line.map ((value, i) => [x (i), y (value)]).filter (point => Number.isFinite (point[1]))) }))
                else
                {
                    parts.push (shape ('path', { class: 'level ' + (tone || ''), d: `M0,${y (level)}H${plain}` }))
                    name && text (name, 2, y (level) - 3, 'start', tone)
                }
            top += height + 14
        }
        for (const mark of marks)
        {
            const left = x (mark.at), near = left < 60 ? 'start' : left > plain - 60 ? 'end' : 'middle'
            parts.unshift (shape ('path', { class: 'mark', d: `M${left},16V${top - 14}` }))
            text (mark.text, left, 12, near, 'strong')
        }
        for (const [i, label] of labels)                 // the most important ones first: others give way
        {
            const half = label.length * 3.3 + 4, middle = Math.max (half, Math.min (width - half, x (i)))
            if (taken.every (([place, room]) => Math.abs (place - middle) > room + half))
            {
                taken.push ([middle, half])
                text (label, middle, top + 2, 'middle')
            }
        }
        const height = top + (labels.length ? 6 : -10), picture = shape ('svg', { width, height }, ...parts, cursor)
        picture.onmousemove = event =>
        {
            const i = Math.max (0, Math.min (count - 1, Math.floor (event.offsetX / step)))
            cursor.setAttribute ('d', `M${x (i)},${marks.length ? 16 : 0}V${top - 14}`)
            tell (i)
        }
        picture.onmouseleave = () => { cursor.setAttribute ('d', ''); tell (at) }
        place.replaceChildren (picture)
    }
    new ResizeObserver (([{ contentRect }]) =>
    {
        if (contentRect.width && Math.floor (contentRect.width) != width)
        {
            width = Math.floor (contentRect.width)
            requestAnimationFrame (draw)
        }
    }).observe (place)
    tell (at)
    return make ('figure', {}, read ? legend : null, place)
}

const average = (values, days) => values.map ((_, i) => i + 1 < days ? NaN : values.slice (i + 1 - days, i + 1).reduce ((sum, value) => sum + value, 0) / days)
const volumeTone = bars => (_, i) => bars[i].close >= bars[i].open ? 'up' : 'down'
const dayText = date => +date.slice (5, 7) + '月' + +date.slice (8) + '日'

// Day bars with averages, and below them the volume or what the main force put in. signal: the day that is marked.
function dayChart ({ bars, code }, { averages = [5, 20], below = 'volume', signal, before = 40, levels = [], note = '信号日' })
{
    const day = bars.findIndex (bar => bar.date == signal), first = Math.max (0, day - before), shown = bars.slice (first)
    const lines = averages.map (days => ({ name: 'MA' + days, tone: 'ma' + days, line: average (bars.map (bar => bar.close), days).slice (first) }))
    const money = below == 'net'
    return chart ({ count: shown.length, at: day - first, marks: [{ at: day - first, text: note }],
        panes: [{ height: 150, ticks: 3, layers: [{ candles: shown }, ...lines, ...levels] },
                { height: 46, ticks: 0, digits: null, layers: [{ columns: shown.map (bar => bar[below]), tones: money ? toneOf : volumeTone (shown) }] }],
        labels: [day - first, 0, shown.length - 1].map (i => [i, shown[i].date.slice (5).replace ('-', '/')]),
        read: i => [span (dayText (shown[i].date)), span ('收' + priceText (shown[i].close, code)), ...lines.map (({ name, tone, line }) => span (name + ' ' + (Number.isFinite (line[i]) ? fixed (line[i], 2) : '--'), tone)),
                    span (money ? '主力净额' + amount (shown[i].net) : '成交' + amount (shown[i].volume) + '手')] })
}

// Lines over the same days, with their names above.
function lineChart ({ lines, from, to, decimals })
{
    const count = lines[0].values.length, tones = ['first', 'second', 'ma20']
    return chart ({ count, panes: [{ height: 120, digits: decimals, layers: lines.map (({ values }, i) => ({ line: values, tone: tones[i] })) }], labels: [[count - 1, to], [0, from]],
                    read: i => lines.map (({ name, values }, line) => span (name + ' ' + fixed (values[i], decimals), tones[line])) })
}
