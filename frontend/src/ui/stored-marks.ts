// What the person has been told already. Where the web view keeps nothing, they are merely told again.

export function readMark(key: string): number | null {
  try {
    const stored = localStorage.getItem(`velith.${key}`)
    return stored && Number.isFinite(Number(stored)) ? Number(stored) : null
  } catch {
    return null
  }
}

export function writeMark(key: string, value: number) {
  try {
    localStorage.setItem(`velith.${key}`, String(value))
  } catch {}
}
