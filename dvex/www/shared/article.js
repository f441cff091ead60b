// An article with its tables and charts, wherever it is shown.

// Lines over the same days, the first one with its area filled. They fill their place, so that texts beside them keep their size.
function lineChart ({ lines, from, to, decimals })
{
    const all = lines.flatMap (line => line.values), low = Math.min (...all), high = Math.max (...all), range = high - low || 1
    const pathOf = values => values.map ((value, i) => (i ? 'L' : 'M') + (100 * i / (values.length - 1)).toFixed (2) + ' ' + (100 - 100 * (value - low) / range).toFixed (2)).join ('')
    const draw = (tag, settings) =>
    {
        const shape = document.createElementNS ('http://www.w3.org/2000/svg', tag)
        Object.entries (settings).forEach (([name, value]) => shape.setAttribute (name, value))
        return shape
    }
    const picture = draw ('svg', { viewBox: '0 0 100 100', preserveAspectRatio: 'none' })
    picture.append (draw ('path', { class: 'area', d: pathOf (lines[0].values) + 'V100H0Z' }), ...lines.map (line => draw ('path', { d: pathOf (line.values) })))
    const levels = [high, (high + low) / 2, low].map (level => make ('span', {}, fixed (level, decimals)))
    const names = lines.map (line => make ('span', {}, make ('i'), line.name + ' ' + fixed (line.values.at (-1), decimals)))
    return make ('div', { class: 'chart' }, make ('div', { class: 'names' }, ...names), make ('div', { class: 'plot' }, picture, ...levels),
                 make ('div', { class: 'ends' }, make ('span', {}, from), make ('span', {}, to)))
}

// Lists of securities open them. A single row is a strip of figures.
function exhibit (data)
{
    if (data.lines.length)
        return make ('figure', {}, make ('figcaption', {}, data.title), lineChart (data))
    const toned = cell => make ('span', { class: cell.tone ? toneOf (cell.tone) : '' }, cell.text)
    if (data.rows.length == 1)
        return make ('figure', { class: 'strip' }, ...data.columns.map ((title, i) => make ('div', {}, make ('b', {}, toned (data.rows[0].cells[i])), title)))
    const codes = data.rows.map (row => row.code), longest = Math.max (...data.rows.map (row => Math.abs (row.cells[2]?.tone)))
    const bar = cell => make ('td', { class: 'bar-cell' }, make ('i', { class: toneOf (cell.tone), style: 'width:' + 50 * Math.abs (cell.tone) / longest + '%' }))
    const lineOf = row => make ('tr', { class: row.code ? 'open' : '', onclick: row.code && opens (() => openSecurity (row.code, codes)) },
                                ...row.cells.flatMap ((cell, i) => [make ('td', { class: i ? '' : 'text strong' }, toned (cell)), ...data.hasBars && i == 2 ? [bar (cell)] : []]))
    const titles = data.columns.flatMap ((title, i) => [make ('th', { class: i ? '' : 'text' }, title), ...data.hasBars && i == 2 ? [make ('th')] : []])
    return make ('figure', { class: codes[0] && ! data.hasBars ? 'list-of-shares' : '' }, data.title ? make ('figcaption', {}, data.title) : null,
                 make ('table', {}, make ('thead', {}, make ('tr', {}, ...titles)), make ('tbody', {}, ...data.rows.map (lineOf))))
}

function showChange (element, quote)
{
    element.classList.remove ('up', 'down', 'flat')
    element.classList.add (toneOf (Math.round (100 * quote.ZhangFu)))
    element.textContent = quote.ZuiXinJia ? percent (quote.ZhangFu) : ''
}

function openSecurity (code, codes = [code]) { code.startsWith ('QZ') ? client.toKPage (code) : client.toTimePage2 (code, codes) }

// A security with its present change.
function ticker (code, name)
{
    const price = make ('span'), change = make ('span'), link = make ('a', { class: 'ticker', onclick: opens (() => openSecurity (code)) }, name, price, change)
    const tell = quote =>
    {
        showChange (change, quote)
        price.className = change.className
        price.textContent = quote.ZuiXinJia ? priceText (quote.ZuiXinJia, code) : ''
    }
    followQuote (code, tell)
    link.leave = () => leaveQuote (code, tell)
    return link
}

async function readArticle (fields, open)
{
    const article = await figures ('article', fields)
    if (! article.title)
        return empty ('文章不存在或已删除')
    // Names of securities in the text lead to them.
    const codes = new Map ([[article.name, article.code], ...article.passages.flatMap (part => part.exhibit?.rows || []).filter (row => row.code).map (row => [row.cells[0].text, row.code])])
    const named = new Map ([[article.name, article.code]]), names = [...codes.keys()].sort ((a, b) => b.length - a.length).map (name => name.replace (/[^\p{L}\d]/gu, '\\$&'))
    const link = part => codes.has (part) ? (named.set (part, codes.get (part)), make ('a', { onclick: opens (() => openSecurity (codes.get (part))) }, part)) : part
    const parts = article.passages.map (part => part.heading ? make ('h2', {}, part.heading) : part.exhibit ? exhibit (part.exhibit) : make ('p', {}, ...part.text.split (RegExp ('(' + names.join ('|') + ')')).map (link)))
    const more = article.more.map (other => make ('li', {}, make ('span', { class: 'faint' }, other.time.slice (5, 10)), make ('a', { class: 'title', onclick: () => open (other) }, other.title)))
    return make ('article', { class: 'story' }, make ('h1', {}, article.title),
                 make ('p', { class: 'faint' }, [article.time, article.source, article.author].filter (text => text).join ('　')),
                 make ('div', { class: 'tickers' }, ...[...named].slice (0, 5).map (([name, code]) => ticker (code, name))), ...parts,
                 article.link.startsWith ('10/gg/') ? null : make ('p', { class: 'faint' }, '文中数据截至发稿时，不构成投资建议。'), more.length ? make ('aside', {}, make ('h2', {}, article.name + '的其他资讯'), make ('ul', { class: 'list' }, ...more)) : null)
}

async function showArticle (id)
{
    const article = await readArticle ({ id }, other => go (location.pathname.replace (/\d{14}$/, other.id), { url: other.link }))
    document.title = article.querySelector ('h1')?.textContent || document.title
    show (article)
}
