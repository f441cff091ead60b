// Charts in the colours of the skin, as wide as their place.
//
//     chart ({ times: ['2024-05-09', ...],
//              panes: [{ height: 150, layers: [{ candles: bars }, { name: 'MA5', line: averages, tone: 'line1' }] },
//                      { height: 46, format: amount, layers: [{ name: '成交', columns: volumes, tones: volumeTone (bars) }] }],
//              marks: [{ at: 12, text: '信号日' }] })
//
// Panes stand one below the other, over the same times. Their layers are { candles }, { line }, { columns } or { level }: one value, dashed,
// its name above it or, if it is `lower`, below. Columns stand on 0, or each on its value in `from`. What stands above the chart names them
// with their values at the place under the mouse, else at `at`.
//
// Where a time and a value stand is in chart_scales.js, how layers look in chart_layers.js. Other files have charts for one purpose: days of a share
// and how many did how well (chart_kinds.js), pictures for cells and lists (small_pictures.js), sizes and moves (heat_map.js).
//
// Settings of a chart:
//     count     how many times there are, if they have no names
//     labels    [place, text] below the chart, the important ones first; or a function that gives them for the width of a step and of half a
//               sign; from the times otherwise
//     edge      room for the scale at the right, 0 for none
//     fill      as high as its place, the panes in proportion
//     read (i)  gives what stands above in another way: elements
// Settings of a pane:
//     format    how its values are written
//     axis      how its scale writes them, if that is shorter
//     ticks     how many lines the scale has at most
function chart (settings)
{
    return new Chart (settings).figure
}

class Chart
{
    static painted = 0                                   // so far: each picture has a clip path of its own

    width = 0
    height = 0
    pointed = null                                       // the time under the mouse: its place among all
    part = 1                                             // what the curtain leaves free, for films

    constructor (settings)
    {
        this.legend = html`<figcaption class="legend"></figcaption>`
        this.place = html`<div class="chart"></div>`
        this.figure = html`<figure class=${settings.fill && 'fill'}>${this.legend}${this.place}</figure>`
        this.figure.drawnFrom = JSON.stringify (settings)
        this.figure.takeOver = other => this.takeOver (other)
        this.figure.reveal = part => this.reveal (part)
        this.use (settings)
        this.writeLegend()
        new ResizeObserver (([{ contentRect }]) => this.resize (contentRect)).observe (this.place)
    }

    // What it shows from now on.
    use (settings)
    {
        const latest = latestTime (settings.panes)
        const { panes, times = [], count = times.length, at = latest, marks = [], labels, edge, fill, read } = settings
        Object.assign (this, { panes, times, count, latest, at, marks, labels, edge, fill, read })
        this.figure.settings = settings
    }

    // For renew(): new figures come into the same picture.
    takeOver (other)
    {
        this.use (other.settings)
        this.figure.drawnFrom = other.drawnFrom
        if (this.pointed != null)
            this.pointed = Math.min (this.pointed, this.count - 1)
        if (this.hasRoom())
            this.paint()
        this.writeLegend()
    }

    resize (room)                                        // of its place
    {
        const width = Math.floor (room.width), height = Math.floor (room.height)
        const isNew = width != this.width || this.fill && height != this.height
        this.width = width
        this.height = height
        if (isNew && this.hasRoom())
            requestAnimationFrame (() => this.paint())
    }

    hasRoom()
    {
        return this.width > 0 && (! this.fill || this.height > 0)
    }

    //------------------------------------------------------------------------------------------------------------------
    // What stands above: the names of the layers with their values at one time.
    writeLegend()
    {
        let i = this.pointed
        if (i == null)
            i = this.part < 1 ? Math.floor (this.part * this.latest) : this.at
        renew (this.legend, this.read ? this.read (i) : this.describe (i))
    }

    describe (i)                                         // null: no time, only the names
    {
        const time = i != null && this.times[i]
        return [
            time && html`<span>${time.length == 10 ? dayText (time) : time}</span>`,
            this.panes.map (({ layers, format = fixed }) => layers.map (layer => describeLayer (layer, i, format)))]
    }

    //------------------------------------------------------------------------------------------------------------------
    // Where everything stands: the panes with their scales, from `top` to `bottom`, and the times beside these scales.
    measure()
    {
        const { panes, marks, labels, times, fill } = this
        const gap = 14                                   // between two panes
        this.letter = parseFloat (getComputedStyle (this.place).fontSize) / 2         // the width of half a Chinese sign
        this.top = marks.length ? 6 + 2 * this.letter : 6
        this.below = labels || times.length ? 6 + 2 * this.letter : 2

        const wanted = sumOf (panes.map (pane => pane.height))
        const room = this.height - this.below - this.top - gap * (panes.length - 1)
        const stretch = fill && room > 0 ? room / wanted : 1
        let top = this.top
        this.scales = panes.map (pane =>
        {
            const scale = new ValueScale (pane, top, pane.height * stretch, this.letter)
            top += scale.height + gap
            return scale
        })
        this.bottom = top - gap

        const edge = this.edge ?? 8 + this.letter * 1.15 * Math.max (4, ...this.scales.map (scale => scale.textLength()))
        this.timeScale = new TimeScale (this.count, this.width - edge)
    }

    paint()
    {
        this.measure()
        const { panes, marks, scales, timeScale, bottom, letter } = this
        const height = bottom + this.below
        const clip = 'curtain' + Chart.painted++
        this.curtain = draw ('rect', { width: this.revealedWidth(), height })
        this.cursor = draw ('path', { class: 'cursor' })
        const picture = draw ('svg', { width: this.width, height },
            draw ('clipPath', { id: clip }, this.curtain),
            marks.map (mark => drawMarkLine (mark, timeScale, bottom, letter)).reverse(),       // the first one on top
            this.edge != 0 && scales.map (scale => drawScale (scale, timeScale.width)),
            marks.map (mark => drawMarkText (mark, timeScale, letter)),
            drawLabels (this.getLabels(), timeScale, bottom + 2 + 2 * letter, letter),
            draw ('g', { 'clip-path': `url(#${clip})` },
                panes.map ((pane, i) => pane.layers.map (layer => drawLayer (layer, timeScale, scales[i])))),
            this.cursor)
        picture.onmousemove = event => this.point (timeScale.indexAt (event.offsetX))
        picture.onmouseleave = () => this.point (null)
        this.place.replaceChildren (picture)
        this.moveCursor()
    }

    getLabels()
    {
        if (typeof this.labels == 'function')
            return this.labels (this.timeScale.step, this.letter)
        return this.labels || timeLabels (this.times, this.timeScale)
    }

    //------------------------------------------------------------------------------------------------------------------
    // The mouse is over one of the times, or has left (null).
    point (i)
    {
        this.pointed = i
        this.moveCursor()
        this.writeLegend()
    }

    moveCursor()
    {
        const line = this.pointed == null ? '' : `M${this.timeScale.x (this.pointed)},${this.top - 4}V${this.bottom}`
        this.cursor.setAttribute ('d', line)
    }

    // Shows the beginning only, for films: a curtain hides the rest.
    reveal (part)
    {
        this.part = part
        this.curtain?.setAttribute ('width', this.revealedWidth())
        this.writeLegend()
    }

    revealedWidth()
    {
        if (this.part >= 1)
            return this.width
        return this.part * (this.latest + 1) / this.count * this.timeScale.width
    }
}

// The latest time of which something is known: a day may have come half way.
function latestTime (panes)
{
    const lengths = panes.flatMap (({ layers }) => layers.map (({ candles, line, columns }) => (candles || line || columns || []).length))
    return Math.max (...lengths) - 1
}

// A layer's name and value above the chart, in its colour. A level has its name in the chart.
function describeLayer (layer, i, format)
{
    if (layer.candles && i != null)
        return html`<span>收盘 ${format (layer.candles[i].close)}</span>`
    if (! layer.name || layer.level != null)
        return null
    const values = layer.line || layer.columns
    const tone = layer.tones ? layer.tones (layer.columns[i], i) : layer.tone
    const text = i == null ? '' : ' ' + (isNumber (values[i]) ? format (values[i]) : '--')
    return html`<span class=${tone}>${layer.name + text}</span>`
}
