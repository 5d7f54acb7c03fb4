import { Monitor } from 'lucide-react'
import {
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type FocusEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
} from 'react'
import { create } from 'zustand'

import { classes } from '@/ui/classes'
import { focusHome, isDialogOpen, isInMenu } from '@/ui/focus'
import { Segments } from '@/ui/segments'

import { keepClear } from '../transfers/clearance'
import type { Browser } from './browser'
import { useDesktopDrops } from './drag'
import { FilePane } from './file-pane'

type Where = 'local' | 'server'

/** Below this width one side shows at a time. */
const widthForBoth = 700
const leastSide = 240

/** The local side's share of the width. */
const useShare = create(() => ({ share: 0.5 }))

/** The side that had the keyboard, for when its tab comes back. */
const lastSides = new WeakMap<Browser, Where>()

interface Props {
  local: Browser
  /** Undefined while there is no session that can be used. */
  server: Browser | undefined
  serverName: string
  /** What stands on the server's side. */
  children: (toOtherSide: () => void) => ReactNode
  /** Changes when the server's side shows something else, which may then want the keyboard. */
  stage?: string
  isFocused: boolean
  /** Something on the server's side waits for an answer. */
  needsPerson?: boolean
  /** Shows above this computer's files while those hide the server's side. */
  lostBand?: ReactNode
}

/** This computer's files, and beside them `children`: the server's files, or what leads to them, such as a search. */
export function TwoSides({
  local,
  server,
  serverName,
  children,
  stage,
  isFocused,
  needsPerson,
  lostBand,
}: Props) {
  const area = useRef<HTMLDivElement>(null)
  const isNarrow = useIsNarrow(area)
  const share = useShare(state => state.share)
  const [active, setActive] = useState<Where>(lastSides.get(local) ?? 'server')
  const shows = (where: Where) => !isNarrow || active === where

  useLayoutEffect(() => {
    if (isNarrow && needsPerson) setActive('server')
  }, [isNarrow, needsPerson])

  useDesktopDrops(area, server)
  useReadOnReturn(local)

  useLayoutEffect(() => {
    lastSides.set(local, active)
    const side = area.current!.querySelector<HTMLElement>(`[data-files-side=${active}]`)
    if (isFocused && side) focusInside(side)
  }, [active, isFocused, stage])

  const sideProps = (where: Where) => ({
    'data-files-side': where,
    // When this tab or page gets the keyboard, it goes to the side that had it last.
    ...(active === where && { 'data-pane-focus': 'latest', ...focusHome }),
    tabIndex: -1,
    onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
      setActive(where)
      if (target === currentTarget) focusInside(currentTarget)
    },
  })

  return (
    <div ref={area} className="flex size-full min-w-0 flex-col">
      {isNarrow && (
        <div className="px-3 pt-2">
          <Segments
            label="Side"
            value={active}
            onChange={setActive}
            options={[
              { value: 'local', label: 'This computer' },
              { value: 'server', label: serverName },
            ]}
          />
        </div>
      )}
      <div className="flex min-h-0 grow">
        {shows('local') && (
          <div
            {...sideProps('local')}
            style={{
              width: isNarrow ? '100%' : `clamp(${leastSide}px, ${share * 100}%, 100% - ${leastSide}px)`,
            }}
            className="shrink-0 outline-none"
          >
            <FilePane
              browser={local}
              other={server}
              toOtherSide={() => setActive('server')}
              band={isNarrow && lostBand}
              title={
                <>
                  <Monitor size={16} className="shrink-0" aria-hidden />
                  <span className="truncate">This computer</span>
                </>
              }
            />
          </div>
        )}
        {!isNarrow && <Divider area={area} share={share} />}
        {shows('server') && (
          <div
            {...sideProps('server')}
            ref={keepClear}
            className={classes(
              'flex min-w-0 grow basis-0 overflow-y-auto outline-none',
              // A pane leaves the room for the panel of transfers in its list.
              'not-has-[>section]:scroll-pb-(--covered) not-has-[>section]:pb-(--covered)',
            )}
          >
            {children(() => setActive('local'))}
          </div>
        )}
      </div>
    </div>
  )
}

function focusInside(side: HTMLElement) {
  const { activeElement } = document
  if (activeElement !== side && side.contains(activeElement)) return
  if (isDialogOpen() || isInMenu()) return
  const target = side.querySelector<HTMLElement>('[data-pane-focus]') ?? side
  target.focus({ preventScroll: true })
}

function useIsNarrow(area: RefObject<HTMLElement | null>) {
  const [isNarrow, setNarrow] = useState(false)
  useLayoutEffect(() => {
    const element = area.current!
    // While a tab hides the page, it has no width at all.
    const measure = () => element.clientWidth > 0 && setNarrow(element.clientWidth < widthForBoth)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return isNarrow
}

/** Reads the local folder again when somebody comes back to this window or tab: other programs can have changed it. */
function useReadOnReturn(local: Browser) {
  useEffect(() => {
    const read = () => void local.readAgain()
    if (local.getState().path) read()
    addEventListener('focus', read)
    return () => removeEventListener('focus', read)
  }, [local])
}

function Divider({ area, share }: { area: RefObject<HTMLElement | null>; share: number }) {
  const moveTo = (share: number) => {
    const least = leastSide / area.current!.clientWidth
    useShare.setState({ share: Math.min(1 - least, Math.max(least, share)) })
  }
  const follow = ({ currentTarget, pointerId, clientX }: PointerEvent) => {
    const { left, width } = area.current!.getBoundingClientRect()
    if (currentTarget.hasPointerCapture(pointerId)) moveTo((clientX - left) / width)
  }
  return (
    <div
      role="separator"
      aria-label="Width of the sides"
      aria-orientation="vertical"
      aria-valuenow={Math.round(share * 100)}
      tabIndex={0}
      onMouseDown={event => event.preventDefault()}
      onPointerDown={event => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={follow}
      onDoubleClick={() => moveTo(0.5)}
      onKeyDown={({ key }) => moveTo(share + ({ ArrowLeft: -0.05, ArrowRight: 0.05 }[key] ?? 0))}
      // The line can be grabbed a little to its right, but not to its left, where the list has its scroll bar.
      className="relative z-10 w-px shrink-0 cursor-col-resize bg-border outline-offset-0 before:absolute before:inset-y-0 before:left-0 before:w-2"
    />
  )
}
