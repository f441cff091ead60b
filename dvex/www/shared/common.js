// Shared by all pages: what the address says, figures of the server, and a few ways to show them. Texts from outside only
// ever become text.
const query = new URLSearchParams (location.search)
let style
function setStyle (name)                                 // the terminal calls it, too
{
    style = name == 'white' ? 'white' : 'black'
    document.documentElement.className = style
}
setStyle (query.get ('style'))
const client = window.qzClient || {}
const pathParts = location.pathname.split ('/').filter (part => part)

function make (tag, settings, ...children)
{
    const element = document.createElement (tag)
    for (const [name, value] of Object.entries (settings || {}))
        name == 'onclick' ? element.onclick = value : value != null && element.setAttribute (name, value)
    if (element.onclick && (tag == 'a' || tag == 'div')) // links and tiles work by Tab and Return, too
    {
        element.tabIndex = 0
        element.onkeydown = key => { if (key.key == 'Enter' && ! key.repeat) element.click() }
    }
    element.append (...children.filter (child => child != null))
    return element
}

// Opens once, also by a double click, and nothing that lies around it.
function opens (open)
{
    return click =>
    {
        click.stopPropagation()
        if (click.detail < 2)
            open()
    }
}

function show (...nodes) { document.body.append (...nodes.filter (node => node)) }
function empty (text) { return make ('div', { class: 'empty' }, text || '暂无数据') }

// Figures of the exchange. Without an answer the page says so, once for all that it lacks, and asks again after a growing pause. One that
// is blank until then says that it loads.
const lacking = new Set(), failure = make ('div', { class: 'empty' }, '数据加载失败　', make ('a', { onclick: () => location.reload() }, '重新加载'))
async function figures (name, fields)
{
    const loading = empty ('加载中'), later = setTimeout (() => document.body.innerText.trim() || show (loading), 300)
    for (let pause = 1; ; pause = Math.min (pause * 2, 15))
    {
        try
        {
            const answer = await fetch ('/figures/' + name + '?' + new URLSearchParams (fields || {}))
            if (answer.ok)
            {
                const data = await answer.json()
                lacking.delete (loading)
                lacking.size || failure.remove()
                return data
            }
        }
        catch (error) {}
        finally
        {
            clearTimeout (later)
            loading.remove()
        }
        lacking.add (loading)
        failure.isConnected || show (failure)
        await new Promise (done => setTimeout (done, pause * 1000))
    }
}

function address (path, fields) { return path + '?' + new URLSearchParams ({ ...fields, style }) }

// A page ends when a security opens. On the way back the terminal opens its panel's first page again and gives it this: the order of a
// ranking, and the article that was being read. On the way back from an article the page itself remembers it; an address that the terminal
// opens afresh may still have the memory of another user.
const left = performance.navigation.type && history.state || JSON.parse (query.get ('state')) || {}
function keep (change)
{
    history.replaceState (Object.assign (left, change), '')
    client.setStateWithBack?.(JSON.stringify (left))
}
function go (path, fields)
{
    const article = address (path, fields)
    keep ({ article })
    location.href = article
}
addEventListener ('load', () =>
{
    const { type } = performance.navigation              // 0: a new page, 1: loaded again, 2: gone back to
    if (left.article && type == 0)                       // never to another server, nor to a script
        setTimeout (() => location.href = location.protocol + '//' + location.host + '/' + left.article.slice (1))
    else if (left.article || type == 2)
        keep ({ article: null })
})

const toneOf = number => number > 0 ? 'up' : number < 0 ? 'down' : 'flat'
const fixed = (number, digits) => (number + Math.sign (number) * 10 ** (-digits - 8)).toFixed (digits)       // as the terminal rounds
function amount (number, digits = 2)
{
    const size = Math.abs (number)
    return size >= 1e12 ? fixed (number / 1e12, digits) + '万亿' : size >= 1e8 ? fixed (number / 1e8, digits) + '亿' : size >= 1e4 ? fixed (number / 1e4, digits) + '万'
         : Number.isInteger (number) ? String (number) : fixed (number, digits)
}
const priceText = (price, code) => fixed (price, code.startsWith ('SH9') ? 3 : 2)            // shares traded in dollars
const percent = number => (number >= 0.005 ? '+' : '') + fixed (number, 2).replace ('-0.00', '0.00') + '%'

function cellOf (value, kind)
{
    if (value == null || value === '')
        return make ('td', { class: kind == 'text' ? 'text' : '' }, '--')
    if (kind == 'percent') return make ('td', { class: toneOf (value) }, percent (value))
    if (kind == 'money')   return make ('td', { class: toneOf (value) }, amount (value))
    if (kind == 'price')   return make ('td', {}, fixed (value, 2))
    if (kind == 'share')   return make ('td', {}, fixed (value, 2) + '%')
    if (kind == 'number')  return make ('td', {}, amount (value))
    if (kind == 'minutes') return make ('td', { class: 'drawn' }, spark ([{ values: value.slice (1), tone: value.at (-1) - value[0], filled: true }], { level: value[0], length: 49 }))
    if (kind == 'curve')   return make ('td', { class: 'drawn' }, spark ([{ values: value, colour: '--link', marked: true }]))
    if (kind == 'flows')   return make ('td', { class: 'drawn' }, spark ([{ values: value, bars: true }]))
    if (kind == 'breadth') return make ('td', {}, breadth (...value))
    if (kind == 'stocks')  return make ('td', { class: 'text' }, make ('div', { class: 'stocks' }, ...stockLinks (value)))
    return make ('td', { class: 'text' }, String (value))
}

// What a column is sorted by: a curve by its rise, flows by their sum, breadth by the part that rises, shares by the first one.
function comparable (value, kind)
{
    return ! Array.isArray (value) ? value : ! value.length ? null : kind == 'breadth' ? value[0] / value[2] : kind == 'flows' ? value.reduce ((a, b) => a + b) : kind == 'stocks' ? value[0].change : value.at (-1) / value[0]
}

// A ranking: a click on a title sorts, one on a row opens the security or the row's article. Equal rows stay in the order chosen before.
function table (data, openArticle, order)
{
    if (! data.rows || ! data.rows.length)
        return empty()
    const columns = [{ title: '代码', kind: 'text' }, { title: '名称', kind: 'text' }, ...data.columns]
    const valueOf = (row, index) => index == 0 ? row.code : index == 1 ? row.name : comparable (row.cells[index - 2], columns[index].kind)
    const body = make ('tbody')

    const rowHeight = 26
    let drawn                                            // rows further down follow when one comes there
    function fill()
    {
        drawn = data.rows.length <= 100 ? data.rows.length : Math.ceil ((scrollY + 2 * innerHeight) / rowHeight)
        body.replaceChildren (...data.rows.slice (0, drawn).map (row =>
        {
            const line = make ('tr', { class: row.code == data.own ? 'open own' : 'open' }, make ('td', { class: 'text faint' }, row.code.slice (2)), make ('td', { class: 'text strong' }, row.name),
                               ...row.cells.map ((cell, index) => cellOf (cell, data.columns[index].kind)))
            line.onclick = opens (() => row.link ? openArticle (row) : client.toTimePage2 (row.code, [...new Set (data.rows.map (other => other.code))]))
            return line
        }), make ('tr', { style: `height: ${Math.max (0, data.rows.length - drawn) * rowHeight}px` }))
    }
    onscroll = () => drawn < data.rows.length && drawn * rowHeight < scrollY + 1.5 * innerHeight && fill()
    function sort()
    {
        const latest = order.at (-1)
        titles.forEach ((title, i) => title.textContent = columns[i].title + (latest?.column != i ? '' : latest.descending ? '↓' : '↑'))
        for (const { column, descending } of order)
            data.rows.sort ((a, b) =>
            {
                const x = valueOf (a, column), y = valueOf (b, column)
                const sign = x == null ? 1 : y == null ? -1 : x < y ? -1 : x > y ? 1 : 0
                return x == null || y == null ? sign : descending ? -sign : sign
            })
        fill()
    }
    function choose (column)
    {
        const latest = order.at (-1), descending = latest?.column == column ? ! latest.descending : columns[column].kind != 'text'
        order.splice (0, order.length, ...order.filter (each => each.column != column), { column, descending })
        sort()
        keep ({ order })
    }
    const titles = columns.map ((column, index) => make ('th', { class: 'sortable ' + (['text', 'stocks'].includes (column.kind) ? 'text' : column.kind), onclick: () => choose (index) }))
    sort()
    return make ('table', {}, make ('thead', {}, make ('tr', {}, ...titles)), body)
}

// The same while it is open: what is newer takes its place, in the order that the reader chose.
function ranking (kind, firstOrder = [])
{
    const order = left.order = left.order || firstOrder, place = make ('div')
    show (place)
    follow ('rank', { kind }, data =>
        place.replaceChildren (data.note ? make ('p', { class: 'faint' }, data.note) : '', table (data, row => go ('/info_detail/2', { url: row.link }), order)))
}

function articleList (articles, open)
{
    if (! articles.length)
        return empty ('暂无文章')
    return make ('ul', { class: 'list' }, ...articles.map (article => make ('li', {},
        make ('span', { class: 'faint' }, article.time.slice (5)),
        article.code.startsWith ('QZ') ? null : make ('a', { onclick: opens (() => client.toTimePage (article.code)) }, article.name),
        make ('a', { class: 'title', onclick: () => open (article) }, article.title),
        make ('span', { class: 'faint' }, article.source))))
}

// Lists grow as they are read: each time their end comes into sight. That also brings back the place of a reader who returns.
// Who is at their beginning sees what is new.
async function endlessArticles (fields, open, listOf = articleList)
{
    const size = 50, lists = make ('div'), end = make ('div', { class: 'empty' }, '加载中')
    const watcher = new IntersectionObserver (([seen]) => seen.isIntersecting && next())
    let place = 0, newest, last                          // each part begins with the last article of the one before
    const read = first => figures ('articles', { ...fields, first, count: size })
    function add (part)
    {
        const known = part.list.findIndex (article => article.id == last?.id) + 1
        const more = known || ! last ? part.list.slice (known) : part.list.filter (article => article.time < last.time)      // newer ones have moved it further down
        if (! last)
            newest = part.list[0]?.id
        if (more.length || ! last)
            lists.append (listOf (more, open))
        last = more.at (-1) || last
        place += size - 1
        end.hidden = place + 1 >= part.total
        watcher.observe (end)                            // tells at once when it is in sight already
    }
    async function next()
    {
        watcher.disconnect()
        const first = newest, part = await read (place)
        if (first == newest)                             // else the list has begun anew meanwhile
            add (part)
    }
    async function renew()
    {
        const part = scrollY ? null : await read (0)
        if (part && ! scrollY && part.list[0]?.id != newest)
        {
            watcher.disconnect()
            lists.replaceChildren()
            place = 0
            last = null
            add (part)
        }
        setTimeout (renew, 20000)
    }
    show (make ('div', { class: 'articles' }, lists, end))
    await next()
    setTimeout (renew, 20000)
}

// Calls back with each new quote of a security, until it is left.
const quoteFollowers = new Map()
window.getHQdata = text =>
{
    const quote = JSON.parse (text)
    quoteFollowers.get (quote.StockCode)?.forEach (tell => tell (quote))
}
function followQuote (code, tell)
{
    quoteFollowers.set (code, (quoteFollowers.get (code) || new Set()).add (tell))
    client.registerQuotation?.(code)
}
function leaveQuote (code, tell)
{
    const followers = quoteFollowers.get (code)
    if (followers?.delete (tell) && ! followers.size)
        client.cancelQuotation?.(code)
}

// The price of one security, live, also for what goes by it. Without one it is suspended, or the day's trading has yet to begin.
function livePrice (code, follow)
{
    const last = make ('span', { class: 'big' }, '--'), change = make ('span', {}, '')
    let price = 0, later
    async function explain()
    {
        const { traded } = await figures ('clock')
        if (price)
            return
        last.textContent = traded ? '停牌' : '--'
        clearTimeout (later)
        later = setTimeout (explain, 20000)
    }
    followQuote (code, quote =>
    {
        price = quote.ZuiXinJia
        last.className = 'big ' + toneOf (quote.ZhangDie)
        change.className = toneOf (quote.ZhangDie)
        change.textContent = price ? (quote.ZhangDie > 0 ? '+' : '') + priceText (quote.ZhangDie, code) + '　' + percent (quote.ZhangFu) : ''
        price ? last.textContent = priceText (price, code) : explain()
        price && follow && follow (price)
    })
    return make ('div', { class: 'row' }, last, change)
}

function stockLinks (stocks)
{
    const codes = stocks.map (stock => stock.code)
    return stocks.map (stock => make ('div', { class: 'row' }, make ('a', { style: 'flex:1', onclick: opens (() => client.toTimePage2 (stock.code, codes)) }, stock.name),
                                      make ('span', {}, stock.last ? priceText (stock.last, stock.code) : '--'), make ('span', { class: toneOf (stock.change), style: 'min-width:60px; text-align:right' }, percent (stock.change))))
}

// Draws figures, and again when they have changed.
async function follow (name, fields, draw, seconds = 10)
{
    for (let shown; ; await new Promise (done => setTimeout (done, seconds * 1000)))
    {
        const data = await figures (name, fields), text = JSON.stringify (data)
        if (text != shown)
            draw (data)
        shown = text
    }
}

// Like make(), for what is drawn.
function draw (tag, settings, ...children)
{
    const shape = document.createElementNS ('http://www.w3.org/2000/svg', tag)
    for (const [name, value] of Object.entries (settings))
        shape.setAttribute (name, value)
    shape.append (...children)
    return shape
}

// Lines and bars over one scale, as wide as their place. Each has `values` and a `colour` of the skin, or a `tone`: above 0 it rises. Bars
// without either go by their own signs. level: a dashed line; length: how many values a full chart has.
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

// How many rise, fall, and are there.
function breadth (rising, falling, count)
{
    const part = (number, tone) => make ('i', { class: tone, style: 'flex:' + number })
    return make ('div', { class: 'balance' }, make ('span', { class: 'up' }, String (rising)),
                 make ('div', { class: 'parts' }, part (rising, 'up'), part (count - rising - falling, ''), part (falling, 'down')), make ('span', { class: 'down' }, String (falling)))
}
