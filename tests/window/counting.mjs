/**
 * Does the work and tells how often React committed meanwhile, and the names of the commands that the page called.
 * The page must not be loaded again in between.
 */
export async function counting(window, work) {
  await window.run(() => {
    const isPrepared = 'commits' in globalThis
    globalThis.commits = 0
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
        ++commits
      },
    })
  })
  const calls = await window.watchCalls()
  await work()
  return { commits: await window.run(() => commits), commands: (await calls()).map(([name]) => name) }
}
