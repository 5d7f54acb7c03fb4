// What transfers cost the page.
import { truncateSync } from 'node:fs'

import { counting, pause, printCount, until } from '../page.mjs'

const { fill, startSides } = await import('../../tests/window/file-sides.mjs')
const { openFiles, rowsOf, transfer } = await import('../../tests/window/transfer-panel.mjs')

const sides = await startSides()
const { window, here } = sides
here.folder += '/work'
const small = Array.from({ length: 10_000 }, (_, i) => [`many/${i % 100}/${i}`, 'x'.repeat(1024)])
fill(here.folder, { large: '', ...Object.fromEntries(small) })
truncateSync(`${here.folder}/large`, 1 << 30)
await openFiles(sides)

/** From the moment at which it is queued until it is done. */
async function upload(name) {
  await transfer(window, here, name)
  const newestRow = async () => (await rowsOf(window)).find(row => row.startsWith(name)) ?? ''
  await until(newestRow, row => row && !row.includes('Reading the folder'))
  const start = performance.now()
  const counts = await counting(window, async () => {
    for (let row = ''; !row.includes('Done'); await pause(200)) {
      row = await newestRow()
      if (row.includes('Retry')) throw Error(row)
    }
  })
  const seconds = (performance.now() - start) / 1000
  return { ...counts, perSecond: count => (count / seconds).toFixed(1) }
}

const large = await upload('large')
printCount('React commits a second, 1 GB upload', large.perSecond(large.commits), 10)
const many = await upload('many')
const lists = many.commands.filter(command => command === 'sftp_list_jobs').length
printCount('React commits a second, 10,000 files', many.perSecond(many.commits), 10)
printCount('lists read a second, 10,000 files', many.perSecond(lists), 0.5)
await sides.stop()
