type Rgb = readonly number[]

const channels = (hex: string): Rgb => [1, 3, 5].map(at => parseInt(hex.slice(at, at + 2), 16))

function luminance(hex: string): number {
  const [red = 0, green = 0, blue = 0] = channels(hex).map(channel => {
    const part = channel / 255
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** The ratio of two colours, from 1 to 21. */
export function contrast(a: string, b: string): number {
  const [dark = 0, light = 0] = [luminance(a), luminance(b)].sort((a, b) => a - b)
  return (light + 0.05) / (dark + 0.05)
}

/** What `color-mix(in srgb, colour share, other)` gives. */
export function mix(colour: string, share: number, other: string): string {
  const rest = channels(other)
  const mixed = channels(colour).map((channel, i) =>
    Math.round(channel * share + (rest[i] ?? 0) * (1 - share)),
  )
  return '#' + mixed.map(channel => channel.toString(16).padStart(2, '0')).join('')
}

export function readableOn(colour: string): string {
  const [light, dark] = ['#ffffff', '#0d0c0b']
  return contrast(light, colour) >= contrast(dark, colour) ? light : dark
}
