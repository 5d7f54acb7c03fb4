import { useEffect, useState } from 'react'

const quietFor = 400
const shownAtLeast = 1070
const lingersFor = 400
const longestPaint = 700
const arrivalTakes = 700

/**
 * The unlock screen covers the page until that is ready to be shown. If the vault opens quickly, only velith's mark is
 * seen; once there is a text, it stays long enough to be read.
 */
export function useUnlockTiming(isGating: boolean, isMarkMoving: boolean) {
  const [shownAt, setShownAt] = useState<number>()
  const [step, setStep] = useState<'covered' | 'free' | 'arriving' | 'arrived'>('covered')
  const [isPainted, setPainted] = useState(false)

  if (isGating && (step !== 'covered' || isPainted)) {
    if (step === 'arriving' || step === 'arrived') setShownAt(undefined)
    setStep('covered')
    setPainted(false)
  }
  if (!isGating && step === 'free' && isPainted && !isMarkMoving) setStep('arriving')

  useEffect(() => {
    if (isGating && !isMarkMoving && shownAt === undefined)
      return after(quietFor, () => setShownAt(Date.now()))
  }, [isGating, isMarkMoving, shownAt])

  useEffect(() => {
    if (isGating) return
    const wait = shownAt === undefined ? 0 : Math.max(lingersFor, shownAt + shownAtLeast - Date.now())
    return after(wait, () => setStep('free'))
  }, [isGating, shownAt])

  useEffect(() => {
    if (isGating) return
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setPainted(true))
    })
    // A hidden window gets no frames, so after a while the page counts as painted without them.
    const stopWaiting = after(longestPaint, () => setPainted(true))
    return () => {
      cancelAnimationFrame(frame)
      stopWaiting()
    }
  }, [isGating])

  useEffect(() => {
    if (step === 'arriving') return after(arrivalTakes, () => setStep('arrived'))
  }, [step])

  return {
    isQuiet: shownAt === undefined,
    /** Undefined once the unlock screen has gone. */
    arrival: ({ covered: 'from', free: 'from', arriving: 'to', arrived: undefined } as const)[step],
  }
}

function after(time: number, action: () => void) {
  const timer = setTimeout(action, time)
  return () => clearTimeout(timer)
}
