// The real window for benchmarks, and counts of what its page does.
import { folder } from './compare.mjs'

process.env.VELITH_PROGRAM = `${folder}/velith-automation`
process.env.SSH_SERVER = `${folder}/tests/window/ssh_server`
export const { openWindow, pause, until } = await import('../tests/window/driver.mjs')

/**
 * Does the work and tells how often React committed meanwhile, and the names of the commands that the page called.
 * The page must not be loaded again in between.
 */
export async function counting(window, work) {
  await window.run(() => {
    const isPrepared = 'counts' in globalThis
    globalThis.counts = { commits: 0, commands: [] }
    if (isPrepared) return

    // Every commit ends by making the finished tree the root's current one.
    const container = document.getElementById('root')
    const key = Object.keys(container).find(key => key.startsWith('__reactContainer$'))
    const root = container[key].stateNode
    let { current } = root
    Object.defineProperty(root, 'current', {
      get: () => current,
      set: tree => {
        current = tree
        ++counts.commits
      },
    })

    const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
    const { postMessage } = port
    port.postMessage = function (message) {
      const command = message.split('\0', 4)[3]
      if (command) counts.commands.push(command)
      return postMessage.call(this, message)
    }
  })
  await work()
  return window.run(() => counts)
}

/** A count in the columns of the ratios. */
export const printCount = (name, count, most) =>
  console.log(`${name.padEnd(44)}${String(count).padStart(6)}   at most ${most}`)
