// What the film about a day of this market shows and says. film_player.js plays it.
const first = (cases, value) => cases.find (([least]) => value >= least)[1]

const nameList = (list, most = 6) => list.slice (0, most).map (each => each.name).join ('、') + (list.length > most ? `等${list.length}只` : '')

const dayTimes = Array.from ({ length: 241 }, (_, i) => { const minute = i <= 120 ? 570 + i : 660 + i; return String (Math.floor (minute / 60)).padStart (2, '0') + ':' + String (minute % 60).padStart (2, '0') })
function indexChart ({ name, points, previousClose })
{
    const part = (title, value) => make ('span', {}, title + ' ' + fixed (value)), own = make ('span', { class: 'link' }, name)
    return chart ({ times: dayTimes, fill: true, at: null, panes: [{ height: 100, axis: value => fixed (value, 0), layers: [{ line: points, tone: 'link', area: true }, { level: previousClose }] }], read: i =>
    {
        const change = 100 * (points[i] / previousClose - 1)
        return i == null ? [own, part ('最高', Math.max (...points)), part ('最低', Math.min (...points)), part ('昨收', previousClose)]
             : points[i] ? [own, part (dayTimes[i], points[i]), make ('span', { class: toneOf (change) }, percent (change))] : [own, make ('span', {}, dayTimes[i])]
    } })
}

// Sentences about a day, for its film and for 每日特刊.
const risingShare = ({ breadth: { rising, falling } }) => rising / (rising + falling || 1)
const hasRange = ({ state, time }) => state == 'closed' || time >= '09:45'        // the first minutes say little
function rangeText ({ state, time, indices: [{ points, last }] })
{
    const isOver = state == 'closed', highest = Math.max (...points), lowest = Math.min (...points), timeOf = value => { const end = dayTimes[points.indexOf (value)]; return isOver || end < time ? end : time }
    return `${isOver ? '全天' : '到现在为止'}，最高点出现在${timeOf (highest)}，最低点在${timeOf (lowest)}。${isOver ? '收盘' : '现在'}的位置${first ([[0.67, '靠近最高点'], [0.33, '在当天波动的中间'], [0, '靠近最低点']], (last - lowest) / (highest - lowest || 1))}。`
}
function splitText (day)                                 // where the index and most shares went different ways
{
    const { change } = day.indices[0], share = risingShare (day)
    return change > 0 && share < 0.45 ? '指数是涨的，多数股票却在跌：撑住指数的是大公司。' : change < 0 && share > 0.55 ? '指数是跌的，多数股票却在涨：拖累指数的是大公司。' : ''
}
function limitText ({ limitUps: { held, broken } })
{
    const longest = held[0]?.days
    return held.length ? `${held.length}只股票封在涨停${broken ? `，${broken}只碰到后又打开` : ''}。${longest > 1 ? `连续涨停最长的有${longest}天。` : '没有连续两天涨停的。'}` : `没有股票封在涨停${broken ? `，${broken}只碰到后又打开` : ''}。`
}

// The day in the order in which a trader looks at it: indices, breadth, sectors, leaders, money, limits.
async function dayScenes (day)
{
    const { indices: [shanghai, shenzhen, growth], breadth: { steps, rising, falling }, industries, money, limitUps: { held }, tiles } = day
    const isOver = day.state == 'closed', best = industries.best[0], worst = industries.worst[0]
    const width = first ([[0.75, '绝大多数股票上涨'], [0.55, '上涨的多于下跌的'], [0.45, '涨跌各半'], [0.25, '下跌的多于上涨的'], [0, '绝大多数股票下跌']], risingShare (day))
    const { bars } = await figures ('glance', { code: best.leader.code }), until = bars.filter (bar => bar.date <= day.date), today = until.at (-1), before = until.slice (-21, -1)
    const volume = today && before.length ? today.volume / (before.reduce ((sum, bar) => sum + bar.volume, 0) / before.length) : 0
    const traded = 100 * (shanghai.amount / shanghai.amountBefore - 1), flow = ({ code, name, net }) => ({ code, name, value: net, text: signed (net) }), move = ({ code, name, change }) => ({ code, name, value: change, text: percent (change) })
    const pair = ({ best, worst }, barOf) => [best, worst].map (list => barList (list.map (barOf), [...best, ...worst].map (barOf)))
    const runs = [...new Set (held.map (each => each.days))].filter (days => days > 1)
    return [
        { text: `${dayText (day.date)}，上证指数${isOver ? '收于' : `到${day.time}报`}${fixed (shanghai.last)}点，${moved (shanghai.change)}；深证成指${moved (shenzhen.change)}，创业板指${moved (growth.change)}。`, show: () => [shanghai, growth].map (indexChart) },
        ...hasRange (day) ? [{ text: rangeText (day), show: () => indexChart (shanghai) }] : [],
        ...isOver ? [{ text: `上证指数成交${amount (shanghai.amount)}元，比前一天${traded > 0 ? '多' : '少'}${fixed (Math.abs (traded), 1)}%。${first ([[8, '量放出来了，说明分歧和参与都在增加。'], [-8, '和前一天差不多，没有新的资金推动。'], [-100, '量缩了，观望的人多了。']], traded)}`,
                       show: () => barList ([{ name: '前一天', value: shanghai.amountBefore, tone: 'link', text: amount (shanghai.amountBefore) }, { name: '当天', value: shanghai.amount, tone: 'link', text: amount (shanghai.amount) }]) }] : [],
        { text: `沪深A股${rising}只上涨，${falling}只下跌，${width}。${splitText (day)}`, show: () => distribution (steps, { first: -9, width: 2, of: '各涨跌幅的股票数', fill: true }) },
        { text: `每一块是一个行业，块越大，成交额越大。红的在涨，绿的在跌，颜色越深，幅度越大。`, show: () => heatMap (tiles, 3) },
        { text: `领涨的是${best.name}，${moved (best.change)}，${best.rising}只上涨、${best.falling}只下跌；最弱的是${worst.name}，${moved (worst.change)}。`, show: () => pair (industries, move) },
        ...today ? [{ text: `${best.name}里涨得最多的是${best.leader.name}，${moved (best.leader.change)}${isOver ? `，成交量是此前20天平均的${fixed (volume, 1)}倍。${first ([[2, '这么大的量，买的人多，卖的人也多。'], [0.8, '量和平时相当。'], [0, '量不大，卖的人很少。']], volume)}` : '。'}`, show: () => dayChart ({ bars: until, code: best.leader.code }, { fill: true }) }] : [],
        { text: `主力净额最高的是${money.best[0].name}，${signed (money.best[0].net)}元；最低的是${money.worst[0].name}，${signed (money.worst[0].net)}元。净额说的是大单更急着买还是更急着卖。`, show: () => pair (money, flow) },
        { text: limitText (day),
          show: () => slide (...runs.slice (0, 4).map (days => `${days}天：${nameList (held.filter (each => each.days == days))}`), `首日：${nameList (held.filter (each => each.days == 1), 12) || '没有'}`) },
        { text: `以上都已经发生。接下来看三件事：成交能不能跟上，领涨的行业会不会扩散，涨停的股票第二天还有没有人接。`, show: () => slide ('成交：比今天多，还是少', `扩散：${best.name}之外，还有谁`, '承接：今天的涨停，明天怎样开盘') } ]
}
