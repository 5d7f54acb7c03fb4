// What the person has been told already, and small habits. If the web view's storage fails, they are merely told again.

export function readText(key: string): string | null {
  try {
    return localStorage.getItem(`velith.${key}`)
  } catch {
    return null
  }
}

export function readMark(key: string): number | null {
  const stored = readText(key)
  return stored && Number.isFinite(Number(stored)) ? Number(stored) : null
}

export function writeMark(key: string, value: number | string) {
  try {
    localStorage.setItem(`velith.${key}`, String(value))
  } catch {}
}
