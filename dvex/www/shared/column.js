// Parts of the pages in the column beside a chart. A click on a share shows it in that chart, and the page stays.
const part = (title, aside, ...content) => make ('section', {}, make ('header', {}, make ('b', {}, title), aside), content.flat (Infinity))

// Without a `last` price they tell of an earlier day.
function shares (stocks)
{
    return stocks.map (({ code, name, last, change }) => make ('div', { class: 'line' }, make ('a', { onclick: opens (() => openSecurity (code)) }, name), last ? make ('span', { class: 'price ' + toneOf (change) }, priceText (last, code)) : null,
                                                               make ('span', { class: toneOf (change) }, last === 0 ? '--' : percent (change))))
}

function headlines (articles)
{
    return make ('ul', { class: 'list' }, articles.map (({ id, time, title, source }) => make ('li', { onclick: opens (() => go ('/hot_detail/' + id)) }, make ('a', { class: 'title', onclick: () => {} }, title), make ('div', { class: 'faint' }, time.slice (5), '　', source))))
}
