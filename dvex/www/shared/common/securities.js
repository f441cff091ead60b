// Securities on a page: links to them, and their live prices.

// codes: what Page Down leads through there. Sectors and indices have no page but their chart.
function openSecurity (code, codes = [code])
{
    if (code.startsWith ('QZ'))
        client.toKPage2 (code, codes)
    else
        client.toTimePage2 (code, codes)
}

function securityLink ({ code, name }, codes)
{
    return html`<a onclick=${opens (() => openSecurity (code, codes))}>${name}</a>`
}

// The codes of the user's own shares.
function watchList()
{
    const codes = (client.getMyStocks?.() || '').split (',')
    return codes.filter (code => code && code != 'empty')
}

//----------------------------------------------------------------------------------------------------------------------
// Quotes: `tell` is called with each new one of a security, until it is left.
const quoteFollowers = new Map()                         // by code

window.getHQdata = text =>                               // the terminal calls it
{
    const quote = JSON.parse (text)
    quoteFollowers.get (quote.StockCode)?.forEach (tell => tell (quote))
}

function followQuote (code, tell)
{
    if (! quoteFollowers.has (code))
        quoteFollowers.set (code, new Set())
    quoteFollowers.get (code).add (tell)
    client.registerQuotation?.(code)
}

function leaveQuote (code, tell)
{
    const followers = quoteFollowers.get (code)
    if (followers?.delete (tell) && ! followers.size)
        client.cancelQuotation?.(code)
}

//----------------------------------------------------------------------------------------------------------------------
function showChange (element, quote)
{
    element.classList.remove ('up', 'down', 'flat')
    element.classList.add (toneOf (quote.ZhangFu))
    element.textContent = quote.ZuiXinJia ? percent (quote.ZhangFu) : ''
}

// The price of one security in large digits. Without one it is suspended, or the day's trading has yet to begin.
function livePrice (code)
{
    const last = html`<span class="big">--</span>`
    const change = html`<span></span>`
    let price = 0
    let later

    function tell (quote)
    {
        const tone = toneOf (quote.ZhangFu)
        price = quote.ZuiXinJia
        last.className = 'big ' + tone
        change.className = tone
        if (price)
        {
            const sign = quote.ZhangDie > 0 ? '+' : ''
            last.textContent = priceText (price, code)
            change.textContent = `${sign}${priceText (quote.ZhangDie, code)}　${percent (quote.ZhangFu)}`
        }
        else
        {
            change.textContent = ''
            explain()
        }
    }

    async function explain()
    {
        const { traded } = await figures ('clock')
        const isLeft = ! quoteFollowers.get (code).has (tell)
        if (price || isLeft)                             // a price has come, or nobody looks at it any more
            return
        last.textContent = traded ? '停牌' : '--'
        clearTimeout (later)
        later = setTimeout (explain, 20000)
    }

    followQuote (code, tell)
    const element = html`<div class="row live">${last}${change}</div>`
    element.drawnFrom = 'price of ' + code
    element.leave = () =>
    {
        clearTimeout (later)
        leaveQuote (code, tell)
    }
    return element
}

// A security with its present price and change, as a tile that opens it.
function ticker (code, name)
{
    const price = html`<span></span>`
    const change = html`<span></span>`

    function tell (quote)
    {
        showChange (change, quote)
        price.className = change.className
        price.textContent = quote.ZuiXinJia ? priceText (quote.ZuiXinJia, code) : ''
    }

    followQuote (code, tell)
    const link = html`<a class="ticker live" onclick=${opens (() => openSecurity (code))}>${name}${price}${change}</a>`
    link.drawnFrom = 'ticker of ' + code
    link.leave = () => leaveQuote (code, tell)
    return link
}

// Shares with their prices of the moment at which the page asked, one below the other.
function stockLinks (stocks)
{
    const codes = stocks.map (stock => stock.code)
    return stocks.map (({ code, name, last, change }) => html`
        <div class="row">
            <a style="flex:1" onclick=${opens (() => openSecurity (code, codes))}>${name}</a>
            <span>${last ? priceText (last, code) : '--'}</span>
            <span class=${toneOf (change)} style="min-width:60px; text-align:right">${percent (change)}</span>
        </div>`)
}
