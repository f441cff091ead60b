// A security at a glance, and the few figures that say what matters.

// Figures side by side: [{ title, text, tone, note }]. code: the security that the text names.
function keyFigures (facts)
{
    const factOf = ({ title, text, tone, note, code }) => html`
        <div>
            ${title}
            <b class=${tone == null ? 'strong' : toneOf (tone)}>${code ? securityLink ({ code, name: text }) : text}</b>
            ${note ? html`<small>${note}</small>` : null}
        </div>`
    return facts?.length ? html`<div class="facts">${facts.map (factOf)}</div>` : null
}

// Its price, its last months, where it stands, and what was written about it. reason: why it is in a list. ranking: the kind of one, which knows
// more of the share. more: elements that belong to it there.
async function glance (code, { reason, ranking = '', more } = {})
{
    const data = await figures ('glance', { code, ranking })
    const [newest, ...earlier] = data.background.map (smallTable)
    const below = code.startsWith ('QZ') ? 'net' : 'volume'
    return childrenOf ([
        glanceTitle (data),
        livePrice (code),
        reason ? html`<p class="reason">${reason}</p>` : null,
        newest,
        data.bars.length ? dayChart (data, { averages: [5, 20], latest: 60, below }) : null,
        earlier,
        keyFigures (data.facts),
        more,
        more && data.articles.length ? html`<h2>相关资讯</h2>` : null,
        glanceArticles (data)])
}

function glanceTitle ({ code, name, industry })
{
    return html`
        <h1>
            ${securityLink ({ code, name })}
            <small>${code.slice (2)}${industry && ['　', securityLink (industry)]}</small>
        </h1>`
}

function glanceArticles ({ articles, name })
{
    const lineOf = ({ id, time, title }) => html`
        <li>
            <span class="faint">${shortDay (time)}</span>
            <a class="title" onclick=${opens (() => openArticle ({ id }))}>${ownTitle ({ title, name })}</a>
        </li>`
    return articles.length ? html`<ul class="list">${articles.map (lineOf)}</ul>` : null
}
