import { listenWindowEvent } from './events'

const underWay = new Map<string, Promise<unknown>>()

/**
 * Puts a file into the user's folder for downloads and gives its path, once it is on the disk. The name may
 * have been taken, so the path can end in another one.
 */
export function download(name: string, content: Blob): Promise<string> {
  // The window hears of a download only by its name: two of one name must not be under way at once.
  const start = () => offer(name, content)
  const saved = (underWay.get(name) ?? Promise.resolve()).then(start, start)
  underWay.set(name, saved)
  return saved
}

async function offer(name: string, content: Blob): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const releases = await Promise.all([
    listenWindowEvent('download-finished', ({ payload }) => payload.name === name && resolve(payload.path)),
    listenWindowEvent('download-failed', ({ payload }) => payload.name === name && reject(payload.error)),
  ])
  const link = document.createElement('a')
  link.href = URL.createObjectURL(content)
  link.download = name
  link.click()
  try {
    return await promise
  } finally {
    URL.revokeObjectURL(link.href)
    for (const release of releases) release().catch(() => {})
  }
}
