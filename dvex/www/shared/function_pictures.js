// The pictures that show the program's functions, each with figures of today. functions.js says which one a function
// has, and what it is `of`: the function itself if nothing is named there.
const latestSummary = async () => tradedDay (await figures ('summary'))

// The beginning of a ranking, without the columns that need more room than there is.
function firstRows ({ columns, rows })
{
    const fits = (_, i) => i < 6 && columns[i].kind != 'stocks'
    const shown = rows.slice (0, 10).map (row => ({ ...row, cells: row.cells.filter (fits) }))
    return html`<div style="overflow: hidden">${table ({ columns: columns.filter (fits), rows: shown })}</div>`
}

const functionPictures = {
    // A chart of a share with an indicator, or with several: names separated by commas
    indicator: async names =>
    {
        const { share } = await figures ('history')
        const days = 90
        return picture (indicatorChart (share, names.split (','), days), `${share.name}，最近${days}个交易日。`)
    },

    hours: async () =>
    {
        const { hours, share } = await figures ('history')
        const closes = closesOf (hours)
        const layers = [
            { candles: hours },
            line ('快线', exponentialAverage (closes, 12), 'line2'),
            line ('慢线', exponentialAverage (closes, 26), 'line3')]
        const drawing = chart ({ times: hours.map (hour => hour.time), panes: [{ height: 230, layers }] })
        return picture (drawing, `${share.name}，最近${hours.length}根小时线。`)
    },

    // of: 'price', or 'net' for what large, medium and small orders bought
    minutes: async of =>
    {
        const { minutes, name, code, day, previousClose } = await figures ('minutes')
        const prices = {
            height: 170,
            format: value => priceText (value, code),
            layers: [
                line ('价格', minutes.map (minute => minute.price), 'line5'),
                line ('均价', minutes.map (minute => minute.line), 'line2'),
                { level: previousClose, name: '昨收' }] }
        const volumes = {
            height: 70,
            ticks: 3,
            format: amount,
            layers: [{ name: '成交量', columns: minutes.map (minute => minute.volume) }] }
        const flows = {
            height: 110,
            ticks: 3,
            format: amount,
            layers: [
                line ('大单净额', minutes.map (minute => minute.net), 'line5'),
                line ('中单净额', minutes.map (minute => minute.medium), 'line3'),
                line ('小单净额', minutes.map (minute => minute.small), 'line2')] }
        const times = minutes.map (minute => minute.time)
        const drawing = chart ({ times, panes: [prices, of == 'net' ? flows : volumes] })
        return picture (drawing, `${name}，${dayText (day)}。`)
    },

    // What became of the shares that a signal had found
    record: async signals =>
    {
        const record = await figures ('record', { signals })
        if (! record.changes.length)
            return html`<p>最近一个月没有入选的股票。</p>`
        return html`
            <p>${dayText (record.first)}到${dayText (record.last)}入选的股票，20个交易日后：</p>
            ${recordFacts (record)}
            ${outcomes (record, 150)}
            <p>${verdict (record.better)}</p>`
    },

    rank: async kind =>
    {
        const data = await figures ('rank', { kind })
        if (['hot', 'theme'].includes (kind))            // the strongest first
            data.rows.sort ((a, b) => b.cells[0] - a.cells[0])
        return html`
            ${firstRows (data)}
            ${data.rows.length > 10 && html`<p class="faint">共${data.rows.length}行，这里是前10行。</p>`}`
    },

    day: async () =>
    {
        const { now } = await figures ('clock')
        const events = await figures ('day', { date: now.slice (0, 10) })
        return html`<p>今天，${dayText (now)}：</p>${firstRows (events)}`
    },

    articles: async kind =>
    {
        const { list } = await figures ('articles', { kind, count: 10 })
        return articleList (list)
    },

    money: async () =>
    {
        const { money } = await latestSummary()
        const sectors = [...money.best.slice (0, 5), ...money.worst.slice (0, 5).reverse()]
        return barList (sectors.map (sector => ({ ...sector, value: sector.net, text: signed (sector.net) })))
    },

    heat: async () =>
    {
        const { tiles } = await latestSummary()
        return html`<div style="height: 360px">${heatMap (tiles, 3)}</div>`
    },

    index: async () =>
    {
        const { indices, breadth } = await latestSummary()
        return html`
            <div style="display: flex; height: 220px">${indexChart (indices[0])}</div>
            ${breadthChart (breadth)}`
    },

    // The industries that rose and fell most in five days
    week: async () =>
    {
        const { rows } = await figures ('industries')
        const moves = rows.map (({ code, name, changes }) =>
        {
            const value = compounded (changes.slice (-5))
            return { code, name, value, text: percent (value) }
        })
        moves.sort ((a, b) => b.value - a.value)
        return barList ([...moves.slice (0, 6), ...moves.slice (-6)])
    },

    // How much of one's money the program would have in shares
    weights: async () =>
    {
        const { weights } = await figures ('advice')
        const parts = { name: '参考仓位', columns: weights.map (day => 10 * day.tenths), tones: () => 'link' }
        const pane = { height: 220, format: value => fixed (value, 0) + '%', layers: [parts] }
        return picture (chart ({ times: weights.map (day => day.date), panes: [pane] }), '最近60个交易日。')
    },

    northbound: async () =>
    {
        const { times, shanghai, shenzhen } = await figures ('advice')
        if (! times.length)
            return html`<p>今天还没有开始交易。</p>`
        const layers = [line ('沪股通净买入', shanghai), line ('深股通净买入', shenzhen, 'line3'), { level: 0 }]
        return picture (chart ({ times, panes: [{ height: 230, format: amount, layers }] }), '今天到现在。')
    },

    holdings: async () =>
    {
        const { rows } = await figures ('holdings')
        const bars = rows.map (row => ({ ...row, value: row.part, text: fixed (row.part) + '%', tone: 'link' }))
        return html`<p>公募基金持有比例最高的股票：</p>${barList (bars)}`
    },

    buyers: async () =>
    {
        const { share, buyers } = await figures ('history')
        const groups = {                                 // bits of `flags`
            1: '公募', 2: '私募', 4: 'QFII', 8: '社保', 16: '保险', 32: '北向', 64: '龙虎榜席位', 128: '主力', 256: '高管', 512: '融资' }
        const namesOf = flags => Object.keys (groups).filter (bit => flags & bit).map (bit => groups[bit]).join ('、')
        const row = ({ date, flags }) => html`
            <tr>
                <td class="text faint">${dayText (date)}</td>
                <td class="text">${namesOf (flags)}</td>
            </tr>`
        return html`
            <p>${share.name}最近有谁买入：</p>
            <table><tbody>${buyers.slice (-10).reverse().map (row)}</tbody></table>`
    },

    // The income and profit of each year, those expected at the end; of: 'growth' for how much they grew
    years: async of =>
    {
        const { years, share } = await figures ('history')
        const bar = (year, before, field) =>
        {
            const name = year.year + (year.expected ? '预期' : '年')
            if (of != 'growth')
                return { name, value: year[field], text: amount (year[field]), tone: year.expected ? 'link' : 'faint' }
            if (year[field] <= 0 || before[field] <= 0)      // nothing grows out of a loss, or into one
                return { name, value: 0, text: '--' }
            const growth = 100 * (year[field] / before[field] - 1)
            return { name, value: growth, text: percent (growth) }
        }
        const bars = field => barList (years.slice (1).map ((year, i) => bar (year, years[i], field)))
        const kind = of == 'growth' ? '同比' : ''
        return html`
            <p>${share.name}的营业收入${kind}：</p>
            ${bars ('income')}
            <p>${share.name}的净利润${kind}：</p>
            ${bars ('profit')}`
    },

    lessons: async () => lessonCards(),

    // A place in a picture of the program
    screen: async place => screen ('/help/share.png', place) }
