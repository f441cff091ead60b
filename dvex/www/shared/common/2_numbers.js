// Figures as the terminal writes them.
const toneOf = number => number >= 0.005 ? 'up' : number <= -0.005 ? 'down' : 'flat'          // of percent or money: what is shown as 0.00 has no colour
const fixed = (number, digits = 2) => (number + Math.sign (number) * 10 ** (-digits - 8)).toFixed (digits)       // as the terminal rounds
const percent = number => (number >= 0.005 ? '+' : '') + fixed (number, 2).replace ('-0.00', '0.00') + '%'
const priceText = (price, code) => fixed (price, code.startsWith ('SH9') ? 3 : 2)            // shares traded in dollars
function amount (number, digits = 2)
{
    const size = Math.abs (number)
    return size >= 1e12 ? fixed (number / 1e12, digits) + '万亿' : size >= 1e8 ? fixed (number / 1e8, digits) + '亿' : size >= 1e4 ? fixed (number / 1e4, digits) + '万'
         : Number.isInteger (number) ? String (number) : fixed (number, digits)
}
const signed = (number, digits = 2) => (number > 0 ? '+' : '') + amount (number, digits)     // money that came or went

// "2024-05-10" as texts name it, and as lists and charts do.
const dayText = date => +date.slice (5, 7) + '月' + +date.slice (8, 10) + '日'
const shortDay = date => date.slice (5, 10)
const weekday = date => '星期' + '日一二三四五六'[new Date (date.slice (0, 10)).getUTCDay()]
const moved = change => toneOf (change) == 'flat' ? '持平' : (change > 0 ? '上涨' : '下跌') + fixed (Math.abs (change)) + '%'
