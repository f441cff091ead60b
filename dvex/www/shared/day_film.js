// The film about a day of this market: what it shows and says. film_player.js plays it.

// The minutes of a day's trading: 09:30 to 11:30, and 13:01 to 15:00.
const dayTimes = Array.from ({ length: 241 }, (_, i) =>
{
    const minute = i <= 120 ? 570 + i : 660 + i          // since midnight
    const twoDigits = number => String (number).padStart (2, '0')
    return twoDigits (Math.floor (minute / 60)) + ':' + twoDigits (minute % 60)
})

function indexChart ({ name, points, previousClose })
{
    const title = html`<span class="link">${name}</span>`
    const value = (text, points) => html`<span>${text} ${fixed (points)}</span>`
    function read (i)
    {
        if (i == null)                                   // no minute is under the mouse
            return [
                title,
                value ('最高', Math.max (...points)),
                value ('最低', Math.min (...points)),
                value ('昨收', previousClose) ]
        if (! points[i])                                 // that minute has yet to come
            return [title, html`<span>${dayTimes[i]}</span>`]
        const change = 100 * (points[i] / previousClose - 1)
        return [title, value (dayTimes[i], points[i]), toned (change)]
    }
    const layers = [{ line: points, tone: 'link', area: true }, { level: previousClose }]
    const pane = { height: 100, axis: value => fixed (value, 0), layers }
    return chart ({ times: dayTimes, fill: true, at: null, panes: [pane], read })
}

//----------------------------------------------------------------------------------------------------------------------
// Sentences about a day, for its film and for 每日特刊.
const risingShare = ({ breadth: { rising, falling } }) => rising / (rising + falling || 1)
const hasRange = ({ state, time }) => state == 'closed' || time >= '09:45'        // the first minutes say little

function rangeText ({ state, time, indices: [{ points, last }] })
{
    const isOver = state == 'closed'
    const highest = Math.max (...points)
    const lowest = Math.min (...points)
    const timeOf = value =>
    {
        const end = dayTimes[points.indexOf (value)]
        return isOver || end < time ? end : time
    }
    const part = (last - lowest) / (highest - lowest || 1)
    const place = textFor (part, [[0.67, '靠近最高点'], [0.33, '在当天波动的中间'], [0, '靠近最低点']])
    const [period, now] = isOver ? ['全天', '收盘'] : ['到现在为止', '现在']
    return `${period}，最高点出现在${timeOf (highest)}，最低点在${timeOf (lowest)}。${now}的位置${place}。`
}

function splitText (day)                                 // where the index and most shares went different ways
{
    const { change } = day.indices[0]
    const share = risingShare (day)
    if (change > 0 && share < 0.45)
        return '指数是涨的，多数股票却在跌：撑住指数的是大公司。'
    if (change < 0 && share > 0.55)
        return '指数是跌的，多数股票却在涨：拖累指数的是大公司。'
    return ''
}

function limitText ({ limitUps: { held, opened } })
{
    const others = opened.length ? `，${opened.length}只碰到后又打开` : ''
    if (! held.length)
        return `没有股票封在涨停${others}。`
    const longest = held[0].days
    return `${held.length}只股票封在涨停${others}。${longest > 1 ? `连续涨停最长的有${longest}天。` : '没有连续两天涨停的。'}`
}

//----------------------------------------------------------------------------------------------------------------------
// Its scenes, in the order in which a trader looks at a day: indices, breadth, sectors, leaders, money, limits.
async function dayScenes (day)
{
    const scenes = [
        indicesScene (day),
        hasRange (day) && { text: rangeText (day), show: () => indexChart (day.indices[0]) },
        day.state == 'closed' && turnoverScene (day),
        breadthScene (day),
        tilesScene (day),
        industriesScene (day),
        await leaderScene (day),
        moneyScene (day),
        limitsScene (day),
        outlookScene (day) ]
    return scenes.filter (scene => scene)
}

function indicesScene ({ date, time, state, indices: [shanghai, shenzhen, growth] })
{
    const until = state == 'closed' ? '收于' : `到${time}报`
    return {
        text: `${dayText (date)}，上证指数${until}${fixed (shanghai.last)}点，${moved (shanghai.change)}；`
            + `深证成指${moved (shenzhen.change)}，创业板指${moved (growth.change)}。`,
        show: () => [shanghai, growth].map (indexChart) }
}

function turnoverScene ({ indices: [shanghai] })
{
    const more = 100 * (shanghai.amount / shanghai.amountBefore - 1)
    const meaning = textFor (more, [
        [8, '量放出来了，说明分歧和参与都在增加。'],
        [-8, '和前一天差不多，没有新的资金推动。'],
        [-100, '量缩了，观望的人多了。'] ])
    const bar = (name, value) => ({ name, value, tone: 'link', text: amount (value) })
    return {
        text: `上证指数成交${amount (shanghai.amount)}元，比前一天${more > 0 ? '多' : '少'}${fixed (Math.abs (more), 1)}%。${meaning}`,
        show: () => barList ([bar ('前一天', shanghai.amountBefore), bar ('当天', shanghai.amount)]) }
}

function breadthScene (day)
{
    const { rising, falling } = day.breadth
    const width = textFor (risingShare (day), [
        [0.75, '绝大多数股票上涨'],
        [0.55, '上涨的多于下跌的'],
        [0.45, '涨跌各半'],
        [0.25, '下跌的多于上涨的'],
        [0, '绝大多数股票下跌'] ])
    return {
        text: `沪深A股${rising}只上涨，${falling}只下跌，${width}。${splitText (day)}`,
        show: () => breadthChart (day.breadth, { of: '各涨跌幅的股票数', fill: true }) }
}

function tilesScene ({ tiles })
{
    return {
        text: '每一块是一个行业，块越大，成交额越大。红的在涨，绿的在跌，颜色越深，幅度越大。',
        show: () => heatMap (tiles, 3) }
}

function industriesScene ({ industries })
{
    const best = industries.best[0]
    const worst = industries.worst[0]
    const bar = ({ code, name, change }) => ({ code, name, value: change, text: percent (change) })
    return {
        text: `领涨的是${best.name}，${moved (best.change)}，${best.rising}只上涨、${best.falling}只下跌；`
            + `最弱的是${worst.name}，${moved (worst.change)}。`,
        show: () => bestAndWorst (industries, bar) }
}

// The first share of the first industry, with its last months.
async function leaderScene ({ date, state, industries: { best: [industry] } })
{
    const { code, name, change } = industry.leader
    const { bars } = await figures ('glance', { code })
    const until = bars.filter (bar => bar.date <= date)
    if (! until.length)
        return null
    return {
        text: `${industry.name}里涨得最多的是${name}，${moved (change)}${state == 'closed' ? '，' + volumeText (until) : '。'}`,
        show: () => dayChart ({ bars: until, code }, { fill: true }) }
}

function volumeText (bars)
{
    const before = bars.slice (-21, -1)
    const times = before.length ? bars.at (-1).volume / meanOf (before.map (bar => bar.volume)) : 0
    const meaning = textFor (times, [[2, '这么大的量，买的人多，卖的人也多。'], [0.8, '量和平时相当。'], [0, '量不大，卖的人很少。']])
    return `成交量是此前20天平均的${fixed (times, 1)}倍。${meaning}`
}

function moneyScene ({ money })
{
    const best = money.best[0]
    const worst = money.worst[0]
    const bar = ({ code, name, net }) => ({ code, name, value: net, text: signed (net) })
    return {
        text: `主力净额最高的是${best.name}，${signed (best.net)}元；最低的是${worst.name}，${signed (worst.net)}元。`
            + '净额说的是大单更急着买还是更急着卖。',
        show: () => bestAndWorst (money, bar) }
}

// Two lists side by side, over the same scale.
function bestAndWorst ({ best, worst }, barOf)
{
    const all = [...best, ...worst].map (barOf)
    return [best, worst].map (list => barList (list.map (barOf), all))
}

function limitsScene (day)
{
    const { held } = day.limitUps
    const names = (days, most) => shareNames (held.filter (share => share.days == days), most)
    const runs = [...new Set (held.map (share => share.days))].filter (days => days > 1)           // the longest first
    const lines = runs.slice (0, 4).map (days => `${days}天：${names (days, 6)}`)
    return {
        text: limitText (day),
        show: () => slide (...lines, `首日：${names (1, 12) || '没有'}`) }
}

function shareNames (shares, most)
{
    const names = shares.slice (0, most).map (share => share.name).join ('、')
    return shares.length > most ? `${names}等${shares.length}只` : names
}

function outlookScene ({ industries: { best: [leading] } })
{
    return {
        text: '以上都已经发生。接下来看三件事：成交能不能跟上，领涨的行业会不会扩散，涨停的股票第二天还有没有人接。',
        show: () => slide ('成交：比今天多，还是少', `扩散：${leading.name}之外，还有谁`, '承接：今天的涨停，明天怎样开盘') }
}
