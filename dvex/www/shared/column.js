// Parts of the pages in the column beside a chart. A click on a share shows it in that chart, and the page stays.

// aside: what stands at the right of the title.
function part (title, aside, ...content)
{
    return html`
        <section>
            <header><b>${title}</b>${aside}</header>
            ${content}
        </section>`
}

// Without a `last` price they tell of an earlier day.
function shares (stocks)
{
    const priceOf = ({ code, last, change }) => html`<span class="price ${toneOf (change)}">${priceText (last, code)}</span>`
    const line = stock => html`
        <div class="line">
            <a onclick=${opens (() => openSecurity (stock.code))}>${stock.name}</a>
            ${stock.last > 0 && priceOf (stock)}
            <span class=${toneOf (stock.change)}>${stock.last === 0 ? '--' : percent (stock.change)}</span>
        </div>`
    return stocks.map (line)
}

function headlines (articles)
{
    const line = ({ id, time, title, source }) => html`
        <li onclick=${opens (() => openArticle ({ id }))}>
            <a class="title" onclick=${() => {}}>${title}</a>
            <div class="faint">${time.slice (5)}　${source}</div>
        </li>`
    return html`<ul class="list">${articles.map (line)}</ul>`
}
