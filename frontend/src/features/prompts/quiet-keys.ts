import { useEffect, useState } from 'react'

const pause = 500

/** True once no key has been pressed for a moment: keys that come later are meant for what has appeared. */
export function useQuietKeys(): boolean {
  const [isQuiet, setQuiet] = useState(false)
  useEffect(() => {
    if (isQuiet) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const wait = () => {
      clearTimeout(timer)
      timer = setTimeout(() => setQuiet(true), pause)
    }
    wait()
    addEventListener('keydown', wait, { capture: true })
    return () => {
      clearTimeout(timer)
      removeEventListener('keydown', wait, { capture: true })
    }
  }, [isQuiet])
  return isQuiet
}
