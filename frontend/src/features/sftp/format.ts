const units = ['KB', 'MB', 'GB', 'TB', 'PB']
const counts = new Intl.NumberFormat('en')

/** "1,920". */
export const formatCount = (count: number) => counts.format(count)

/** "1 item", "1,920 items". */
export const countOf = (count: number, noun: string) =>
  `${formatCount(count)} ${noun}${count === 1 ? '' : 's'}`

/** "812 B", "4.1 KB", "240 MB"; a KB has 1024 bytes, as in the limits that the back end names. */
export function formatSize(bytes: number): string {
  if (bytes < 1000) return `${Math.round(bytes)} B`
  let size = bytes / 1024
  let unit = 0
  for (; size >= 999.5 && unit < units.length - 1; unit++) size /= 1024
  return `${size.toFixed(size < 99.95 ? 1 : 0)} ${units[unit]}`
}

/** "4,198 bytes". */
export const exactSize = (bytes: number) => countOf(bytes, 'byte')

const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
const twoDigits = (number: number) => String(number).padStart(2, '0')
const dayOf = (date: Date) => `${date.getDate()} ${months[date.getMonth()]}`
/** "9:12". */
export const timeOf = (date: Date) => `${date.getHours()}:${twoDigits(date.getMinutes())}`

/** "today 9:12", "yesterday", "2 Mar", "2 Mar 2024"; from seconds, as listings have them. */
export function formatDate(seconds: number, now = new Date()): string {
  const date = new Date(seconds * 1000)
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (Number.isNaN(date.getTime())) return ''
  if (date.toDateString() === now.toDateString()) return `today ${timeOf(date)}`
  if (date.toDateString() === yesterday.toDateString()) return 'yesterday'
  return date.getFullYear() === now.getFullYear() ? dayOf(date) : `${dayOf(date)} ${date.getFullYear()}`
}

/** "2 Mar 2024, 9:12:05". */
export function exactDate(seconds: number): string {
  const date = new Date(seconds * 1000)
  if (Number.isNaN(date.getTime())) return ''
  return `${dayOf(date)} ${date.getFullYear()}, ${timeOf(date)}:${twoDigits(date.getSeconds())}`
}
