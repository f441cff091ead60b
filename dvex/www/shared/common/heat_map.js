// Sectors or shares as tiles: as large as their trade (`size`), in the colour of their move. strong: the change in percent that has the full
// colour.
function heatMap (tiles, strong = 4)
{
    const place = html`<div class="heat"></div>`
    let width, height
    function take (list)
    {
        place.tiles = list
        place.drawnFrom = JSON.stringify (list)
    }
    function paint()
    {
        const sorted = place.tiles.filter (tile => tile.size > 0).sort ((a, b) => b.size - a.size)
        const codes = sorted.map (tile => tile.code)
        renew (place, layTiles (sorted, width, height).map (room => heatTile (room, strong, codes)))
    }
    take (tiles)
    place.takeOver = other =>                            // for renew()
    {
        take (other.tiles)
        if (width)
            paint()
    }
    new ResizeObserver (([{ contentRect }]) =>
    {
        width = contentRect.width
        height = contentRect.height
        requestAnimationFrame (paint)
    }).observe (place)
    return place
}

// Where each tile lies, the largest first: [{ tile, left, top, width, height }]. As many as stay closest to squares fill a column or a row, then
// the next ones what is left of the place.
function layTiles (tiles, width, height)
{
    const rooms = [], sizeOf = list => sumOf (list.map (tile => tile.size))
    const unit = width * height / sizeOf (tiles)         // pixels for a size of 1
    let left = 0, top = 0, rest = tiles
    while (rest.length && width > 1 && height > 1)
    {
        const isColumn = width >= height, side = Math.min (width, height)
        const row = rest.slice (0, countSquarest (rest, side, unit)), depth = sizeOf (row) * unit / side
        let along = 0
        for (const tile of row)
        {
            const length = tile.size * unit / depth
            if (isColumn)
                rooms.push ({ tile, left, top: top + along, width: depth, height: length })
            else
                rooms.push ({ tile, left: left + along, top, width: length, height: depth })
            along += length
        }
        if (isColumn)
        {
            left += depth
            width -= depth
        }
        else
        {
            top += depth
            height -= depth
        }
        rest = rest.slice (row.length)
    }
    return rooms
}

// How many of the first tiles fill a side best: one more would make the narrowest of them narrower.
function countSquarest (tiles, side, unit)
{
    let size = 0, narrowest = Infinity                   // how many times as long as wide
    for (const [count, tile] of tiles.entries())
    {
        size += tile.size
        const depth = size * unit / side
        const lengths = [tiles[0], tile].map (each => each.size * unit / depth)         // of the largest and the smallest
        const ratio = Math.max (...lengths.map (length => Math.max (length / depth, depth / length)))
        if (ratio > narrowest)
            return count
        narrowest = ratio
    }
    return tiles.length
}

// Its name and change, as far as there is room: a long name takes two lines, parted after Latin letters (IT服务) or in the middle.
function heatTile ({ tile, left, top, width, height }, strong, codes)
{
    const { code, name, change } = tile
    const colour = change ? Math.round (Math.min (1, Math.abs (change) / strong) * 75 + 15) : 0
    const half = name.match (/^[!-~]+(?=[^!-~])/)?.[0].length || Math.ceil (name.length / 2)
    const isShort = name.length < 3 || width > 13 * name.length + 2
    const lines = isShort ? [name] : [name.slice (0, half), name.slice (half)]
    const nameWidth = 13 * Math.max (...lines.map (line => line.length)) + 1
    const hasName = width > nameWidth + 1 && height > 18 * lines.length + 2
    const hasChange = hasName && width > 48 && height > 18 * lines.length + 20
    const place = `left:${left}px; top:${top}px; width:${width - 1}px; height:${height - 1}px`
    const background = `color-mix(in srgb, var(--${toneOf (change)}) ${colour}%, var(--raised))`
    return html`
        <a onclick=${opens (() => openSecurity (code, codes))} title="${name} ${percent (change)}" style="${place}; background: ${background}">
            ${hasName && html`<b>${lines.map (line => html`<div>${line}</div>`)}</b>`}
            ${hasChange && html`<span>${percent (change)}</span>`}
        </a>`
}
