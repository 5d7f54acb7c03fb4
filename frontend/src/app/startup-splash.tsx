import { useEffect, useRef } from 'react'
import { create } from 'zustand'

import { BrandMark } from '@/ui/brand-mark'
import { springCurve } from '@/ui/springs'
import { readThemeToken } from '@/ui/theme-tokens'

/**
 * At the start, velith's logo is drawn on an empty page, then flies onto the logo of the screen that comes up. While it
 * is being drawn (`writing`), the screens don't show their contents yet.
 */
export const useStartupSplashStore = create(() => ({ active: false, writing: false }))

let hasStarted = false

/** Starts the animation of the start-up mark, at most once until the page is loaded again. */
export function startSplash() {
  if (hasStarted) return
  hasStarted = true
  useStartupSplashStore.setState({ active: true, writing: true })
}

const endWriting = () => useStartupSplashStore.setState({ writing: false })
const endSplash = () => useStartupSplashStore.setState({ active: false, writing: false })

const longestSplash = 4000
const longestSearch = 2000
const longestMove = 1200

export function StartupSplash() {
  const { active, writing } = useStartupSplashStore()
  const overlay = useRef<HTMLDivElement>(null)

  useEffect(() => {
    if (!active) return
    const timer = setTimeout(endSplash, longestSplash)
    return () => clearTimeout(timer)
  }, [active])
  useEffect(() => {
    if (active && !writing) return travel(overlay.current!, endSplash)
  }, [active, writing])

  if (!active) return null
  return (
    <div
      ref={overlay}
      data-drag-region
      className="fixed inset-x-0 top-(--header-height) bottom-0 z-100 grid place-items-center"
    >
      <div className="pointer-events-none absolute inset-0 border-t border-border bg-background" />
      <BrandMark className="splash-mark relative size-24" onAnimationEnd={endWriting} />
    </div>
  )
}

interface Move {
  x: number
  y: number
  scale: number
}

const isNear = (a: Move, b: Move) =>
  Math.abs(a.x - b.x) < 0.5 && Math.abs(a.y - b.y) < 0.5 && Math.abs(a.scale - b.scale) < 0.01

const transformOf = ({ x, y, scale }: Move) => `translate(${x}px, ${y}px) scale(${scale})`

/** Moves the start-up logo onto the logo of the screen below, and follows if that one moves. */
function travel(overlay: HTMLElement, end: () => void): () => void {
  const [background, mark] = overlay.children as unknown as [HTMLElement, SVGElement]
  const leave = { duration: 450, delay: 80, easing: readThemeToken('--ease-swap'), fill: 'forwards' } as const
  const spring = springCurve('gentle')
  const began = performance.now()
  let home: DOMRect | undefined
  let target: HTMLElement | SVGElement | undefined
  let move: Move | undefined
  let flight: Animation | undefined
  let timer = 0
  let frame = requestAnimationFrame(step)

  function step() {
    frame = requestAnimationFrame(step)
    if (!target) {
      target = findTarget(overlay)
      if (target) home = mark.getBoundingClientRect()
      else if (performance.now() - began > longestSearch) fadeOut()
      return
    }
    const next = moveTo(target, home!)
    if (move) {
      if (!isNear(move, next)) fly(next)
    } else if (isNear(next, { x: 0, y: 0, scale: 1 })) end()
    else if (matchMedia('(prefers-reduced-motion: reduce)').matches) fadeOut()
    else {
      background.animate([{ opacity: 1 }, { opacity: 0 }], leave)
      timer = window.setTimeout(end, longestMove)
      fly(next)
    }
  }

  function fly(next: Move) {
    const from = getComputedStyle(mark).transform
    flight?.cancel()
    move = next
    flight = mark.animate([{ transform: from }, { transform: transformOf(next) }], {
      duration: spring.duration * 1000,
      easing: spring.easing,
      fill: 'forwards',
    })
    flight.onfinish = end
  }

  function fadeOut() {
    cancelAnimationFrame(frame)
    mark.classList.remove('splash-mark')
    overlay.animate([{ opacity: 1 }, { opacity: 0 }], leave).onfinish = end
  }

  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
}

const findTarget = (overlay: HTMLElement) =>
  [...document.querySelectorAll<HTMLElement | SVGElement>('[data-brand-mark]')].find(
    mark => !overlay.contains(mark) && !mark.closest('[inert]') && mark.getBoundingClientRect().width > 0,
  )

function moveTo(target: Element, home: DOMRect): Move {
  const place = target.getBoundingClientRect()
  return {
    x: place.left + place.width / 2 - (home.left + home.width / 2),
    y: place.top + place.height / 2 - (home.top + home.height / 2),
    scale: place.width / home.width,
  }
}
