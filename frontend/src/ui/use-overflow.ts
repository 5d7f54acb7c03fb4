import { useEffect, useState, type RefObject } from 'react'

/** Whether a row holds more than fits into it; it is looked at again when `content` changes. */
export function useOverflow(row: RefObject<HTMLElement | null>, content: unknown): boolean {
  const [isFull, setFull] = useState(false)
  useEffect(() => {
    const element = row.current!
    const observer = new ResizeObserver(() => setFull(element.scrollWidth > element.clientWidth))
    observer.observe(element)
    return () => observer.disconnect()
  }, [content])
  return isFull
}
