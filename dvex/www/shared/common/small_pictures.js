// Small pictures without a scale, for cells of tables and for lists.

// Over 100 units of width and height, in the styles that the skin gives them: [path, style], ….
function spark (...shapes)
{
    const paths = shapes.map (([d, style]) => draw ('path', { d, style }))
    return draw ('svg', { class: 'spark', viewBox: '0 0 100 100', preserveAspectRatio: 'none' }, paths)
}

// Where values stand in it. others: there has to be room for these, too.
function sparkScale (values, others = [])
{
    const low = Math.min (...values, ...others)
    const range = Math.max (...values, ...others) - low || 1
    return {
        x: place => fixed ((place + 0.5) / values.length * 100),
        y: value => fixed (97 - (value - low) / range * 94) }
}

// A line, with its lowest point marked.
function sparkCurve (values)
{
    if (! values.length)
        return null
    const { x, y } = sparkScale (values)
    const lowest = Math.min (...values)
    const line = 'M' + values.map ((value, i) => x (i) + ' ' + y (value)).join ('L')
    const mark = `M${x (values.indexOf (lowest))} ${y (lowest)}h0`
    return spark ([line, 'stroke: var(--link)'], [mark, 'stroke: var(--strong); stroke-width: 4; stroke-linecap: round'])
}

// Bars on 0: red above it, green below.
function sparkBars (values)
{
    const { x, y } = sparkScale (values, [0])
    const bar = (value, i) => `M${x (i - 0.35)} ${y (0)}V${y (value)}H${x (i + 0.35)}V${y (0)}Z`
    const barsOf = isShown => values.map ((value, i) => isShown (value) ? bar (value, i) : '').join ('')
    return spark (
        [barsOf (value => value > 0), 'fill: var(--up); stroke: none'],
        [barsOf (value => value < 0), 'fill: var(--down); stroke: none'])
}

// Where one stands among many: each is a mark, the middle one is longer, `own` is blue. The few far ones lie at the ends.
function standing (values, own)
{
    const sorted = [...values].sort ((a, b) => a - b)
    const at = part => sorted[Math.round (part * (sorted.length - 1))]
    const low = at (0.05), range = at (0.95) - low || 1
    const x = value => fixed (2 + 96 * Math.min (1, Math.max (0, (value - low) / range)), 2)
    const marks = (list, from, to) => list.map (value => `M${x (value)} ${from}V${to}`).join ('')
    return spark (
        [marks (sorted, 30, 70), 'stroke: var(--faint); stroke-opacity: 0.5'],
        [marks ([at (0.5)], 5, 95), 'stroke: var(--strong)'],
        [marks ([own], 5, 95), 'stroke: var(--link); stroke-width: 5'])
}

// How many rise, fall, and are there.
function breadth (rising, falling, count)
{
    const part = (number, tone) => html`<i class=${tone} style="flex:${number}"></i>`
    return html`
        <div class="balance">
            <span class="up">${rising}</span>
            <div class="parts">${part (rising, 'up')}${part (count - rising - falling, '')}${part (falling, 'down')}</div>
            <span class="down">${falling}</span>
        </div>`
}

// Values side by side as bars from a common middle, each with its name, which leads to it: [{ code, name, value, text }]. tone: a class
// of its own in place of the sign's. scale: rows that share theirs, where several lists stand side by side.
function barList (rows, scale = rows)
{
    const longest = Math.max (...scale.map (row => Math.abs (row.value))) || 1
    const isBothWays = rows.some (row => row.value < 0) && rows.some (row => row.value > 0)
    const widthOf = value => (isBothWays ? 50 : 100) * Math.abs (value) / longest
    const line = row => html`
        <div class="row">
            <span>${row.code ? securityLink (row) : row.name}</span>
            <div><i class=${row.tone || toneOf (row.value)} style="width:${widthOf (row.value)}%"></i></div>
            <span class=${row.tone ? 'strong' : toneOf (row.value)}>${row.text}</span>
        </div>`
    return html`<div class="bars${isBothWays ? ' both' : ''}">${rows.map (line)}</div>`
}
