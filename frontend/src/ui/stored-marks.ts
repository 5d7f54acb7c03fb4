// What the person has been told already, and where they keep their backups. Where the web view keeps nothing,
// they are merely told again.

function read(key: string): string | null {
  try {
    return localStorage.getItem(`velith.${key}`)
  } catch {
    return null
  }
}

export function readMark(key: string): number | null {
  const stored = read(key)
  return stored && Number.isFinite(Number(stored)) ? Number(stored) : null
}

export function writeMark(key: string, value: number | string) {
  try {
    localStorage.setItem(`velith.${key}`, String(value))
  } catch {}
}

const folderKey = (userId: string) => `exportFolder.${userId}`

/** Where the account's last exported backup went. */
export const exportFolder = (userId: string) => read(folderKey(userId)) ?? undefined

export const noteExport = (userId: string, path: string) =>
  writeMark(folderKey(userId), path.slice(0, path.lastIndexOf('/')) || '/')
