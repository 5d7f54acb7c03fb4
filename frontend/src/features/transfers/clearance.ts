import { create } from 'zustand'

/** The panel of transfers while it shows. */
export const usePanel = create<{ panel: HTMLElement | null }>(() => ({ panel: null }))

/**
 * Keeps in `--covered` how much of the element's lower end lies under the panel. With that as its padding, the element
 * shows or scrolls all of its content above the panel. Gives the function that ends this, as React wants it from a ref.
 */
export function keepClear(element: HTMLElement | null) {
  if (!element) return undefined
  const measure = () => {
    const { left, right, bottom } = element.getBoundingClientRect()
    const panel = usePanel.getState().panel?.getBoundingClientRect()
    const isUnder = panel && left < panel.right && panel.left < right
    element.style.setProperty('--covered', `${isUnder ? Math.max(0, bottom - panel.top) : 0}px`)
  }
  const observer = new ResizeObserver(measure)
  const observe = () => {
    observer.disconnect()
    observer.observe(element)
    const { panel } = usePanel.getState()
    if (panel) observer.observe(panel)
  }
  observe()
  const release = usePanel.subscribe(observe)
  return () => {
    release()
    observer.disconnect()
  }
}
