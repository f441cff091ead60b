// The special indicators, computed from day bars as the program's own formulas do. Those in `overBars` give lines over
// the candles, those in `panesBelow` a pane of their own, both as chart() takes them.

//----------------------------------------------------------------------------------------------------------------------
// What the formulas are made of
const closesOf = bars => bars.map (bar => bar.close)
const netOf = bars => bars.map (bar => bar.net)          // what large orders bought, less what they sold
const total = (values, days) => values.map ((_, i) => i + 1 < days ? null : sumOf (values.slice (i + 1 - days, i + 1)))

// Each value moves by a part of the way from the former one to the new one.
function smooth (values, part)
{
    let smoothed = values[0]
    return values.map (value =>
    {
        smoothed += part * (value - smoothed)
        return smoothed
    })
}
const exponentialAverage = (values, days) => smooth (values, 2 / (days + 1))

// Where the close lies between the lowest and the highest price of the last days: 0 to 100, smoothed.
function placeInRange (bars, days)
{
    const places = bars.map ((bar, i) =>
    {
        const latest = bars.slice (Math.max (0, i + 1 - days), i + 1)
        const low = Math.min (...latest.map (each => each.low))
        const high = Math.max (...latest.map (each => each.high))
        return high > low ? 100 * (bar.close - low) / (high - low) : 50
    })
    return smooth (places, 1 / 5)
}

// The average close of the last five weeks. The present week counts with its latest day.
function weekAverage (bars)
{
    const weekOf = ({ date }) => Math.floor ((Date.parse (date) / 864e5 + 3) / 7)
    const closes = new Map()
    return bars.map (bar =>
    {
        closes.set (weekOf (bar), bar.close)
        const latest = [...closes.values()].slice (-5)
        return latest.length < 5 ? null : sumOf (latest) / 5
    })
}

//----------------------------------------------------------------------------------------------------------------------
// Parts of a chart
const line = (name, values, tone = 'link') => ({ name, line: values, tone })
const columnsBySign = (name, values) => ({ name, columns: values, tones: toneOf })
const paneBelow = (format, ...layers) => ({ height: 85, ticks: 3, format, layers })

function averageLine (bars, days)
{
    const tones = { 5: 'line1', 10: 'line2', 20: 'line3', 60: 'line4' }
    return line (days + '日均线', average (closesOf (bars), days), tones[days])
}

// Two averages, and between them the ribbon that the program's chart has: pink where the quick one is above.
function ribbon (bars, quickDays, slowDays)
{
    const quick = averageLine (bars, quickDays)
    const slow = averageLine (bars, slowDays)
    const tones = (value, i) => value >= slow.line[i] ? 'pink' : 'link'
    return [{ columns: quick.line, from: slow.line, tones }, quick, slow]
}

//----------------------------------------------------------------------------------------------------------------------
const overBars = {
    orva: bars => ribbon (bars, 5, 10),

    中期彩带: bars => ribbon (bars, 20, 60),

    操盘提醒: bars => [averageLine (bars, 20)],

    技术策略: bars => [averageLine (bars, 20), line ('周均线', weekAverage (bars))],

    波动极限: bars =>
    {
        const closes = closesOf (bars)
        const middle = average (closes, 20)
        const deviation = i =>
        {
            const squares = closes.slice (i - 19, i + 1).map (close => (close - middle[i]) ** 2)
            return Math.sqrt (sumOf (squares) / 19)
        }
        const limit = times => middle.map ((mean, i) => mean == null ? null : mean + times * deviation (i))
        return [
            line ('上极限', limit (2), 'line2'),
            line ('中线', middle, 'line3'),
            line ('下极限', limit (-2), 'line5')]
    } }

const panesBelow = {
    // What large orders buy and sell
    主力资金: bars => paneBelow (amount,
        columnsBySign ('净额', netOf (bars)),
        line ('五日均', average (netOf (bars), 5), 'line2')),

    多空资金: bars => paneBelow (amount, columnsBySign ('五日净额', total (netOf (bars), 5))),

    资金雷达: bars =>
    {
        const bought = total (netOf (bars), 20)
        return paneBelow (amount, line ('20日累计', bought), line ('均线', average (bought, 20), 'line3'))
    },

    资金博弈: bars =>
    {
        const boughtBy = size => total (bars.map (bar => bar[size]), 5)
        return paneBelow (amount,
            line ('超大单', boughtBy ('superLarge'), 'line1'),
            line ('大单', boughtBy ('large'), 'line2'),
            line ('中单', boughtBy ('medium'), 'line3'),
            line ('小单', boughtBy ('small'), 'line4'))
    },

    底部出击: bars =>
    {
        const days = total (netOf (bars).map (net => net > 0 ? 1 : 0), 5)
        const isLevel = i =>                             // the price has hardly moved in these five days
        {
            const closes = closesOf (bars.slice (Math.max (0, i - 4), i + 1))
            return Math.max (...closes) < 1.04 * Math.min (...closes)
        }
        const tones = (count, i) => count >= 4 && isLevel (i) ? 'pink' : 'link'
        return paneBelow (value => fixed (value, 0), { name: '五天里净流入的天数', columns: days, tones })
    },

    // Prices
    抄底策略: bars =>
    {
        const places = placeInRange (bars, 34)
        return paneBelow (fixed, line ('底线', places), line ('信号', smooth (places, 1 / 3), 'line3'))
    },

    周期拐点: bars =>
    {
        const places = placeInRange (bars, 21)
        const turnsUp = i => i > 1 && places[i] > places[i - 1] && places[i - 1] < places[i - 2]
        const turns = places.map ((_, i) => turnsUp (i) ? 50 : 0)
        return paneBelow (fixed, { name: '拐点', columns: turns, tones: () => 'up' }, line ('周期线', places))
    },

    多空预警: bars =>
    {
        const quick = exponentialAverage (closesOf (bars), 12)
        const slow = exponentialAverage (closesOf (bars), 26)
        const apart = quick.map ((value, i) => 100 * (value / slow[i] - 1))
        return paneBelow (fixed, columnsBySign ('多空', apart), line ('预警', exponentialAverage (apart, 9), 'line2'))
    },

    量能黄金: bars =>
    {
        const volumes = bars.map (bar => bar.volume)
        const usual = average (volumes, 20)
        const isGold = i => i > 0 && usual[i] && volumes[i] > 2 * usual[i] && bars[i].close > bars[i - 1].close
        return paneBelow (amount, { name: '成交量', columns: volumes, tones: (_, i) => isGold (i) ? 'gold' : '' })
    },

    // What the company is worth
    估值顶底: bars =>
    {
        const ratios = bars.map (bar => bar.pe)
        const sorted = ratios.filter (ratio => ratio > 0).sort ((a, b) => a - b)
        const low = sorted[0]
        const middle = sorted[Math.floor (sorted.length / 2)]
        return paneBelow (fixed,
            line ('市盈率', ratios),
            { name: '低位', level: low },
            { name: '中位', level: middle },
            { name: '高位', level: 2 * middle - low })
    },

    估值方位: bars => paneBelow (fixed,
        line ('市盈率', bars.map (bar => bar.pe)),
        line ('行业中位', bars.map (bar => bar.industryPe), 'line3')),

    // Who else buys: investors from abroad, and those who borrow
    北向净买: bars =>
    {
        const bought = bars.map (({ held, close }, i) =>
        {
            const before = i > 0 && bars[i - 1].held
            return held && before ? (held - before) * close : null
        })
        return paneBelow (amount, columnsBySign ('北向净买', bought))
    },

    北向持股: bars => paneBelow (amount, line ('北向持股', bars.map (bar => bar.held))),

    融资净买: bars => paneBelow (amount, columnsBySign ('融资净买', bars.map (bar => bar.margin))),

    融资余额: bars => paneBelow (amount, line ('融资余额', bars.map (bar => bar.balance))) }

//----------------------------------------------------------------------------------------------------------------------
// The days on which one average rises above another have a mark in the chart. (That of one day is the close.)
const crossings = {
    orva: { quick: 5, slow: 10, text: '转粉' },
    中期彩带: { quick: 20, slow: 60, text: '转粉' },
    操盘提醒: { quick: 1, slow: 20, text: '站上' } }

function crossingMarks (bars, { quick, slow, text })
{
    const quickLine = average (closesOf (bars), quick)
    const slowLine = average (closesOf (bars), slow)
    const isAbove = i => quickLine[i] >= slowLine[i]
    return bars.map ((_, at) => ({ at, text })).filter (({ at }) => at > slow && isAbove (at) && ! isAbove (at - 1))
}

// Several indicators on one chart. Of the days of the share, only the latest are `shown`: averages need those before.
function indicatorChart ({ bars, code }, names, shown)
{
    const hidden = Math.max (0, bars.length - shown)
    const latest = layer => ({
        ...layer,
        line: layer.line?.slice (hidden),
        columns: layer.columns?.slice (hidden),
        from: layer.from?.slice (hidden),
        tones: layer.tones && ((value, i) => layer.tones (value, i + hidden)) })
    const over = names.filter (name => overBars[name]).flatMap (name => overBars[name] (bars))
    const below = names.filter (name => panesBelow[name]).map (name => panesBelow[name] (bars))
    const prices = {
        height: below.length ? 160 : 240,
        format: value => priceText (value, code),
        layers: [{ candles: bars.slice (hidden) }, ...over.map (latest)] }
    const crossing = names.find (name => crossings[name])            // where several have marks, the first one's
    const marks = crossing ? crossingMarks (bars, crossings[crossing]) : []
    return chart ({
        times: bars.slice (hidden).map (bar => bar.date),
        marks: marks.map (({ at, text }) => ({ at: at - hidden, text })).filter (({ at }) => at >= 0).slice (-2),
        panes: [prices, ...below.map (pane => ({ ...pane, layers: pane.layers.map (latest) }))] })
}
