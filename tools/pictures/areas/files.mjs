import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

import { startLine } from '../../../tests/window/line.mjs'
import { enter, focusIsOn, pointer, press, storeHost, write } from '../../../tests/window/person.mjs'
import { startServer } from '../../../tests/window/server.mjs'
import { inWindow, large, small, take } from '../camera.mjs'
import { fillVault } from '../sample-vault.mjs'

const hour = 3600
const day = 24 * hour

/** Path, size and age; a folder ends in a slash. */
const site = [
  ['assets/', 0, 300 * day],
  ['backups/', 0, day],
  ['empty/', 0, 12 * day],
  ['logs/', 0, 60],
  ['.env', 212, 40 * day],
  [
    'a report with a name that is much too long for any column of any pane (final, 2).pdf',
    2_400_000,
    9 * day,
  ],
  ['archive.tar.gz', 734_003_200, 500 * day],
  ['config.yaml', 1310, 2 * hour],
  ['db.sql', 5_900_000_000, day],
  ['deploy.sh', 812, 33 * day],
  ['favicon.ico', 15_086, 800 * day],
  ['id_ed25519.pub', 98, 120 * day],
  ['index.html', 4198, 600],
  ['intro.mp4', 48_200_000, 70 * day],
  ['LICENSE', 1071, 900 * day],
  ['README.md', 6400, 3 * day],
  ...Array.from({ length: 14 }, (_, i) => [
    `report-${String(i + 1).padStart(2, '0')}.csv`,
    977 * 3 ** (i % 8),
    i * day,
  ]),
]

function makeSite(folder) {
  for (const [name, size, age] of site) {
    const path = `${folder}/${name}`
    mkdirSync(name.endsWith('/') ? path : dirname(path), { recursive: true })
    if (!name.endsWith('/')) {
      writeFileSync(path, '', { mode: name.endsWith('.sh') ? 0o755 : 0o644 })
      truncateSync(path, size)
    }
    utimesSync(path, Date.now() / 1000 - age, Date.now() / 1000 - age)
  }
}

const served = mkdtempSync('/tmp/srv-')
chmodSync(served, 0o755)
makeSite(`${served}/www`)
makeSite(`${process.env.HOME}/site`)
execFileSync('sh', ['-c', 'seq -f access-%05g.log 99998 | xargs touch'], { cwd: `${served}/www/logs` })
const server = await startServer()
const line = await startLine(server)
const both = { sizes: [large, small] }

try {
  await inWindow(async window => {
    const goTo = async (side, path, text) => {
      await window.type(`Path on ${side}`, path)
      press('Return')
      await window.sees(text)
    }
    await window.openVault()
    await storeHost(window, line, 'www', { username: 'root', os: { id: 'debian' } })
    await fillVault(window)
    await window.run(() => document.querySelector('a[href="/sftp"]').click())
    await goTo('this computer', '~/site', 'deploy.sh')
    await take(window, 'area', both)

    await window.type('Find a host', 'www')
    press('Return')
    await focusIsOn(window, 'Files on www')
    await goTo('www', `${served}/www/empty`, 'This folder is empty')
    await take(window, 'empty', both)

    press('BackSpace')
    await window.sees('1 selected')
    write('de')
    press('shift+Down', 'shift+Down')
    await window.sees('3 selected')
    await take(window, 'full', both)

    press('Menu')
    await window.find('menuitem', 'Permissions')
    await take(window, 'menu', { themes: ['dark'] })
    await window.click('menuitem', 'Permissions')
    await window.sees('Special bits')
    await take(window, 'permissions', both)
    press('Escape')
    await focusIsOn(window, 'Files on www')

    press('ctrl+a', 'Delete')
    await window.sees("This can't be undone.")
    await take(window, 'delete', both)
    press('Escape')
    await focusIsOn(window, 'Files on www')

    press('F7')
    await focusIsOn(window, 'Name of the new folder')
    enter('assets')
    await window.sees('exists already')
    await take(window, 'refused-name', { themes: ['dark', 'light'] })
    press('Escape')

    await pointer.moveTo(window, '[aria-label="Files on this computer"] [aria-label="index.html"]')
    pointer.down()
    await pointer.moveTo(window, '[aria-label="Files on www"] [aria-label=backups]', [0.3, 0.5])
    await window.sees('Upload index.html to backups')
    await take(window, 'drag', { themes: ['dark', 'light'] })
    press('Escape')
    pointer.up()

    await window.type('Filter on this computer', 'nginx')
    await goTo('www', `${served}/nowhere`, 'Try again')
    await take(window, 'failed', both)
    await window.type('Filter on this computer', '')

    await goTo('www', `${served}/www/logs`, '99,998 items')
    write('access-54321')
    await window.sees('access-54321.log')
    await take(window, 'huge', both)

    await goTo('www', `${served}/www`, 'Download')
    await window.find('option', 'logs')
    line.cut()
    press('F5')
    await window.sees('Reconnect')
    await take(window, 'lost', both)

    press('ctrl+shift+d')
    await focusIsOn(window, 'Find a host')
    await take(window, 'narrow', both)
  })
} finally {
  server.stop()
  rmSync(served, { recursive: true })
}
