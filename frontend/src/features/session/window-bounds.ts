import { useEffect, useRef, type RefObject } from 'react'

import { callCommand, insideShell, listenEvent, listenWindowEvent, shell } from '@/bridge'

const calm = 100

/** Tells the back end where this window and its tabs lie on the screen, once they have come to rest. */
export function useWindowBounds(strip: RefObject<HTMLElement | null>, windowId: string | null, tabs: string) {
  const sizes = useRef<ResizeObserver>(undefined)
  useEffect(() => {
    const element = strip.current
    if (!element || !insideShell()) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const reportSoon = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        report(element, windowId).catch(failure => console.warn('[Session] Bounds not reported:', failure))
      }, calm)
    }
    const observer = (sizes.current = new ResizeObserver(reportSoon))
    for (const part of [document.body, element]) observer.observe(part)
    element.addEventListener('scroll', reportSoon, { capture: true, passive: true })
    // A window that was hidden while a drag moved it gets no "window-moved", so it also reports when the drag ends.
    const moves = [listenWindowEvent('window-moved', reportSoon), listenEvent('drag-end', reportSoon)]
    return () => {
      clearTimeout(timer)
      observer.disconnect()
      element.removeEventListener('scroll', reportSoon, { capture: true })
      for (const listener of moves) listener.then(release => release()).catch(() => {})
    }
  }, [windowId])
  // `observe` reports a tab even if it was observed before, so a new order of the tabs is reported too.
  useEffect(() => {
    for (const tab of strip.current?.querySelectorAll('[data-tab-id]') ?? []) sizes.current?.observe(tab)
  }, [windowId, tabs])
}

async function report(strip: HTMLElement, windowId: string | null) {
  const { label } = shell()
  const [position, size, scale] = await Promise.all([
    callCommand('plugin:window|outer_position', { label }),
    callCommand('plugin:window|outer_size', { label }),
    callCommand('plugin:window|scale_factor', { label }),
  ])
  const x = position.x / scale
  const tabPositions = [...strip.querySelectorAll<HTMLElement>('[data-tab-id]')].map(tab => {
    const { left, width } = tab.getBoundingClientRect()
    return { tabId: tab.dataset.tabId!, x: x + left, width }
  })
  const bounds = {
    x,
    y: position.y / scale,
    width: size.width / scale,
    height: size.height / scale,
    tabBarHeight: strip.getBoundingClientRect().bottom,
    tabPositions,
  }
  await callCommand('session_register_window_bounds', { windowId, bounds })
}
