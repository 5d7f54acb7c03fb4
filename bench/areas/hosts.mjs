import { counting, openWindow, printCount, until } from '../page.mjs'
import { press, write } from '../../tests/window/person.mjs'

const window = await openWindow()
await window.openVault()

async function addHosts(from, to) {
  for (let n = from; n < to; ++n)
    await window.storeRecord('cache_encrypted_host', {
      ...{ name: `web${n}`, host: `10.0.${n >> 8}.${n & 255}`, port: 22, tags: ['nginx', 'eu'] },
      ...{ username: 'root', authType: 'password', password: 'secret' },
    })
}

const list = () =>
  window.run(() => {
    const rows = document.querySelectorAll('[role=option]')
    return {
      rows: rows.length,
      all: Number(rows[0]?.ariaSetSize ?? 0),
      last: Number([...rows].at(-1)?.ariaPosInSet),
    }
  })
const printTime = (name, time) => console.log(`${name.padEnd(44)}${time.toFixed(0).padStart(6)} ms`)

/** Closes the vault and opens it again, up to its list. */
async function reopen(count) {
  await window.click('button', 'Account Test')
  await window.click('menuitem', 'Other accounts')
  await window.find('button', 'Test')
  const start = performance.now()
  const { commands } = await counting(window, async () => {
    await window.click('button', 'Test')
    await until(list, ({ all }) => all === count)
  })
  printTime(`opening a vault with ${count} hosts`, performance.now() - start)
  await window.canBeUsed()
  return commands
}

await addHosts(0, 1000)
const commands = await reopen(1000)
const countOf = start => commands.filter(name => name.startsWith(start)).length
printCount('  SQL calls', countOf('cache_execute_sql'), 10)
printCount('  readings of hosts', countOf('host_read_rows'), 10)

await addHosts(1000, 5000)
await reopen(5000)
await window.run(() => {
  globalThis.mostRows = 0
  globalThis.slowestKey = 0
  new MutationObserver(() => {
    mostRows = Math.max(mostRows, document.querySelectorAll('[role=option]').length)
  }).observe(document.body, { childList: true, subtree: true })
  const measure = () => {
    const start = performance.now()
    requestAnimationFrame(() => (slowestKey = Math.max(slowestKey, performance.now() - start)))
  }
  addEventListener('keydown', measure, { capture: true })
})
press('End')
await until(list, ({ last }) => last === 5000)
for (const letter of 'web4999') {
  const before = await window.run(() => document.querySelector('[type=search]').value)
  write(letter)
  await until(() =>
    window.run(text => document.querySelector('[type=search]').value === text, before + letter),
  )
}
await until(list, ({ all }) => all === 1)
printCount('  rows in the document, also searching', await window.run(() => mostRows), 60)
printTime('  slowest key, up to its frame', await window.run(() => slowestKey))

await window.close()
