/** The token's value in the current theme. */
export function readThemeToken(name: string): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim()
}

/** The colour as #rrggbb; nothing for what is no colour or can't be seen. */
export function toHexColor(text: string): string | undefined {
  const colour = text.trim().toLowerCase()
  if (/^#[0-9a-f]{6}$/.test(colour)) return colour
  if (/^#[0-9a-f]{3}$/.test(colour)) return colour.replace(/[0-9a-f]/g, '$&$&')
  if (!colour || colour === 'transparent' || !CSS.supports('color', colour)) return undefined

  const pixel = document.createElement('canvas')
  pixel.width = pixel.height = 1
  const context = pixel.getContext('2d')
  if (!context) return undefined
  context.fillStyle = colour
  context.fillRect(0, 0, 1, 1)
  const [red, green, blue, alpha] = context.getImageData(0, 0, 1, 1).data
  if (!alpha) return undefined
  return '#' + [red, green, blue].map(channel => channel!.toString(16).padStart(2, '0')).join('')
}
