// Charts for one purpose each: the days of a share, curves over the same days, and how many did how well.

// The mean of the latest `days` values at each place; none before there are so many.
function average (values, days)
{
    return values.map ((_, i) => i + 1 < days ? null : meanOf (values.slice (i + 1 - days, i + 1)))
}

// Columns below day bars: red for a day that rose.
const volumeTone = bars => (_, i) => bars[i].close >= bars[i].open ? 'up' : 'down'

// What may stand below day bars. With `tones` it is columns in these colours, else a line.
const belowBars = {
    volume:  { name: '成交量（手）', tones: volumeTone },
    net:     { name: '主力净额', tones: () => toneOf },
    margin:  { name: '融资净买', tones: () => toneOf },
    balance: { name: '融资余额' },
    held:    { name: '北向持股' } }
const averageTones = { 5: 'line1', 10: 'line2', 20: 'line3', 60: 'line4' }

// Day bars with averages, and below them one of those above. Settings:
//     latest    how many are shown; the averages need some before
//     signal    the day that is marked with `note`, with `before` bars ahead of it
//     levels    more layers over the bars
function dayChart ({ bars, code }, settings = {})
{
    const { averages = [5, 20], below = 'volume', latest = bars.length, levels = [], height = 150, fill } = settings
    const { signal, before = 40, note = '信号日' } = settings
    const day = bars.findIndex (bar => bar.date == signal)
    const first = Math.max (0, signal ? day - before : bars.length - latest)
    const shown = bars.slice (first)
    const closes = bars.map (bar => bar.close)
    const lines = averages.map (days => ({ name: 'MA' + days, tone: averageTones[days], line: average (closes, days).slice (first) }))
    const { name, tones } = belowBars[below], values = shown.map (bar => bar[below])
    return chart ({
        times: shown.map (bar => bar.date),
        fill,
        at: signal ? day - first : undefined,
        marks: signal ? [{ at: day - first, text: note }] : [],
        panes: [
            { height, format: value => priceText (value, code), layers: [{ candles: shown }, ...lines, ...levels] },
            { height: height * 0.3, ticks: 2, format: amount,
              layers: [tones ? { name, columns: values, tones: tones (shown) } : { name, line: values, tone: 'link' }] }] })
}

// Lines over the same days, of which only the ends are named. The first one has its area filled.
function lineChart ({ lines, from, to, decimals = 2 })
{
    const count = lines[0].values.length
    const layers = lines.map (({ name, values }, i) => ({ name, line: values, tone: i ? 'line' + (i + 2) : 'link', area: ! i }))
    return chart ({
        count,
        labels: [[count - 1, to], [0, from]],
        panes: [{ height: 130, format: value => fixed (value, decimals), layers }] })
}

// How the shares of a day moved. Above it stands how many of them are in the range under the mouse, else `of`: how many are at their limits, unless
// a caller gives another text.
function breadthChart ({ steps, limitUp, limitDown }, settings)
{
    const of = limitUp == null ? '' : `涨停${limitUp}只，跌停${limitDown}只`
    return distribution (steps, { first: -9, width: 2, of, ...settings })
}

// How investments ended: changes in percent, counted in steps of 5.
function outcomeChart (changes, settings)
{
    const first = -20, width = 5
    const counts = Array (10).fill (0)
    for (const change of changes)
        ++counts[Math.max (0, Math.min (9, Math.floor ((change - first) / width) + 1))]
    return distribution (counts, { first, width, ...settings })
}

// How many out of all ended in which range of percent: steps from `first` on, each `width` wide, and at both ends one for what lies beyond.
function distribution (counts, { first, width, of = '', height = 80, unit = '只', fill, edge = 0 })
{
    const highest = counts.length - 1, middle = highest / 2
    function nameOf (i)
    {
        const from = first + (i - 1) * width, to = from + width
        if (i == 0)
            return `跌${-first}%以上`
        if (i == highest)
            return `涨${from}%以上`
        if (i == middle)
            return `涨跌${width / 2}%以内`
        return from >= 0 ? `涨${from}%至${to}%` : `跌${-to}%至${-from}%`
    }
    function toneAt (i)
    {
        if (i == middle)
            return ''
        return i < middle ? 'down' : 'up'
    }

    // The limits between the columns are named: all, or every second, third ... so that they stand evenly.
    const limits = counts.slice (1).map ((_, i) => [i + 0.5, first + i * width + '%'])
    const longest = Math.max (...limits.map (([, text]) => text.length))
    function labels (step, letter)
    {
        const gaps = limits.length - 1, needed = 1.14 * letter * longest + 8         // letters of -20% are a little wider than half a sign
        const apart = [1, 2, 3, 4].find (number => gaps % number == 0 && number * step > needed) || gaps
        return limits.filter ((_, i) => i % apart == 0)
    }
    return chart ({
        count: counts.length,
        edge,
        at: null,
        fill,
        labels,
        read: i => html`<span>${i == null ? of : `${nameOf (i)}：${counts[i]}${unit}`}</span>`,
        panes: [{ height, format: String, layers: [{ columns: counts, tones: (_, i) => toneAt (i) }] }] })
}
