import { useEffect, useRef, useState } from 'react'

/** Nobody can have read a question sooner. */
const arrival = 500
/** Somebody who was about to answer another one doesn't see at once that it has left. */
const replaced = 2000

/** The next one that waited is drawn with the leaving of the last. What comes later is seen to come. */
const atOnce = 100

/** When a question last left that nobody had answered in this window. */
let abandonedAt = -Infinity

/**
 * For a question that comes by itself: whether somebody can have read it by now. `noteAnswer` is for every answer that
 * is given here. Where the next question takes the place of an answered one, it is expected there and takes one at once.
 */
export function useReadingTime(question: unknown) {
  const [read, setRead] = useState<{ question: unknown }>()
  const isAnswered = useRef(false)
  useEffect(() => {
    const wait = isAnswered.current ? 0 : performance.now() - abandonedAt < atOnce ? replaced : arrival
    isAnswered.current = false
    const timer = setTimeout(() => setRead({ question }), wait)
    return () => {
      clearTimeout(timer)
      if (!isAnswered.current) abandonedAt = performance.now()
    }
  }, [question])
  return {
    isReadable: read !== undefined && read.question === question,
    noteAnswer: () => void (isAnswered.current = true),
  }
}
