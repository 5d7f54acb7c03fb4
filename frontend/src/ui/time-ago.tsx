import { useEffect, useState } from 'react'

import { timeAgo } from './time'

/** Goes on as time passes: a page can stay open for days. */
export function TimeAgo({ time }: { time: number }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 60_000)
    return () => clearInterval(timer)
  }, [])
  return timeAgo(time, now)
}
