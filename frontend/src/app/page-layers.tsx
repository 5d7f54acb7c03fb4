import { useContext, useLayoutEffect, useRef, useState, type ContextType, type ReactNode } from 'react'
import {
  UNSAFE_DataRouterStateContext as RouterStateContext,
  UNSAFE_LocationContext as LocationContext,
  useOutlet,
} from 'react-router'

import { classes } from '@/ui/classes'
import { readThemeToken } from '@/ui/theme-tokens'

export interface Fade {
  duration: number
  delay?: number
}

interface Page {
  key: string
  outlet: ReactNode
  location: ContextType<typeof LocationContext>
  router: NonNullable<ContextType<typeof RouterStateContext>>
}

type Matches = Page['router']['matches']

const longestExit = 1000

/**
 * Shows the routed page. When `keyOf` gives another key, the new page is there at once. The old one lies above it,
 * unchanged and out of reach, until it has faded.
 */
export function PageLayers({
  keyOf,
  exitOf,
  className,
}: {
  keyOf: (matches: Matches) => string
  /** How a page that is left fades out. Undefined if it disappears at once. */
  exitOf: (matches: Matches, locationState: unknown) => Fade | undefined
  className?: string
}) {
  const router = useContext(RouterStateContext)!
  const page: Page = {
    key: keyOf(router.matches),
    outlet: useOutlet(),
    location: useContext(LocationContext),
    router,
  }
  const [last, setLast] = useState(page)
  const [leaving, setLeaving] = useState<Page[]>([])
  const remove = (key: string) => setLeaving(pages => pages.filter(page => page.key !== key))

  if (last.router !== router) {
    setLast(page)
    if (last.key !== page.key) {
      const others = leaving.filter(({ key }) => key !== page.key)
      setLeaving(exitOf(last.router.matches, last.location.location.state) ? [...others, last] : others)
    }
  }
  return (
    <div className={classes('relative grid grid-cols-[minmax(0,1fr)]', className)}>
      {[page, ...leaving].map((shown, place) => (
        <Layer
          key={shown.key}
          page={shown}
          place={place}
          exit={place === 0 ? undefined : exitOf(shown.router.matches, shown.location.location.state)}
          onGone={() => remove(shown.key)}
        />
      ))}
    </div>
  )
}

function Layer({
  page,
  place,
  exit,
  onGone,
}: {
  page: Page
  place: number
  exit: Fade | undefined
  onGone: () => void
}) {
  const layer = useRef<HTMLDivElement>(null)
  const isLeaving = exit !== undefined
  const hasLeft = useRef(false)

  useLayoutEffect(() => {
    const element = layer.current!
    if (!isLeaving) {
      // This page was fading out, and is wanted again.
      if (hasLeft.current) fade(element, 1, { duration: 200 }).catch(() => {}) // fails when the page leaves again
      hasLeft.current = false
      return
    }
    hasLeft.current = true
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => void fade(element, 0, exit).then(onGone, () => {}))
    })
    const timer = setTimeout(onGone, longestExit)
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
  }, [isLeaving])

  return (
    <div
      ref={layer}
      inert={isLeaving}
      aria-hidden={isLeaving || undefined}
      // Of several leaving pages, the first to leave lies on top.
      style={isLeaving ? { zIndex: 60 - Math.min(place, 4) } : undefined}
      // If the leaving page took room, the new one would jump under the pointer at the end of the fade.
      className={classes('col-start-1 row-start-1 min-h-0 min-w-0', isLeaving && 'absolute inset-0')}
    >
      <LocationContext value={page.location}>
        <RouterStateContext value={page.router}>{page.outlet}</RouterStateContext>
      </LocationContext>
    </div>
  )
}

/** Fades the element from the opacity that it has now, and ends an earlier fade. */
function fade(element: HTMLElement, opacity: number, { duration, delay }: Fade) {
  const now = getComputedStyle(element).opacity
  for (const earlier of element.getAnimations()) earlier.cancel()
  const easing = readThemeToken('--ease-swap')
  return element.animate([{ opacity: now }, { opacity }], { duration, delay, easing, fill: 'both' }).finished
}
