import { useEffect, useRef, useState } from 'react'

/** Nobody can have read a question sooner after it has appeared. */
const arrival = 1000
/** The same for a question that replaces an unanswered one: somebody about to answer the old one may not notice. */
const replaced = 2000

/** A question that appears this soon after another has left replaces it. After a longer gap, one sees it appear. */
const atOnce = 100

/** When a question last left that nobody had answered in this window. */
let abandonedAt = -Infinity

/**
 * For a question that comes unasked: whether somebody can have read it by now. `noteAnswer` is to be called with every
 * answer: whoever has just answered expects the next question, so that one takes an answer at once, as does one that
 * `isExpected`.
 */
export function useReadingTime(question: unknown, isExpected = false) {
  const [read, setRead] = useState<{ question: unknown }>()
  const isAnswered = useRef(false)
  useEffect(() => {
    const wait =
      isAnswered.current || isExpected ? 0 : performance.now() - abandonedAt < atOnce ? replaced : arrival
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
