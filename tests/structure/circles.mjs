import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'

function usesBelow(root, files, pattern, resolve) {
  return readdirSync(root, { recursive: true })
    .filter(from => files.test(from))
    .flatMap(from =>
      [...readFileSync(join(root, from), 'utf8').matchAll(pattern)].map(([, name]) => ({
        from,
        to: resolve(name, from),
      })),
    )
}

/** Which file includes which, both named from the root. */
export const includesBelow = root => usesBelow(root, /\.(h|cpp)$/, /^#include "([^"]+)"/gm, name => name)

/** Which file imports which. A test may put together what the product keeps apart. */
export const importsBelow = root =>
  usesBelow(root, /(?<!\.test)\.tsx?$/, /(?:from |import\(?\s*)'((?:@|\.\.?)\/[^']+)'/g, (name, from) => {
    const path = name.startsWith('@/') ? name.slice(2) : relative('.', join(dirname(from), name))
    return path.includes('/') ? path : `${path}/index`
  })

/** The two sibling folders that a use joins, if it joins any. */
function siblingsOf({ from, to }) {
  const [a, b] = [from, to].map(file => file.split('/').slice(0, -1))
  const depth = a.findIndex((name, at) => name !== b[at])
  if (depth >= 0 && depth < b.length) return [a, b].map(names => names.slice(0, depth + 1).join('/'))
}

/** Circles among sibling folders at any depth, each as the uses that close it. */
export function circlesIn(uses) {
  const edges = new Map()
  for (const use of uses) {
    const [from, to] = siblingsOf(use) ?? []
    if (from) edges.set(from, (edges.get(from) ?? new Map()).set(to, `${use.from} -> ${use.to}`))
  }
  const circles = []
  const done = new Set()
  const visit = (folder, path) => {
    const start = path.findIndex(step => step.folder === folder)
    if (start >= 0) return circles.push(path.slice(start).map(({ use }) => use))
    if (done.has(folder)) return
    for (const [next, use] of edges.get(folder) ?? []) visit(next, [...path, { folder, use }])
    done.add(folder)
  }
  for (const folder of edges.keys()) visit(folder, [])
  return circles
}

/** The uses that lead from a folder to one further up in this order. */
export function upwardIn(uses, order) {
  const place = file => order.indexOf(file.split('/')[0])
  return uses.filter(({ from, to }) => place(to) >= 0 && place(to) < place(from))
}
