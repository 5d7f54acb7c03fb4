import { useEffect, useState } from 'react'

/** True once that many milliseconds have passed. */
export function useAfter(time: number): boolean {
  const [isOver, setOver] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setOver(true), time)
    return () => clearTimeout(timer)
  }, [time])
  return isOver
}
