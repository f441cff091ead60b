// Charts in the colours of the skin, as wide as their place.
//
//     chart ({ times: ['2024-05-09', ...], panes: [{ height: 150, layers: [{ candles: bars }, { name: 'MA5', line: averages, tone: 'line1' }] },
//                                                  { height: 46, format: amount, layers: [{ name: '成交', columns: volumes, tones: volumeTone (bars) }] }],
//              marks: [{ at: 12, text: '信号日' }] })
//
// Panes stand one below the other, over the same times. Their layers are { candles }, { line }, { columns } or { level }: one value, dashed,
// its name above it or, if it is `lower`, below. What stands above the chart names them with their values at the place under the mouse, else at
// `at`. Others: spark for a cell of a table, distribution for how many did how well, standing for one among many, barList for amounts, heatMap for
// sizes and moves.

// Like make(), for what is drawn.
function draw (tag, settings, ...children)
{
    const shape = document.createElementNS ('http://www.w3.org/2000/svg', tag)
    for (const [name, value] of Object.entries (settings))
        shape.setAttribute (name, value)
    shape.append (...children)
    return shape
}

const isNumber = value => value != null && Number.isFinite (value)
const shortAmount = value => amount (value, 1).replace (/\.0(?=\D|$)/, '').replace (/(\d{3})\.\d/, '$1')
const volumeTone = bars => (_, i) => bars[i].close >= bars[i].open ? 'up' : 'down'
const average = (values, days) => values.map ((_, i) => i + 1 < days ? null : values.slice (i + 1 - days, i + 1).reduce ((sum, value) => sum + value, 0) / days)

// Round values between two others, at most so many.
function roundValues (low, high, most)
{
    const rough = (high - low) / most, unit = 10 ** Math.floor (Math.log10 (rough)), step = unit * [1, 2, 5, 10].find (factor => factor * unit >= rough * 0.999)
    const values = []
    for (let value = Math.ceil (low / step - 1e-9) * step; value <= high + step * 1e-9; value += step)
        values.push (value)
    return values
}

// The latest time of which something is known: a day may have come half way.
const lastOf = panes => Math.max (...panes.flatMap (({ layers }) => layers.map (({ candles, line, columns }) => (candles || line || columns || []).length))) - 1
let charts = 0                                           // drawn so far: each has a clip path of its own

// format: how values of a pane are written. ticks: how many lines its scale has at most. labels: [place, text] below the chart, the important
// ones first; or a function that gives them for the width of a step and of half a sign; from the times otherwise. edge: room for the scale at
// the right, 0 for none. fill: as high as its place, the panes in proportion. read (i) gives what stands above in another way:
// elements. The figure's reveal (part) shows the beginning only, for films.
function chart (settings)
{
    const legend = make ('figcaption', { class: 'legend' }), place = make ('div', { class: 'chart' }), figure = make ('figure', { class: settings.fill ? 'fill' : null }, legend, place)
    let { panes, times = [], count = times.length, labels, marks = [], read, at = lastOf (panes), edge: fixedEdge, fill } = settings
    let width, height, edge, cursor, curtain, part = 1, under = null

    const valuesOf = layer => layer.candles ? layer.candles.flatMap (bar => [bar.high, bar.low]) : layer.columns ? [0, ...layer.columns] : layer.line || [layer.level]
    const toneAt = (layer, i) => layer.tones ? layer.tones (layer.columns[i], i) : layer.tone
    function describe (i)
    {
        const parts = i == null || ! times[i] ? [] : [make ('span', {}, times[i].length == 10 ? dayText (times[i]) : times[i])]
        for (const { layers, format = fixed } of panes)
            for (const layer of layers)
                if (layer.candles && i != null)
                    parts.push (make ('span', {}, '收盘 ' + format (layer.candles[i].close)))
                else if (layer.name && layer.level == null)
                    parts.push (make ('span', { class: toneAt (layer, i) }, layer.name + (i == null ? '' : ' ' + (isNumber ((layer.line || layer.columns)[i]) ? format ((layer.line || layer.columns)[i]) : '--'))))
        return parts
    }
    const tell = () => renew (legend, ...(read || describe) (under ?? (part < 1 ? Math.floor (part * lastOf (panes)) : at)))

    function timeLabels (plain)
    {
        const isLong = count > 200 && times[0].length == 10          // days of different years
        const number = Math.max (1, Math.min (count - 1, times[0]?.length == 5 ? 4 : Math.floor (plain / 90)))
        return times.length < 2 ? [] : [number, 0, ...Array.from ({ length: number - 1 }, (_, i) => i + 1)].map (part => Math.round (part * (count - 1) / number)).map (i => [i, isLong ? times[i].slice (0, 7) : times[i].slice (-5)])
    }

    function paint()
    {
        const letter = parseFloat (getComputedStyle (place).fontSize) / 2
        const below = labels || times.length ? 6 + 2 * letter : 2, above = marks.length ? 18 : 6, gap = 14
        const wanted = panes.reduce ((sum, pane) => sum + pane.height, 0), room = height - below - above - gap * (panes.length - 1), scale = fill && room > 0 ? room / wanted : 1
        const scales = panes.map (({ layers, format = fixed, axis = format == amount ? shortAmount : format, ticks = 4, height: wantedHeight }) =>
        {
            const values = layers.flatMap (valuesOf).filter (isNumber), least = Math.min (...values), most = Math.max (...values)
            const tall = wantedHeight * scale, fitting = Math.max (1, Math.min (Math.max (ticks, Math.floor (tall / 60)), Math.floor (tall / (2 * letter + 4))))
            const marksOf = number => most > least ? roundValues (least, most, number).filter (value => value || ticks >= 4) : [], marks = marksOf (fitting)        // bars stand on 0
            return { axis, least, most, marks: marks.length ? marks : marksOf (5 * fitting).slice (-1) }       // where 0 is the only round value, the highest of finer ones
        })
        edge = fixedEdge ?? 8 + letter * 1.15 * Math.max (...scales.flatMap (({ axis, marks }) => marks.map (value => axis (value).replace (/[^ -~]/g, '00').length)), 4)
        const plain = width - edge, step = plain / count, x = i => (i + 0.5) * step, parts = []
        const name = 'curtain' + charts++, data = draw ('g', { 'clip-path': `url(#${name})` })
        const text = (words, left, bottom, anchor = 'start', kind = '') => parts.push (draw ('text', { x: left, y: bottom, 'text-anchor': anchor, class: kind }, words))
        let top = above
        for (const [i, pane] of panes.entries())
        {
            const { axis, least, most, marks: values } = scales[i], paneHeight = pane.height * scale, start = top
            const y = value => start + (most > least ? (most - value) / (most - least) : 0.5) * paneHeight
            for (const value of edge ? values : [])
            {
                parts.push (draw ('path', { class: 'grid', d: `M0,${Math.round (y (value)) + 0.5}H${plain}` }))
                text (axis (value), plain + 4, y (value) + 4)
            }
            for (const layer of pane.layers)
                paintLayer (layer, x, y, step, plain, data)
            top += paneHeight + gap
        }
        const bottom = top - gap
        for (const mark of marks)
        {
            const left = x (mark.at), room = mark.text.length * 6.5
            parts.unshift (draw ('path', { class: 'mark', d: `M${left},16V${bottom}` }))
            text (mark.text, left, 12, left < room ? 'start' : left > plain - room ? 'end' : 'middle', 'strong')
        }
        const taken = []                                 // labels give way to those before them
        for (const [i, label] of labels?.call ? labels (step, letter) : labels || timeLabels (plain))
        {
            const half = [...label].reduce ((sum, sign) => sum + letter * (sign > '~' ? 1 : 0.57), 4), middle = Math.max (half, Math.min (plain + 4 - half, x (i)))           // not below the scale
            if (taken.every (([other, room]) => Math.abs (middle - other) > room + half))
            {
                taken.push ([middle, half])
                text (label, middle, bottom + 2 + 2 * letter, 'middle')
            }
        }
        cursor = draw ('path', { class: 'cursor' })
        curtain = draw ('rect', { width: revealed(), height: bottom + below })
        const picture = draw ('svg', { width, height: bottom + below }, draw ('clipPath', { id: name }, curtain), ...parts, data, cursor)
        const point = () => cursor.setAttribute ('d', under == null ? '' : `M${x (under)},${above - 4}V${bottom}`)
        picture.onmousemove = event => { under = Math.max (0, Math.min (lastOf (panes), Math.floor (event.offsetX / step))); point(); tell() }
        picture.onmouseleave = () => { under = null; point(); tell() }
        point()
        place.replaceChildren (picture)
    }

    new ResizeObserver (([{ contentRect }]) =>
    {
        const isNew = Math.floor (contentRect.width) != width || fill && Math.floor (contentRect.height) != height
        width = Math.floor (contentRect.width)
        height = Math.floor (contentRect.height)
        if (isNew && width && (! fill || height))
            requestAnimationFrame (paint)
    }).observe (place)
    tell()
    const revealed = () => part < 1 ? part * (lastOf (panes) + 1) / count * (width - edge) : width
    figure.reveal = newPart =>
    {
        part = newPart
        curtain?.setAttribute ('width', revealed())
        tell()
    }

    // For renew(): new figures come into the same picture.
    figure.drawnFrom = JSON.stringify (settings)
    figure.settings = settings
    figure.takeOver = other =>
    {
        ({ panes, times = [], count = times.length, labels, marks = [], read, at = lastOf (panes), edge: fixedEdge, fill } = figure.settings = other.settings)
        figure.drawnFrom = other.drawnFrom
        under = under == null ? null : Math.min (under, count - 1)
        width && (! fill || height) && paint()
        tell()
    }
    return figure
}

function paintLayer ({ candles, line, columns, level, tones = () => '', tone = '', name, area, lower }, x, y, step, plain, data)
{
    const bodies = (list, isOf) => list.map (({ open, high, low, close }, i) =>
    {
        const half = Math.max (0.5, step * 0.35)
        return isOf (close >= open) ? `M${x (i)},${y (high)}V${y (Math.max (open, close))}M${x (i)},${y (low)}V${y (Math.min (open, close))}M${x (i) - half},${y (open)}H${x (i) + half}V${y (close)}H${x (i) - half}Z` : ''
    }).join ('')
    if (candles)
        data.append (draw ('path', { class: 'rising', d: bodies (candles, rises => rises) }), draw ('path', { class: 'sinking', d: bodies (candles, rises => ! rises) }))
    else if (columns)
        for (const kind of new Set (columns.map (tones)))
            data.append (draw ('path', { class: 'columns ' + kind, 'stroke-width': Math.max (1, step * 0.7), d: columns.map ((value, i) => isNumber (value) && tones (value, i) == kind ? `M${x (i)},${y (0)}V${y (value)}` : '').join ('') }))
    else if (line)
    {
        const points = line.map ((value, i) => isNumber (value) ? `${x (i).toFixed (1)},${y (value).toFixed (1)}` : '').filter (point => point), path = 'M' + points.join ('L')
        if (area && points.length)
            data.append (draw ('path', { class: 'area ' + tone, d: `${path}V${y (Math.min (...line.filter (isNumber)))}H${points[0].split (',')[0]}Z` }))
        if (points.length)
            data.append (draw ('path', { class: 'line ' + tone, d: path }))
    }
    else
    {
        data.append (draw ('path', { class: 'level ' + tone, d: `M0,${y (level)}H${plain}` }))
        name && data.append (draw ('text', { x: 2, y: y (level) + (lower || y (level) < 18 ? 13 : -3), class: 'over ' + tone }, name))
    }
}

//----------------------------------------------------------------------------------------------------------------------
// What may stand below day bars: its name, and the colours of its columns. Without them it is a line.
const belowBars = { volume: ['成交量（手）', volumeTone], net: ['主力净额', () => toneOf], margin: ['融资净买', () => toneOf], balance: ['融资余额'], held: ['北向持股'] }

// Day bars with averages, and below them one of those above. latest: how many are shown; the averages need some before. signal: the day that is
// marked, with `before` bars ahead of it.
function dayChart ({ bars, code }, { averages = [5, 20], below = 'volume', latest = bars.length, signal, before = 40, levels = [], note = '信号日', height = 150, fill } = {})
{
    const day = bars.findIndex (bar => bar.date == signal), first = Math.max (0, signal ? day - before : bars.length - latest), shown = bars.slice (first), lines = { 5: 'line1', 10: 'line2', 20: 'line3', 60: 'line4' }
    const closes = bars.map (bar => bar.close), [name, tones] = belowBars[below], values = shown.map (bar => bar[below])
    return chart ({ times: shown.map (bar => bar.date), fill, at: signal ? day - first : undefined, marks: signal ? [{ at: day - first, text: note }] : [],
        panes: [{ height, format: value => priceText (value, code), layers: [{ candles: shown }, ...averages.map (days => ({ name: 'MA' + days, tone: lines[days], line: average (closes, days).slice (first) })), ...levels] },
                { height: height * 0.3, ticks: 2, format: amount, layers: [tones ? { name, columns: values, tones: tones (shown) } : { name, line: values, tone: 'link' }] }] })
}

// Lines over the same days, of which only the ends are named. The first one has its area filled.
function lineChart ({ lines, from, to, decimals = 2 }, settings)
{
    const count = lines[0].values.length
    return chart ({ count, labels: [[count - 1, to], [0, from]], ...settings,
                    panes: [{ height: 130, format: value => fixed (value, decimals), layers: lines.map (({ name, values }, i) => ({ name, line: values, tone: i ? 'line' + (i + 2) : 'link', area: ! i })) }] })
}

// How many out of all ended in which range of percent: steps from `first` on, each as wide. counts has one more at both ends, for what lies beyond.
function distribution (counts, { first, width, of = '', height = 80, unit = '只', fill, edge = 0 })
{
    const last = first + (counts.length - 2) * width, middle = (counts.length - 1) / 2, edgeOf = i => first + (i - 1) * width
    const nameOf = i => i == 0 ? `跌${-first}%以上` : i == counts.length - 1 ? `涨${last}%以上` : i == middle ? `涨跌${width / 2}%以内` : edgeOf (i) >= 0 ? `涨${edgeOf (i)}%至${edgeOf (i) + width}%` : `跌${-edgeOf (i) - width}%至${-edgeOf (i)}%`
    const edges = counts.slice (1).map ((_, i) => [i + 0.5, first + i * width + '%']), gaps = edges.length - 1, longest = Math.max (...edges.map (([, text]) => text.length))
    function labels (step, letter)                       // all, or every second, third ... so that they stand evenly
    {
        const apart = [1, 2, 3, 4].find (number => gaps % number == 0 && number * step > 1.14 * letter * longest + 8) || gaps
        return edges.filter ((_, i) => i % apart == 0)
    }
    return chart ({ count: counts.length, edge, at: null, fill, labels,
                    panes: [{ height, format: String, layers: [{ columns: counts, tones: (_, i) => i < middle ? 'down' : i > middle ? 'up' : '' }] }],
                    read: i => [make ('span', {}, i == null ? of : nameOf (i) + '：' + counts[i] + unit)] })
}

//----------------------------------------------------------------------------------------------------------------------
// A drawing for a cell: lines and bars over one scale, as wide as their place. Each has `values` and a `colour` of the skin, or a `tone`: above 0
// it rises. Bars without either go by their own signs. level: a dashed line; length: how many values a full one has.
function spark (series, { level, length = Math.max (...series.map (each => each.values.length)) } = {})
{
    const all = series.flatMap (each => each.bars ? [0, ...each.values] : each.values).concat (level ?? []), low = Math.min (...all), range = Math.max (...all) - low || 1
    const x = i => fixed ((i + 0.5) / length * 100, 2), y = value => fixed (97 - (value - low) / range * 94, 2)
    const drawing = draw ('svg', { class: 'spark', viewBox: '0 0 100 100', preserveAspectRatio: 'none' }), add = (d, style) => drawing.append (draw ('path', { d, style }))
    if (level != null)
        add (`M0 ${y (level)}H100`, 'stroke: var(--faint); stroke-dasharray: 2 3')
    for (const { values, colour, tone, bars, filled, marked } of series.filter (each => each.values.length))
    {
        const paint = sign => `var(${colour || '--' + toneOf (tone ?? sign)})`, line = 'M' + values.map ((value, i) => x (i) + ' ' + y (value)).join ('L')
        if (bars)
            for (const sign of [1, -1])
                add (values.map ((value, i) => value * sign > 0 ? `M${x (i - 0.35)} ${y (0)}V${y (value)}H${x (i + 0.35)}V${y (0)}Z` : '').join (''), `fill: ${paint (sign)}; stroke: none`)
        else
            add (line, 'stroke: ' + paint (0))
        if (filled)
            add (`${line}V${y (level ?? low)}H${x (0)}Z`, `fill: ${paint (0)}; fill-opacity: 0.15; stroke: none`)
        if (marked)                                      // its lowest point
            add (`M${x (values.indexOf (Math.min (...values)))} ${y (Math.min (...values))}h0`, 'stroke: var(--strong); stroke-width: 4; stroke-linecap: round')
    }
    return drawing
}

// Where one stands among many: each is a mark, the middle one is longer, `own` is blue. The few far ones lie at the ends.
function standing (values, own)
{
    const sorted = [...values].sort ((a, b) => a - b), at = part => sorted[Math.round (part * (sorted.length - 1))], low = at (0.05), range = at (0.95) - low || 1
    const x = value => fixed (2 + 96 * Math.min (1, Math.max (0, (value - low) / range)), 2), marks = (list, from, to) => list.map (value => `M${x (value)} ${from}V${to}`).join ('')
    return draw ('svg', { class: 'spark', viewBox: '0 0 100 100', preserveAspectRatio: 'none' }, draw ('path', { d: marks (sorted, 30, 70), style: 'stroke: var(--faint); stroke-opacity: 0.5' }),
                 draw ('path', { d: marks ([at (0.5)], 5, 95), style: 'stroke: var(--strong)' }), draw ('path', { d: marks ([own], 5, 95), style: 'stroke: var(--link); stroke-width: 5' }))
}

// How many rise, fall, and are there.
function breadth (rising, falling, count)
{
    const part = (number, tone) => make ('i', { class: tone, style: 'flex:' + number })
    return make ('div', { class: 'balance' }, make ('span', { class: 'up' }, String (rising)),
                 make ('div', { class: 'parts' }, part (rising, 'up'), part (count - rising - falling, ''), part (falling, 'down')), make ('span', { class: 'down' }, String (falling)))
}

// Values side by side as bars from a common middle, each with its name, which leads to it: [{ code, name, value, text }]. tone: a class
// of its own in place of the sign's. scale: rows that share theirs, where several lists stand side by side.
function barList (rows, scale = rows)
{
    const longest = Math.max (...scale.map (row => Math.abs (row.value))) || 1, bothWays = rows.some (row => row.value < 0) && rows.some (row => row.value > 0)
    return make ('div', { class: 'bars' + (bothWays ? ' both' : '') }, rows.map (row => make ('div', { class: 'row' }, make ('span', {}, row.code ? securityLink (row) : row.name),
        make ('div', {}, make ('i', { class: row.tone || toneOf (row.value), style: `width:${(bothWays ? 50 : 100) * Math.abs (row.value) / longest}%` })), make ('span', { class: row.tone ? 'strong' : toneOf (row.value) }, row.text))))
}

// Sectors or shares as tiles: as large as their trade (`size`), in the colour of their move. strong: the change in percent that has the full colour.
function heatMap (tiles, strong = 4)
{
    const place = make ('div', { class: 'heat' })
    let width, height
    function lay()
    {
        const sorted = place.tiles.filter (tile => tile.size > 0).sort ((a, b) => b.size - a.size), nodes = [], unit = width * height / sorted.reduce ((sum, tile) => sum + tile.size, 0)
        let left = 0, top = 0, plainWidth = width, plainHeight = height, rest = sorted
        while (rest.length && plainWidth > 1 && plainHeight > 1)
        {
            // As many as stay closest to squares fill a column or a row.
            const side = Math.min (plainWidth, plainHeight), worst = count =>
            {
                const sum = rest.slice (0, count).reduce ((total, tile) => total + tile.size, 0) * unit, depth = sum / side
                return Math.max (...[rest[0], rest[count - 1]].map (tile => { const length = tile.size * unit / depth; return Math.max (length / depth, depth / length) }))
            }
            let count = 1
            while (count < rest.length && worst (count + 1) <= worst (count))
                ++count
            const row = rest.slice (0, count), depth = row.reduce ((total, tile) => total + tile.size, 0) * unit / side
            let along = 0
            for (const tile of row)
            {
                const length = tile.size * unit / depth, [x, y, w, h] = plainWidth >= plainHeight ? [left, top + along, depth, length] : [left + along, top, length, depth]
                const part = Math.round (Math.min (1, Math.abs (tile.change) / strong) * 75 + (tile.change ? 15 : 0))
                const lines = tile.name.length < 3 || w > 13 * tile.name.length + 2 ? 1 : 2, wide = Math.ceil (tile.name.length / lines) * 13 + 1, named = w > wide + 1 && h > 18 * lines + 2    // a long name takes two lines
                nodes.push (make ('a', { onclick: opens (() => openSecurity (tile.code, sorted.map (each => each.code))), title: `${tile.name} ${percent (tile.change)}`,
                                         style: `left:${x}px; top:${y}px; width:${w - 1}px; height:${h - 1}px; background: color-mix(in srgb, var(--${toneOf (tile.change)}) ${tile.change ? part : 0}%, var(--raised))` },
                                  named ? make ('b', { style: `width: ${wide}px` }, tile.name) : null, named && w > 48 && h > 18 * lines + 20 ? make ('span', {}, percent (tile.change)) : null))
                along += length
            }
            plainWidth >= plainHeight ? (left += depth, plainWidth -= depth) : (top += depth, plainHeight -= depth)
            rest = rest.slice (count)
        }
        renew (place, ...nodes)
    }
    const set = list => { place.tiles = list; place.drawnFrom = JSON.stringify (list) }
    set (tiles)
    place.takeOver = other => { set (other.tiles); width && lay() }
    new ResizeObserver (([{ contentRect }]) =>
    {
        ({ width, height } = contentRect)
        requestAnimationFrame (lay)
    }).observe (place)
    return place
}
