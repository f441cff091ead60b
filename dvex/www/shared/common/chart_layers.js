// What a chart is painted with: shapes and texts at the places that its scales give them.

// A shape. A chart has many of them: this is quicker than html.
function draw (tag, settings, ...children)
{
    const shape = document.createElementNS ('http://www.w3.org/2000/svg', tag)
    for (const [name, value] of Object.entries (settings))
        shape.setAttribute (name, value)
    shape.append (...childrenOf (children))
    return shape
}

function drawText (text, x, y, anchor = 'start', kind = '')
{
    return draw ('text', { x, y, 'text-anchor': anchor, class: kind }, text)
}

//----------------------------------------------------------------------------------------------------------------------
// The layers of a pane
function drawLayer (layer, timeScale, valueScale)
{
    if (layer.candles)
        return drawCandles (layer, timeScale, valueScale)
    if (layer.columns)
        return drawColumns (layer, timeScale, valueScale)
    if (layer.line)
        return drawLine (layer, timeScale, valueScale)
    return drawLevel (layer, timeScale, valueScale)
}

function drawCandles ({ candles }, timeScale, valueScale)
{
    const half = Math.max (0.5, timeScale.step * 0.35)
    let rising = '', sinking = ''
    candles.forEach (({ open, high, low, close }, i) =>
    {
        const x = timeScale.x (i), start = valueScale.y (open), end = valueScale.y (close)
        const wicks = `M${x},${valueScale.y (high)}V${Math.min (start, end)}M${x},${valueScale.y (low)}V${Math.max (start, end)}`
        const candle = `${wicks}M${x - half},${start}H${x + half}V${end}H${x - half}Z`
        if (close >= open)
            rising += candle
        else
            sinking += candle
    })
    return [draw ('path', { class: 'rising', d: rising }), draw ('path', { class: 'sinking', d: sinking })]
}

// One path for all columns of a colour.
function drawColumns ({ columns, from, tones = () => '' }, timeScale, valueScale)
{
    const paths = new Map()
    columns.forEach ((value, i) =>
    {
        const tone = tones (value, i), start = from ? from[i] : 0
        const isKnown = isNumber (value) && isNumber (start)
        const column = isKnown ? `M${timeScale.x (i)},${valueScale.y (start)}V${valueScale.y (value)}` : ''
        paths.set (tone, (paths.get (tone) || '') + column)
    })
    const width = Math.max (1, timeScale.step * (from ? 0.3 : 0.7))
    return [...paths].map (([tone, path]) => draw ('path', { class: 'columns ' + tone, 'stroke-width': width, d: path }))
}

function drawLine ({ line, tone = '', area }, timeScale, valueScale)
{
    const points = []
    line.forEach ((value, i) =>
    {
        if (isNumber (value))
            points.push (timeScale.x (i).toFixed (1) + ',' + valueScale.y (value).toFixed (1))
    })
    if (! points.length)
        return []
    const path = 'M' + points.join ('L'), shapes = [draw ('path', { class: 'line ' + tone, d: path })]
    if (area)
    {
        const bottom = valueScale.y (Math.min (...line.filter (isNumber))), [left] = points[0].split (',')
        shapes.unshift (draw ('path', { class: 'area ' + tone, d: `${path}V${bottom}H${left}Z` }))
    }
    return shapes
}

function drawLevel ({ level, name, tone = '', lower }, timeScale, valueScale)
{
    const y = valueScale.y (level), isNameBelow = lower || y < 18
    return [
        draw ('path', { class: 'level ' + tone, d: `M0,${y}H${timeScale.width}` }),
        name && draw ('text', { x: 2, y: y + (isNameBelow ? 13 : -3), class: 'over ' + tone }, name)]
}

//----------------------------------------------------------------------------------------------------------------------
// Around them: lines and texts of a scale, marks over all panes, labels below. `letter` is the width of half a Chinese sign.
function drawScale (valueScale, width)
{
    return valueScale.ticks.map (({ value, text }) =>
    {
        const y = valueScale.y (value)
        return [draw ('path', { class: 'grid', d: `M0,${Math.round (y) + 0.5}H${width}` }), drawText (text, width + 4, y + 4)]
    })
}

function drawMarkLine ({ at }, timeScale, bottom, letter)
{
    return draw ('path', { class: 'mark', d: `M${timeScale.x (at)},${4 + 2 * letter}V${bottom}` })
}

function drawMarkText ({ at, text }, timeScale, letter)
{
    const x = timeScale.x (at), half = text.length * (letter + 0.5)
    let anchor = 'middle'
    if (x < half)
        anchor = 'start'
    else if (x > timeScale.width - half)
        anchor = 'end'
    return drawText (text, x, 2 * letter, anchor, 'strong')
}

// Labels give way to those before them, and none stands below the scale.
function drawLabels (labels, timeScale, bottom, letter)
{
    const taken = [], texts = []
    for (const [i, label] of labels)
    {
        const half = [...label].reduce ((sum, sign) => sum + letter * (sign > '~' ? 1 : 0.57), 4)
        const middle = Math.max (half, Math.min (timeScale.width + 4 - half, timeScale.x (i)))
        if (taken.every (other => Math.abs (middle - other.middle) > other.half + half))
        {
            taken.push ({ middle, half })
            texts.push (drawText (label, middle, bottom, 'middle'))
        }
    }
    return texts
}
