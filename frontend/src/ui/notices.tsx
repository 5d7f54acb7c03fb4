import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState, type FocusEvent, type MouseEvent } from 'react'
import { toast as show, Toaster, useSonner } from 'sonner'

import { AccountChangedError, errorText, reasonOf } from '@/bridge'

import { classes } from './classes'
import { isFocusLost, returnFocus } from './focus'
import { boundNode } from './jsx/bound-props'
import {
  defaultPlacement,
  noticeGap,
  noticeLimit,
  noticeWidth,
  placeNotices,
  stackHeight,
  type Box,
} from './notice-placement'
import { useOwnPresses } from './own-presses'
import { Spinner } from './spinner'

type Show = typeof show.success

/** A library draws the notices with elements of its own, whose texts `ui/jsx` doesn't bound. */
const withBoundTexts =
  (show: Show): Show =>
  (title, { description, ...options } = {}) =>
    show(boundNode(title), { ...options, description: boundNode(description) })

export const toast = Object.assign(withBoundTexts(show), {
  success: withBoundTexts(show.success),
  info: withBoundTexts(show.info),
  warning: withBoundTexts(show.warning),
  error: withBoundTexts(show.error),
  dismiss: show.dismiss,
  getToasts: show.getToasts,
  getHistory: show.getHistory,
})

/** A handler for the failure of an action that was started from a page, a menu or a button. */
export function reportFailure(title: string) {
  return (failure: unknown) => {
    if (failure instanceof AccountChangedError) return
    console.error(`[${title}]`, failure)
    toast.error(title, { description: reasonOf(failure) })
  }
}

export function settingSaveFailed(failure: unknown) {
  console.error('[Settings] Could not save a setting:', failure)
  toast.error('Could not save the setting', {
    id: 'unsaved-setting',
    description: `It applies until you quit velith. ${errorText(failure)}`,
  })
}

/** The notice stays until it is dismissed: the settings that the person chose aren't in effect. */
export function settingsUnread(what: string, failure: unknown) {
  toast.error(`Could not read your ${what}`, {
    description: `The usual ones hold until the file is corrected and velith starts again. ${errorText(failure)}`,
    duration: Infinity,
  })
}

/** Shows the notices of this window. */
export function ToastHost() {
  return (
    <div {...useOwnPresses(usePointerSinceNotice())} {...useFocusReturn()}>
      <Notices />
    </div>
  )
}

/**
 * Gives the focus back when the notice goes that has it. The library would do so only when the last notice goes, and
 * even if somebody types elsewhere by then. So it hears of no focus.
 */
function useFocusReturn() {
  const host = useRef<HTMLDivElement>(null)
  const owner = useRef<HTMLElement>(null)
  useEffect(() => {
    const observer = new MutationObserver(() => {
      if (!owner.current || !isFocusLost()) return
      returnFocus(owner.current)
      owner.current = null
    })
    observer.observe(host.current!, { childList: true, subtree: true })
    return () => observer.disconnect()
  }, [])
  const isElsewhere = (element: Element | null) => element !== null && !host.current!.contains(element)
  return {
    ref: host,
    onFocusCapture(event: FocusEvent) {
      event.stopPropagation()
      if (isElsewhere(event.relatedTarget)) owner.current = event.relatedTarget as HTMLElement
    },
    onBlurCapture(event: FocusEvent) {
      if (isElsewhere(event.relatedTarget)) owner.current = null
    },
  }
}

/**
 * A notice can appear under a pointer that is clicking. Its buttons take presses once the pointer has come to them, or
 * once there was time to see them.
 */
function usePointerSinceNotice() {
  const newest = useSonner().toasts[0]?.id
  const pointer = useRef({ x: 0, y: 0 })
  const appeared = useRef({ x: 0, y: 0, at: 0 })
  useEffect(() => {
    const note = ({ clientX: x, clientY: y }: PointerEvent) => void (pointer.current = { x, y })
    addEventListener('pointermove', note, { passive: true })
    return () => removeEventListener('pointermove', note)
  }, [])
  useLayoutEffect(() => {
    appeared.current = { ...pointer.current, at: performance.now() }
  }, [newest])
  return ({ clientX, clientY }: MouseEvent) => {
    const { x, y, at } = appeared.current
    return Math.hypot(clientX - x, clientY - y) > 16 || performance.now() - at > 1000
  }
}

function Notices() {
  const { side, right, inset, behindDialogs } = usePlacement()
  const offset = { right, [side]: inset }
  return (
    <Toaster
      position={`${side}-right`}
      offset={offset}
      mobileOffset={offset}
      visibleToasts={noticeLimit}
      gap={noticeGap}
      duration={5000}
      hotkey={[]}
      closeButton
      style={
        {
          '--width': `${noticeWidth}px`,
          // Notices lie above the backdrop of a dialog (50) but below a menu (60), which the person has just opened.
          zIndex: behindDialogs ? 40 : 55,
          transition,
        } as React.CSSProperties
      }
      icons={icons}
      toastOptions={{ unstyled: true, closeButtonAriaLabel: 'Dismiss', classNames: looks }}
    />
  )
}

const transition = [
  ...['right', 'bottom', 'top'].map(side => `${side} var(--duration-panel) var(--ease-standard)`),
  'transform 400ms',
].join()

const icons = {
  success: <CircleCheck size={16} className="text-success-mark" aria-hidden />,
  info: <Info size={16} aria-hidden />,
  warning: <TriangleAlert size={16} className="text-warning-mark" aria-hidden />,
  error: <CircleAlert size={16} className="text-destructive-mark" aria-hidden />,
  loading: <Spinner />,
  close: <X size={14} aria-hidden />,
}

const looks = {
  toast: classes(
    // While a dialog is open, the rest of the page takes no clicks, but notices do.
    'pointer-events-auto flex w-(--width) items-start gap-2 rounded-md border border-border bg-popover p-3 pr-9 font-brand text-base text-popover-foreground shadow-dialog',
    // A notice behind the front one has the height of that one: a longer text would stick out below.
    'data-[expanded=false]:data-[front=false]:overflow-hidden data-[expanded=false]:data-[front=false]:*:opacity-0',
  ),
  icon: 'mt-0.5 shrink-0 empty:hidden',
  content: 'min-w-0 grow select-text wrap-anywhere',
  title: 'font-medium',
  description: 'text-sm whitespace-pre-line text-muted-foreground',
  actionButton: 'h-6 shrink-0 rounded-sm bg-accent px-2 font-medium text-accent-foreground',
  closeButton:
    'absolute top-2 right-2 grid size-6 place-items-center rounded-sm hover:bg-accent hover:text-accent-foreground',
}

function usePlacement() {
  const notices = useSonner().toasts.length
  const [placement, setPlacement] = useState(defaultPlacement)

  useEffect(() => {
    // Terminals change the page all the time: nothing watches it without need.
    if (notices === 0) return setPlacement(defaultPlacement)
    let frame = 0
    const place = () => {
      frame = 0
      const front = document.querySelector('[data-sonner-toast][data-front="true"]')
      const next = placeNotices({
        width: innerWidth,
        height: innerHeight,
        stack: stackHeight(notices, front?.getBoundingClientRect().height ?? 0),
        dialogs: openDialogs().flatMap(dialog => dialogBoxes(dialog)),
        avoided: [...document.querySelectorAll('[data-toast-avoid]')].flatMap(boxOf),
      })
      setPlacement(old => (JSON.stringify(old) === JSON.stringify(next) ? old : next))
    }
    const request = () => (frame ||= requestAnimationFrame(place))

    request()
    const observer = new MutationObserver(request)
    observer.observe(document.documentElement, {
      childList: true,
      subtree: true,
      attributeFilter: ['data-open', 'data-closed', 'data-toast-avoid'],
    })
    const events = ['resize', 'animationend', 'transitionend']
    for (const event of events) addEventListener(event, request)
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      for (const event of events) removeEventListener(event, request)
    }
  }, [notices])

  return placement
}

const openDialogs = () => [
  ...document.querySelectorAll('[role="dialog"][data-open], [role="alertdialog"][data-open]'),
]

/** An element that fills the window is the backdrop of a dialog: the boxes inside of it count instead. */
function dialogBoxes(element: Element, depth = 4): Box[] {
  const boxes = boxOf(element)
  return boxes.flatMap(box => {
    const fillsWindow = box.right - box.left >= innerWidth * 0.9 && box.bottom - box.top >= innerHeight * 0.9
    if (!fillsWindow || depth === 0) return [box]
    const inner = [...element.children].flatMap(child => dialogBoxes(child, depth - 1))
    return inner.length > 0 ? inner : [box]
  })
}

function boxOf(element: Element): Box[] {
  const { left, top, right, bottom } = element.getBoundingClientRect()
  const isShown = right > left && bottom > top && getComputedStyle(element).visibility !== 'hidden'
  return isShown ? [{ left, top, right, bottom }] : []
}
