// Securities on a page: links to them, and their live prices.

// codes: what Page Down leads through there. Sectors and indices have no page but their chart.
function openSecurity (code, codes = [code]) { code.startsWith ('QZ') ? client.toKPage2 (code, codes) : client.toTimePage2 (code, codes) }
function securityLink ({ code, name }, codes) { return make ('a', { onclick: opens (() => openSecurity (code, codes)) }, name) }

const watchList = () => (client.getMyStocks?.() || '').split (',').filter (code => code && code != 'empty')       // codes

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

function showChange (element, quote)
{
    element.classList.remove ('up', 'down', 'flat')
    element.classList.add (toneOf (quote.ZhangFu))
    element.textContent = quote.ZuiXinJia ? percent (quote.ZhangFu) : ''
}

// The price of one security in large digits, also for what goes by it. Without one it is suspended, or the day's trading has yet to begin.
function livePrice (code, follow)
{
    const last = make ('span', { class: 'big' }, '--'), change = make ('span', {}, '')
    let price = 0, later
    async function explain()
    {
        const { traded } = await figures ('clock')
        if (price || ! quoteFollowers.get (code).has (tell))         // a price has come, or nobody looks at it any more
            return
        last.textContent = traded ? '停牌' : '--'
        clearTimeout (later)
        later = setTimeout (explain, 20000)
    }
    const tell = quote =>
    {
        price = quote.ZuiXinJia
        last.className = 'big ' + toneOf (quote.ZhangFu)
        change.className = toneOf (quote.ZhangFu)
        change.textContent = price ? (quote.ZhangDie > 0 ? '+' : '') + priceText (quote.ZhangDie, code) + '　' + percent (quote.ZhangFu) : ''
        price ? last.textContent = priceText (price, code) : explain()
        price && follow && follow (price)
    }
    followQuote (code, tell)
    const element = make ('div', { class: 'row live' }, last, change)
    element.drawnFrom = 'price of ' + code
    element.leave = () => { clearTimeout (later); leaveQuote (code, tell) }
    return element
}

// A security with its present price and change, as a tile that opens it.
function ticker (code, name)
{
    const price = make ('span'), change = make ('span'), link = make ('a', { class: 'ticker live', onclick: opens (() => openSecurity (code)) }, name, price, change)
    const tell = quote =>
    {
        showChange (change, quote)
        price.className = change.className
        price.textContent = quote.ZuiXinJia ? priceText (quote.ZuiXinJia, code) : ''
    }
    followQuote (code, tell)
    link.drawnFrom = 'ticker of ' + code
    link.leave = () => leaveQuote (code, tell)
    return link
}

// Shares with their prices of the moment at which the page asked, one below the other.
function stockLinks (stocks)
{
    const codes = stocks.map (stock => stock.code)
    return stocks.map (stock => make ('div', { class: 'row' }, make ('a', { style: 'flex:1', onclick: opens (() => openSecurity (stock.code, codes)) }, stock.name),
                                      make ('span', {}, stock.last ? priceText (stock.last, stock.code) : '--'), make ('span', { class: toneOf (stock.change), style: 'min-width:60px; text-align:right' }, percent (stock.change))))
}
