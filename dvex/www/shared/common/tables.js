// Tables of securities: rankings, and whatever else belongs to a row of figures.

// How a value is shown, by the kind of its column: its text or picture, and a class for its cell.
const cellKinds = {
    text:    value => [value],
    percent: value => [percent (value), toneOf (value)],
    points:  value => [percent (value).slice (0, -1), toneOf (value)],
    money:   value => [signed (value), toneOf (value)],
    price:   value => [fixed (value)],
    part:    value => [fixed (value) + '%'],
    number:  value => [amount (value)],
    curve:   value => [sparkCurve (value), 'drawn'],
    flows:   value => [sparkBars (value), 'drawn'],
    breadth: value => [breadth (...value)],
    stocks:  value => [html`<div class="stocks">${stockLinks (value)}</div>`, 'text'] }

// In the styles of a page, [data-column="成交额"] is the column of that title.
function cellOf (value, { title, kind })
{
    const isBlank = value == null || value === ''
    const [content, style = ''] = isBlank ? ['--'] : cellKinds[kind] (value)
    return html`<td class=${kind == 'text' ? 'text' : style} data-column=${title}>${content}</td>`
}

// A few rows that are read and not chosen.
function smallTable ({ title, columns, rows })
{
    const lineOf = row => html`<tr>${row.cells.map ((cell, i) => cellOf (cell, columns[i]))}</tr>`
    return html`
        <h2>${title}</h2>
        <table class="small">
            <thead><tr>${columns.map (column => html`<th class=${column.kind}>${column.title}</th>`)}</tr></thead>
            <tbody>${rows.map (lineOf)}</tbody>
        </table>`
}

//----------------------------------------------------------------------------------------------------------------------
// What a column is sorted by.
function comparable (value, kind)
{
    if (! Array.isArray (value))
        return value
    if (! value.length)
        return null
    if (kind == 'breadth')
        return value[0] / value[2]                       // the part that rises
    if (kind == 'flows')
        return sumOf (value)
    if (kind == 'stocks')
        return value[0].change
    return value.at (-1) / value[0]                      // how far a curve rose
}

// For sort(): what has no value stands last in both directions.
function compareValues (a, b, descending)
{
    if (a == null)
        return 1
    if (b == null)
        return -1
    if (a < b)
        return descending ? 1 : -1
    if (a > b)
        return descending ? -1 : 1
    return 0
}

// A table that one sorts and steps through. data: { columns, rows } and, if need be,
//     names        the title above the names
//     own          the code of a row that stands out
//
// A click on a title sorts; equal rows stay in the order chosen before.
//     order        by which columns, the last one first: [{ title, descending }, …]. The reader changes it. Only
//                  remembered.order is there again when he comes back: one table of a page can have it.
//     read (row)   opens the article that a row links to
//     mark (row)   a click and the arrow keys choose a row, which is then shown beside the table; Return and a double click open it.
//                  Without `mark`, each click opens.
//     none         stands there when there are no rows
function table (data, { order = [], read, mark, none = '暂无数据' } = {})
{
    const head = html`<tr></tr>`
    const body = html`<tbody></tbody>`
    const element = html`<table><thead>${head}</thead>${body}</table>`
    const rowHeight = 26
    let columns                                          // with those of the code and the name
    let rows                                             // in their order
    let drawn                                            // so many of them: those further down follow when one comes there

    const isMarked = row => mark && remembered.marked == row.key

    function open (row)
    {
        if (row.link && read)
            read (row)
        else
            openSecurity (row.code, [...new Set (rows.map (other => other.code))])
    }

    function choose (row)
    {
        remember ({ marked: row.key })
        const place = rows.indexOf (row)
        if (place >= drawn)                              // to draw the rows at each step takes longer than a held key leaves
            fill (place + 1)
        body.querySelector ('.chosen')?.classList.remove ('chosen')
        body.children[place].classList.add ('chosen')
        if (place == 0)                                  // with what stands above the table
            scrollTo (0, 0)
        body.children[place].scrollIntoView ({ block: 'nearest' })
        mark (row)
    }

    //------------------------------------------------------------------------------------------------------------------
    function titleCell ({ title, kind })
    {
        const latest = order.at (-1)
        const arrow = latest?.title != title ? '' : latest.descending ? '↓' : '↑'
        const style = kind == 'stocks' ? 'text' : kind
        return html`<th class="sortable ${style}" data-column=${title} onclick=${() => sortBy (title, kind)}>${title + arrow}</th>`
    }

    function lineOf (row)
    {
        const isOwn = row.code == element.data.own
        const line = html`
            <tr class="open${isOwn ? ' own' : ''}${isMarked (row) ? ' chosen' : ''}">
                <td class="text faint" data-column="代码">${row.code.slice (2)}</td>
                <td class="text strong">${row.name}</td>
                ${row.cells.map ((cell, i) => cellOf (cell, columns[i + 2]))}
            </tr>`
        line.onclick = mark ? () => choose (row) : opens (() => open (row))
        line.ondblclick = mark ? () => open (row) : null
        return line
    }

    // Draws the rows in sight and those of one more screen, but at least so many. An empty one keeps the room of the rest.
    function fill (least = 0)
    {
        const near = Math.ceil ((scrollY + 2 * innerHeight) / rowHeight)
        drawn = rows.length <= 100 ? rows.length : Math.min (rows.length, Math.max (least, near))
        const rest = rows.length
            ? html`<tr style="height: ${(rows.length - drawn) * rowHeight}px"></tr>`
            : html`<tr><td class="empty" colspan=${columns.length}>${none}</td></tr>`
        renew (body, rows.slice (0, drawn).map (lineOf), rest)
    }

    addEventListener ('scroll', () =>
    {
        if (drawn < rows.length && drawn * rowHeight < scrollY + 1.5 * innerHeight)
            fill()
    })

    //------------------------------------------------------------------------------------------------------------------
    function valueOf (row, place)
    {
        if (place == 0)
            return row.code.slice (2)                    // as it reads, without the exchange
        if (place == 1)
            return row.name
        return comparable (row.cells[place - 2], columns[place].kind)
    }

    function sort()
    {
        renew (head, columns.map (titleCell))
        for (const { title, descending } of order)
        {
            const place = columns.findIndex (column => column.title == title)
            if (place >= 0)                              // its title may have been another one yesterday
                rows.sort ((a, b) => compareValues (valueOf (a, place), valueOf (b, place), descending))
        }
        fill()
    }

    // Figures begin with the highest, texts with the first. The next click on the same title turns that round.
    function sortBy (title, kind)
    {
        const latest = order.at (-1)
        const descending = latest?.title == title ? ! latest.descending : kind != 'text'
        const others = order.filter (each => each.title != title)
        order.splice (0, order.length, ...others, { title, descending })
        sort()
        body.firstChild.scrollIntoView ({ block: 'nearest' })
        if (order == remembered.order)
            remember ({ order })
    }

    //------------------------------------------------------------------------------------------------------------------
    // What the page does with its table.
    element.update = newer =>
    {
        element.data = newer
        columns = [{ title: '代码', kind: 'text' }, { title: newer.names || '名称', kind: 'text' }, ...newer.columns]
        rows = [...newer.rows]
        const seen = {}                                  // a share may have several rows
        for (const row of rows)
        {
            const name = row.code + row.link
            const number = seen[name] = (seen[name] || 0) + 1
            row.key = number > 1 ? name + '#' + number : name
        }
        sort()
    }
    element.marked = () => rows.find (isMarked)
    element.mark = place =>
    {
        remember ({ marked: rows[place].key })
        fill()
    }
    element.step = count =>
    {
        const place = rows.findIndex (isMarked) + count
        if (rows.length)
            choose (rows[Math.max (0, Math.min (rows.length - 1, place))])
    }
    element.open = () =>
    {
        const row = element.marked()
        if (row)
            open (row)
    }

    element.update (data)
    return element
}
