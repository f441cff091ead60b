// The ranking that is a page: what it tells today above it, the chosen share beside it.

// What is newer takes its place while it is open, in the order that the reader chose.
//     order         the first one, until the reader chooses
//     head (data)   more to stand above the table
//     more (row)    what else the pane beside it shows of the chosen row
function ranking (kind, { order: firstOrder = [], head = () => null, more } = {})
{
    const order = remembered.order = remembered.order || firstOrder
    const summary = html`<header class="summary"></header>`
    const place = html`<div></div>`                      // of the table
    const pane = detailPane (row =>
    {
        client.setStockLinkage?.(row.code)               // F5 and F10 mean the chosen share, too
        return glance (row.code, { reason: row.reason, ranking: kind, more: more?.(row) })
    })
    let list                                             // the table, as soon as there are figures
    show (summary, html`<div class="with-detail">${place}${pane}</div>`)

    function showTable (data)
    {
        if (list)
        {
            list.update (data)
            return
        }
        list = table (data, {
            order,
            read: openArticle,
            mark: hasRoomBeside.matches && (row => pane.tell (row)) })
        place.append (list)
        if (! hasRoomBeside.matches)
            pane.remove()
    }

    // The first rows may come with the day's first trades.
    function showFirstChoice()
    {
        if (! list.marked())
            list.mark (0)
        pane.tell (list.marked(), 0)
    }

    follow ('rank', { kind }, data =>
    {
        renew (summary, rankingOutline (data), head (data))
        showTable (data)
        if (pane.isConnected && ! pane.firstChild && data.rows.length)
            showFirstChoice()
    }, 15)

    const rowsInSight = () => Math.max (1, Math.floor (innerHeight / 26) - 2)
    onKeys ({
        ArrowDown: () => list.step (1),
        ArrowUp: () => list.step (-1),
        PageDown: () => list.step (rowsInSight()),
        PageUp: () => list.step (-rowsInSight()),
        Home: () => list.step (-Infinity),
        End: () => list.step (Infinity),
        Enter: () => list.open() }, () => pane.isConnected && list)
}

function rankingOutline ({ facts, note, guide, picture })
{
    const remarks = [note, guide].filter (text => text)
    return html`
        <div class="outline">
            <div>
                ${keyFigures (facts)}
                ${remarks.map (text => html`<p class="faint">${text}</p>`)}
            </div>
            ${picture && html`<div class="picture"><div class="faint">${picture.title}</div>${rankingPicture (picture)}</div>`}
        </div>`
}

// What a ranking tells as a whole.
function rankingPicture ({ steps, days, bought, sold, bars })
{
    if (steps)                                           // how its shares moved
        return breadthChart ({ steps }, { height: 64 })
    if (! days)                                          // which industries they come from
        return barList (bars)
    const layers = [                                     // what was bought and sold each day
        { name: '增持', columns: bought, tones: () => 'up' },
        { name: '减持', columns: sold, tones: () => 'down' }]
    return chart ({ times: days, at: null, panes: [{ height: 64, ticks: 3, format: amount, layers }] })
}
