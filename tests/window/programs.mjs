// A stand-in for the person's own editor: it stays open, and the test saves in its place.
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'

import { until } from './driver.mjs'

/** It lets go of the outputs that it inherits, or the test runner would wait for its end. */
export function makeProgram(name, stays = 'exec sleep 900 </dev/null >/dev/null 2>&1') {
  const path = `${process.env.HOME}/${name}`
  writeFileSync(path, `#!/bin/sh\necho "$$ $1" >"$0.started"\n${stays}\n`, { mode: 0o755 })
  return {
    path,
    /** Its next start: the process and the copy that it was given. */
    async started() {
      const line = await until(
        () => textOf(`${path}.started`),
        line => line?.endsWith('\n'),
      )
      rmSync(`${path}.started`)
      const [, pid, copy] = /^(\d+) (.*)\n$/.exec(line)
      return {
        pid: Number(pid),
        copy,
        text: () => readFileSync(copy, 'utf8'),
        save: text => writeFileSync(copy, text),
      }
    },
  }
}

/** Nothing for a file that isn't there, as in the moment in which a save swaps the old one for the new one. */
export const textOf = path => readFile(path, 'utf8').catch(() => undefined)

export const saveProgramFor = (window, ending, { path }) =>
  window.call('plugin:store|set', { store: 'file-associations.json', key: ending, value: path })
