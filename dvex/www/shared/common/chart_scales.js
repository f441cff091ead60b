// Where times and values stand in a chart, and what is written beside them.

const isNumber = value => value != null && Number.isFinite (value)

// Times stand side by side, each in the middle of its step.
class TimeScale
{
    constructor (count, width)
    {
        this.count = count
        this.width = width
        this.step = width / count
    }

    x (i)
    {
        return (i + 0.5) * this.step
    }

    indexAt (x)
    {
        return Math.max (0, Math.min (this.count - 1, Math.floor (x / this.step)))
    }
}

// The values of a pane, from the least at its bottom to the most at its top. `ticks` are those that have a line and a text; letter: half as high
// as a text.
class ValueScale
{
    constructor ({ layers, format = fixed, axis = format == amount ? shortAmount : format, ticks = 4 }, top, height, letter)
    {
        const values = layers.flatMap (layerValues).filter (isNumber)
        this.top = top
        this.height = height
        this.least = Math.min (...values)
        this.most = Math.max (...values)
        this.ticks = this.findTicks (ticks, letter).map (value => ({ value, text: axis (value) }))
    }

    findTicks (ticks, letter)
    {
        if (! (this.most > this.least))
            return []
        const wanted = Math.max (ticks, Math.floor (this.height / 60))
        const fitting = Math.max (1, Math.min (wanted, Math.floor (this.height / (2 * letter + 4))))
        const round = most => roundValues (this.least, this.most, most)
            .filter (value => value || ticks >= 4)       // bars stand on 0
        const found = round (fitting)
        return found.length ? found : round (5 * fitting).slice (-1)                 // where 0 is the only one: the highest of finer ones
    }

    y (value)
    {
        const part = this.most > this.least ? (this.most - value) / (this.most - this.least) : 0.5
        return this.top + part * this.height
    }

    // Of the longest text beside it, in Latin signs: a Chinese one counts as two.
    textLength()
    {
        return Math.max (0, ...this.ticks.map (({ text }) => text.replace (/[^ -~]/g, '00').length))
    }
}

// What a layer of a chart has to have room for.
function layerValues ({ candles, columns, from = [0], line, level })
{
    if (candles)
        return candles.flatMap (bar => [bar.high, bar.low])
    if (columns)
        return [...from, ...columns]
    return line || [level]
}

// Round values between two others, at most so many.
function roundValues (low, high, most)
{
    const rough = (high - low) / most
    const unit = 10 ** Math.floor (Math.log10 (rough))
    const step = unit * [1, 2, 5, 10].find (factor => factor * unit >= rough * 0.999)
    const values = []
    for (let value = Math.ceil (low / step - 1e-9) * step; value <= high + step * 1e-9; value += step)
        values.push (value)
    return values
}

// An amount beside a scale: 1.5亿, 20万, 350亿.
function shortAmount (value)
{
    return amount (value, 1).replace (/\.0(?=\D|$)/, '').replace (/(\d{3})\.\d/, '$1')
}

// Days or minutes for below a chart, evenly apart: [place, text]. The last and the first are the most important ones.
function timeLabels (times, { count, width })
{
    if (times.length < 2)
        return []
    const isDays = times[0].length == 10, isMinutes = times[0].length == 5
    const gaps = Math.max (1, Math.min (count - 1, isMinutes ? 4 : Math.floor (width / 90)))
    const textOf = time => isDays && count > 200 ? time.slice (0, 7) : time.slice (-5)          // of several years: 2024-05
    const between = Array.from ({ length: gaps - 1 }, (_, i) => i + 1)
    return [gaps, 0, ...between].map (number =>
    {
        const i = Math.round (number * (count - 1) / gaps)
        return [i, textOf (times[i])]
    })
}
