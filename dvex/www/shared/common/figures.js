// Figures of the exchange. Without an answer the page says so, once for all that it lacks, and asks again after a growing pause.
// A page that is blank until then says that it loads.
async function figures (name, fields = {})
{
    const loading = empty ('加载中')
    const later = setTimeout (() => document.body.innerText.trim() || show (loading), 300)
    for (let pause = 1; ; pause = Math.min (pause * 2, 15))
    {
        const data = await ask ('/figures/' + name + '?' + new URLSearchParams (fields))
        clearTimeout (later)
        loading.remove()
        failure.tell (loading, ! data)
        if (data)
            return data
        await new Promise (done => setTimeout (done, pause * 1000))
    }
}

async function ask (path)                                // null: no answer, or a refusal
{
    try
    {
        const answer = await fetch (path)
        return answer.ok ? await answer.json() : null
    }
    catch (error)
    {
        return null
    }
}

// The remark on what is lacking, as long as one of the questions has no answer.
const failure = {
    lacking: new Set(),
    remark: null,
    tell (question, lacks)
    {
        this.remark ??= html`<div class="empty">数据加载失败　<a onclick=${() => location.reload()}>重新加载</a></div>`
        if (lacks)
            this.lacking.add (question)
        else
            this.lacking.delete (question)
        if (this.lacking.size == 0)
            this.remark.remove()
        else if (! this.remark.isConnected)
            show (this.remark)
    } }

// Of a day that has yet to begin, `summary` only has the name: pages then tell of the one before.
async function tradedDay (day)
{
    return day.state == 'before' ? figures ('summary', { date: day.before }) : day
}

// Shows figures, and again when they have changed.
async function follow (name, fields, draw, seconds = 10)
{
    for (let shown; ; await new Promise (done => setTimeout (done, seconds * 1000)))
    {
        const data = await figures (name, fields)
        const text = JSON.stringify (data)
        if (text != shown)
            draw (data)
        shown = text
    }
}
