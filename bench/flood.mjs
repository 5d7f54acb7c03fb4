// 20 MB of text through the terminal that has the focus.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'

import { counting } from './page.mjs'

const { press, shows, write } = await import('../tests/window/person.mjs')

/** Like a log, or the output of a compiler: some colours in every line. */
function colouredText(size) {
  const lines = []
  for (let i = 0, length = 0; length < size; ++i) {
    const [colour, time] = [31 + (i % 7), String(i).padStart(8, '0')]
    const words = `request ${(i * 2654435761) % 2 ** 32} for /api/items/${i % 977} took ${i % 313} ms`
    lines.push(
      `\x1b[2m${time}\x1b[0m \x1b[1;${colour}mworker-${i % 16}\x1b[0m ${words} \x1b[${colour}mdone\x1b[0m\n`,
    )
    length += lines.at(-1).length
  }
  return `${lines.join('')}the last line\n`
}

/** A new folder with the file "text". The server has homes of its own, but sees this one. */
export function floodFolder() {
  const folder = mkdtempSync(`${tmpdir()}/flood-`)
  execFileSync('chmod', ['755', folder])
  writeFileSync(`${folder}/text`, colouredText(20_000_000))
  return folder
}

/** From Enter until the frame after the one that has the last line. */
export async function flood(window, folder) {
  write(`clear; cat ${folder}/text`)
  await shows(window, `${folder}/text`)
  await window.run(() => {
    const lines = document.querySelector('.xterm-rows')
    let start
    let hasBegun = false
    addEventListener('keydown', () => (start = performance.now()), { capture: true, once: true })
    globalThis.flooded = new Promise(done => {
      const observer = new MutationObserver(() => {
        const hasEnded = [...lines.children]
          .slice(-3)
          .some(line => line.textContent.includes('the last line'))
        hasBegun ||= !hasEnded
        if (!hasBegun || !hasEnded) return
        observer.disconnect()
        requestAnimationFrame(() => done(performance.now() - start))
      })
      observer.observe(lines, { childList: true, subtree: true })
    })
  })
  let time
  const { commits } = await counting(window, async () => {
    press('Return')
    time = await window.run(() => flooded)
  })
  return { time, commits }
}
