import { useEffect, type RefObject } from 'react'

/** Scrolls the active tab of a list into sight, also when the list gets smaller, as it does with its window. */
export function useInSight(tab: RefObject<HTMLElement | null>, isActive: boolean) {
  useEffect(() => {
    if (!isActive) return
    const element = tab.current!
    const observer = new ResizeObserver(() => element.scrollIntoView({ block: 'nearest', inline: 'nearest' }))
    observer.observe(element.closest('[role=tablist]')!)
    return () => observer.disconnect()
  }, [isActive])
}
