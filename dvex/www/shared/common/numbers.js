// Figures as the terminal writes them.

// The colour of percent or money. What is shown as 0.00 has none.
function toneOf (number)
{
    if (number >= 0.005)
        return 'up'
    return number <= -0.005 ? 'down' : 'flat'
}

// As the terminal rounds: half a cent goes up.
const fixed = (number, digits = 2) => (number + Math.sign (number) * 10 ** (-digits - 8)).toFixed (digits)
const percent = number => (number >= 0.005 ? '+' : '') + fixed (number, 2).replace ('-0.00', '0.00') + '%'
const toned = (value, text = percent (value)) => html`<span class=${toneOf (value)}>${text}</span>`       // in its colour
const priceText = (price, code) => fixed (price, code.startsWith ('SH9') ? 3 : 2)            // shares traded in dollars

const sumOf = values => values.reduce ((sum, value) => sum + value, 0)
const meanOf = values => sumOf (values) / values.length

// What several days brought, from the change of each in percent.
const compounded = changes => 100 * changes.reduce ((all, change) => all * (1 + change / 100), 1) - 100

function amount (number, digits = 2)
{
    const size = Math.abs (number)
    if (size >= 1e12)
        return fixed (number / 1e12, digits) + '万亿'
    if (size >= 1e8)
        return fixed (number / 1e8, digits) + '亿'
    if (size >= 1e4)
        return fixed (number / 1e4, digits) + '万'
    return Number.isInteger (number) ? String (number) : fixed (number, digits)
}

// Money that came or went.
const signed = (number, digits = 2) => (number > 0 ? '+' : '') + amount (number, digits)

// "2024-05-10" as texts name it, and as lists and charts do.
const dayText = date => +date.slice (5, 7) + '月' + +date.slice (8, 10) + '日'
const shortDay = date => date.slice (5, 10)
const weekday = date => '星期' + '日一二三四五六'[new Date (date.slice (0, 10)).getUTCDay()]

// The text of the first case that a value reaches: [[least value, text], …].
const textFor = (value, cases) => cases.find (([least]) => value >= least)[1]

function moved (change)
{
    if (toneOf (change) == 'flat')
        return '持平'
    return (change > 0 ? '上涨' : '下跌') + fixed (Math.abs (change)) + '%'
}
