import { useEffect, useState } from 'react'

/** True once no key was pressed for that long. */
export function useQuietKeys(time: number): boolean {
  const [isQuiet, setQuiet] = useState(false)
  useEffect(() => {
    let timer = setTimeout(() => setQuiet(true), time)
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(() => setQuiet(true), time)
    }
    addEventListener('keydown', wait, { capture: true })
    return () => {
      clearTimeout(timer)
      removeEventListener('keydown', wait, { capture: true })
    }
  }, [time])
  return isQuiet
}
