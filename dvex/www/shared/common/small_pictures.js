// Small pictures without a scale, for cells of tables and for lists.

// Lines and bars over one scale, as wide as their place. Each of the series has `values` and a `colour` of the skin, or a `tone`: above 0 it rises.
// Bars without either go by their own signs. filled: a line's area down to the level; marked: the lowest point. level: a dashed line; length: how
// many values a full one has.
function spark (series, { level, length = Math.max (...series.map (each => each.values.length)) } = {})
{
    const all = series.flatMap (({ values, bars }) => bars ? [0, ...values] : values).concat (level ?? [])
    const low = Math.min (...all), range = Math.max (...all) - low || 1
    const x = i => fixed ((i + 0.5) / length * 100, 2)
    const y = value => fixed (97 - (value - low) / range * 94, 2)
    const paths = []
    const add = (d, style) => paths.push (draw ('path', { d, style }))
    if (level != null)
        add (`M0 ${y (level)}H100`, 'stroke: var(--faint); stroke-dasharray: 2 3')
    for (const { values, colour, tone, bars, filled, marked } of series)
    {
        if (! values.length)
            continue
        const paint = sign => `var(${colour || '--' + toneOf (tone ?? sign)})`
        if (bars)
        {
            const bar = (value, i) => `M${x (i - 0.35)} ${y (0)}V${y (value)}H${x (i + 0.35)}V${y (0)}Z`
            for (const sign of [1, -1])
                add (values.map ((value, i) => value * sign > 0 ? bar (value, i) : '').join (''), `fill: ${paint (sign)}; stroke: none`)
        }
        else
        {
            const line = 'M' + values.map ((value, i) => x (i) + ' ' + y (value)).join ('L')
            add (line, 'stroke: ' + paint (0))
            if (filled)
                add (`${line}V${y (level ?? low)}H${x (0)}Z`, `fill: ${paint (0)}; fill-opacity: 0.15; stroke: none`)
        }
        if (marked)
        {
            const lowest = Math.min (...values)
            add (`M${x (values.indexOf (lowest))} ${y (lowest)}h0`, 'stroke: var(--strong); stroke-width: 4; stroke-linecap: round')
        }
    }
    return draw ('svg', { class: 'spark', viewBox: '0 0 100 100', preserveAspectRatio: 'none' }, ...paths)
}

// Where one stands among many: each is a mark, the middle one is longer, `own` is blue. The few far ones lie at the ends.
function standing (values, own)
{
    const sorted = [...values].sort ((a, b) => a - b)
    const at = part => sorted[Math.round (part * (sorted.length - 1))]
    const low = at (0.05), range = at (0.95) - low || 1
    const x = value => fixed (2 + 96 * Math.min (1, Math.max (0, (value - low) / range)), 2)
    const marks = (list, from, to) => list.map (value => `M${x (value)} ${from}V${to}`).join ('')
    return html`
        <svg class="spark" viewBox="0 0 100 100" preserveAspectRatio="none">
            <path d=${marks (sorted, 30, 70)} style="stroke: var(--faint); stroke-opacity: 0.5"></path>
            <path d=${marks ([at (0.5)], 5, 95)} style="stroke: var(--strong)"></path>
            <path d=${marks ([own], 5, 95)} style="stroke: var(--link); stroke-width: 5"></path>
        </svg>`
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
