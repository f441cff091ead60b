// Tables of securities: rankings, and whatever else belongs to a row of figures.

// How a value is shown, by the kind of its column.
const cellKinds = {
    text:    value => [value],
    percent: value => [percent (value), toneOf (value)],
    points:  value => [percent (value).slice (0, -1), toneOf (value)],
    money:   value => [signed (value), toneOf (value)],
    price:   value => [fixed (value)],
    share:   value => [fixed (value) + '%'],
    number:  value => [amount (value)],
    minutes: value => [spark ([{ values: value.slice (1), tone: value.at (-1) - value[0], filled: true }], { level: value[0], length: 49 }), 'drawn'],
    curve:   value => [spark ([{ values: value, colour: '--link', marked: true }]), 'drawn'],
    flows:   value => [spark ([{ values: value, bars: true }]), 'drawn'],
    breadth: value => [breadth (...value)],
    stocks:  value => [make ('div', { class: 'stocks' }, stockLinks (value)), 'text'] }

function cellOf (value, kind)
{
    const [content, style = ''] = value == null || value === '' ? ['--'] : cellKinds[kind] (value)
    return make ('td', { class: kind == 'text' ? 'text' : style }, content)
}

// What a column is sorted by: a curve by its rise, flows by their sum, breadth by the part that rises, shares by the first one.
function comparable (value, kind)
{
    return ! Array.isArray (value) ? value : ! value.length ? null : kind == 'breadth' ? value[0] / value[2] : kind == 'flows' ? value.reduce ((a, b) => a + b) : kind == 'stocks' ? value[0].change : value.at (-1) / value[0]
}

// A click on a title sorts; equal rows stay in the order chosen before. order: what the reader chose, of which the page keeps hold.
// read (row): opens the article that a row links to. mark (row): a click and the arrow keys choose a row, which is then shown beside the table;
// Return and a double click open it. Without `mark`, each click opens. own: the code of a row that stands out.
function table (data, { order = [], read, mark, none = '暂无数据' } = {})
{
    const head = make ('tr'), body = make ('tbody'), element = make ('table', {}, make ('thead', {}, head), body), rowHeight = 26
    const isMarked = row => mark && left.marked == row.key
    let columns, rows, drawn                             // rows further down follow when one comes there

    const valueOf = (row, index) => index == 0 ? row.code : index == 1 ? row.name : comparable (row.cells[index - 2], columns[index].kind)
    function open (row) { row.link && read ? read (row) : openSecurity (row.code, [...new Set (rows.map (other => other.code))]) }
    function lineOf (row)
    {
        const line = make ('tr', { class: 'open' + (row.code == element.data.own ? ' own' : '') + (isMarked (row) ? ' chosen' : '') },
                           make ('td', { class: 'text faint' }, row.code.slice (2)), make ('td', { class: 'text strong' }, row.name), row.cells.map ((cell, index) => cellOf (cell, columns[index + 2].kind)))
        line.onclick = mark ? () => choose (row) : opens (() => open (row))
        line.ondblclick = mark ? () => open (row) : null
        return line
    }
    function fill (least = 0)
    {
        drawn = rows.length <= 100 ? rows.length : Math.min (rows.length, Math.max (least, Math.ceil ((scrollY + 2 * innerHeight) / rowHeight)))
        renew (body, rows.slice (0, drawn).map (lineOf), rows.length ? make ('tr', { style: `height: ${(rows.length - drawn) * rowHeight}px` }) : make ('tr', {}, make ('td', { colspan: columns.length, class: 'empty' }, none)))
    }
    function choose (row)
    {
        keep ({ marked: row.key })
        const place = rows.indexOf (row)
        fill (place + 1)
        place ? body.children[place].scrollIntoView ({ block: 'nearest' }) : scrollTo (0, 0)
        mark (row)
    }
    function sort()
    {
        const latest = order.at (-1)
        renew (head, columns.map (({ title, kind }, i) => make ('th', { class: 'sortable ' + (['text', 'stocks'].includes (kind) ? 'text' : kind), onclick: () => sortBy (i) },
                                                                title + (latest?.column != i ? '' : latest.descending ? '↓' : '↑'))))
        for (const { column, descending } of order)
            rows.sort ((a, b) =>
            {
                const x = valueOf (a, column), y = valueOf (b, column)
                const sign = x == null ? 1 : y == null ? -1 : x < y ? -1 : x > y ? 1 : 0
                return x == null || y == null ? sign : descending ? -sign : sign
            })
        fill()
    }
    function sortBy (column)
    {
        const latest = order.at (-1), descending = latest?.column == column ? ! latest.descending : columns[column].kind != 'text'
        order.splice (0, order.length, ...order.filter (each => each.column != column), { column, descending })
        sort()
        keep ({ order })
    }

    element.update = newer =>
    {
        element.data = newer
        columns = [{ title: '代码', kind: 'text' }, { title: newer.names || '名称', kind: 'text' }, ...newer.columns]
        rows = [...newer.rows]
        const seen = {}                                  // a share may have several rows
        for (const row of rows)
        {
            const name = row.code + row.link, number = seen[name] = (seen[name] || 0) + 1
            row.key = number > 1 ? name + '#' + number : name
        }
        sort()
    }
    element.update (data)
    element.mark = place => { keep ({ marked: rows[place].key }); fill() }
    element.marked = () => rows.find (isMarked)
    element.step = count => rows.length && choose (rows[Math.max (0, Math.min (rows.length - 1, rows.findIndex (isMarked) + count))])
    element.open = () => rows.some (isMarked) && open (rows.find (isMarked))
    addEventListener ('scroll', () => drawn < rows.length && drawn * rowHeight < scrollY + 1.5 * innerHeight && fill())
    return element
}

// What stands beside a list about its chosen entry, on a wide panel. load (entry) gives its elements; a held key passes entries by.
function detailPane (load)
{
    const pane = make ('aside', { class: 'detail' })
    let wanted
    pane.tell = async (entry, pause = 50) =>
    {
        wanted = entry
        pause && await new Promise (done => setTimeout (done, pause))
        const content = wanted == entry && await load (entry)
        if (wanted != entry)
            return release (content), false
        renew (pane, content)
        return true
    }
    return pane
}

// What a ranking tells as a whole: how its shares moved, what was bought and sold each day, or which industries they come from.
function rankingPicture (picture)
{
    if (! picture)
        return null
    const { title, steps, days, bought, sold, bars } = picture
    const drawing = steps ? distribution (steps, { first: -9, width: 2, height: 64 })
                  : days ? chart ({ times: days, at: null, panes: [{ height: 64, ticks: 3, format: amount, layers: [{ name: '增持', columns: bought, tones: () => 'up' }, { name: '减持', columns: sold, tones: () => 'down' }] }] })
                  : barList (bars)
    return make ('div', { class: 'picture' }, make ('div', { class: 'faint' }, title), drawing)
}

// A table that is the page: what it tells today above it, the chosen share beside it. What is newer takes its place while it is open, in the order
// that the reader chose. head (data): more to stand above the table. more (row): what else the pane beside it shows of the chosen row.
const hasRoomBeside = matchMedia ('(min-width: 1150px)') // as in common.css
function ranking (kind, { order: firstOrder = [], head = () => null, more } = {})
{
    const order = left.order = left.order || firstOrder, summary = make ('header', { class: 'summary' }), place = make ('div'), pane = detailPane (row => glance (row.code, { reason: row.reason, ranking: kind, more: more?.(row) }))
    let shown
    show (summary, make ('div', { class: 'with-detail' }, place, pane))
    follow ('rank', { kind }, data =>
    {
        const remarks = [data.note, data.guide].filter (text => text)
        renew (summary, make ('div', { class: 'outline' }, make ('div', {}, keyFigures (data.facts), remarks.map (text => make ('p', { class: 'faint' }, text))), rankingPicture (data.picture)), head (data))
        if (shown)
            shown.update (data)
        else
        {
            shown = table (data, { order, read: row => go ('/info_detail/2', { url: row.link }), mark: hasRoomBeside.matches && (row => pane.tell (row)) })
            place.append (shown)
            hasRoomBeside.matches || pane.remove()
        }
        if (! pane.isConnected || pane.firstChild || ! data.rows.length)         // the first rows may come with the day's first trades
            return
        shown.marked() || shown.mark (0)
        pane.tell (shown.marked(), 0)
    }, 15)
    const page = () => Math.max (1, Math.floor (innerHeight / 26) - 2)
    onKeys ({ ArrowDown: () => shown.step (1), ArrowUp: () => shown.step (-1), PageDown: () => shown.step (page()), PageUp: () => shown.step (-page()),
              Home: () => shown.step (-Infinity), End: () => shown.step (Infinity), Enter: () => shown.open() }, () => pane.isConnected && shown)
}

// A few figures that say what matters, side by side: [{ title, text, tone, note }]. code: the security that the text names.
function keyFigures (facts)
{
    return facts?.length ? make ('div', { class: 'facts' }, facts.map (({ title, text, tone, note, code }) => make ('div', {}, title,
        make ('b', { class: tone == null ? 'strong' : toneOf (tone) }, code ? securityLink ({ code, name: text }) : text), note ? make ('small', {}, note) : null))) : null
}

// A few rows that are read and not chosen: { title, columns, rows }.
function smallTable ({ title, columns, rows })
{
    return [make ('h2', {}, title), make ('table', { class: 'small' }, make ('thead', {}, make ('tr', {}, columns.map (column => make ('th', { class: column.kind }, column.title)))),
                                          make ('tbody', {}, rows.map (row => make ('tr', {}, row.cells.map ((cell, i) => cellOf (cell, columns[i].kind))))))]
}

// A security at a glance: its price, its last months, where it stands, and what was written about it. reason: why it is in a list. ranking: the
// kind of one, which knows more of the share. more: elements that belong to it there.
async function glance (code, { reason, ranking = '', more } = {})
{
    const data = await figures ('glance', { code, ranking }), [newest, ...earlier] = data.background.map (smallTable)
    return [make ('h1', {}, securityLink (data), make ('small', {}, code.slice (2), data.industry ? ['　', make ('a', { onclick: opens (() => openSecurity (data.industry.code)) }, data.industry.name)] : null)), livePrice (code),
            reason ? make ('p', { class: 'reason' }, reason) : null, ...newest || [], data.bars.length ? dayChart (data, { averages: [5, 20], latest: 60, below: code.startsWith ('QZ') ? 'net' : 'volume' }) : null, ...earlier.flat(), keyFigures (data.facts), ...more || [],
            more && data.articles.length ? make ('h2', {}, '相关资讯') : null, data.articles.length ? make ('ul', { class: 'list' }, data.articles.map (({ id, time, title }) =>
                make ('li', {}, make ('span', { class: 'faint' }, shortDay (time)), make ('a', { class: 'title', onclick: opens (() => go ('/hot_detail/' + id)) }, ownTitle ({ title, name: data.name }))))) : null]
}
