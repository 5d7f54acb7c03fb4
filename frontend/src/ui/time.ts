const units = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const

const relative = new Intl.RelativeTimeFormat('en', { numeric: 'auto' })

/** "26 Dec 2026, 09:12", in the desktop's time zone. */
export const dayAndTime = (time: number) =>
  new Date(time).toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short' })

/** "2 minutes ago", "yesterday". */
export function timeAgo(time: number, now = Date.now()): string {
  const seconds = Math.round((now - time) / 1000)
  for (const [unit, length] of units)
    if (seconds >= length) return relative.format(-Math.floor(seconds / length), unit)
  return 'just now'
}
