/** Damped springs of mass 1 that run from 0 to 1. */
const springs = {
  snappy: { stiffness: 400, damping: 25 },
  gentle: { stiffness: 300, damping: 25 },
  press: { stiffness: 400, damping: 17 },
  bouncy: { stiffness: 400, damping: 20 },
}

export type Spring = keyof typeof springs

const fallback = 'cubic-bezier(0.34, 1.36, 0.64, 1)'
const settled = 0.001
const samplesPerSecond = 60

/** The curve as an easing, with the seconds until nobody sees the spring move any more. */
export function springCurve(spring: Spring): { easing: string; duration: number } {
  const { stiffness, damping } = springs[spring]
  const decay = damping / 2
  const frequency = Math.sqrt(stiffness - decay ** 2)
  const at = (time: number) =>
    1 -
    Math.exp(-decay * time) * (Math.cos(frequency * time) + (decay / frequency) * Math.sin(frequency * time))

  const envelope = Math.sqrt(1 + (decay / frequency) ** 2)
  const duration = Math.log(envelope / settled) / decay
  const count = Math.ceil(duration * samplesPerSecond)
  const points = Array.from({ length: count }, (_, i) => at((i / count) * duration).toFixed(4))
  return { easing: `linear(${points.join(', ')}, 1)`, duration }
}

/** Puts the exact curves in place of the stylesheet's, which only come near them. */
export function applySprings(style: CSSStyleDeclaration = document.documentElement.style) {
  const isDrawn = CSS.supports('animation-timing-function', 'linear(0, 1)')
  for (const name of Object.keys(springs) as Spring[]) {
    const { easing, duration } = springCurve(name)
    style.setProperty(`--spring-${name}`, isDrawn ? easing : fallback)
    style.setProperty(`--spring-${name}-duration`, `${duration.toFixed(3)}s`)
  }
}
