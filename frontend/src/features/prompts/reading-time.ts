import { useEffect, useRef, useState } from 'react'

/** Nobody can have read a question sooner after it has appeared. */
const arrival = 500
/** For a question in the place of an unanswered one: somebody about to answer that may not see that it has left. */
const replaced = 2000

/** How soon after another question has left the next counts as taking its place. Somebody sees a later one appear. */
const atOnce = 100

/** When a question last left that nobody had answered in this window. */
let abandonedAt = -Infinity

/**
 * For a question that comes unasked: whether somebody can have read it by now. `noteAnswer` is for every answer that
 * is given here: the next question is expected then, and takes an answer at once.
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
