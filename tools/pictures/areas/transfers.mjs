import { symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'

import { fill, startSides } from '../../../tests/window/file-sides.mjs'
import { changeSetting, focusIsOn, press, write } from '../../../tests/window/person.mjs'
import { onRow, openFiles, transfer } from '../../../tests/window/transfer-panel.mjs'
import { large, small, take } from '../camera.mjs'

const both = { sizes: [large, small] }

const script = `#!/usr/bin/env bash
# Puts the site in place and keeps the last five releases.
set -euo pipefail

release="/srv/releases/$(date +%Y%m%d%H%M)"
mkdir -p "$release"
rsync -a --delete site/ "$release"
ln -sfn "$release" /srv/www

for old in $(ls -dt /srv/releases/* | tail -n +6); do
    rm -rf "$old"
done
echo "Released $release"
`

process.env.GDK_SCALE = '1'
const sides = await startSides(window => changeSetting(window, 'allowMixedTabs', true))
try {
  const { window, line, here, there } = sides
  here.folder += '/work'
  const pages = Array.from({ length: 1918 }, (_, i) => [`site/pages/${i}.html`, 'page'])
  fill(here.folder, {
    ...Object.fromEntries(pages),
    ...{ 'site/a.css': 'new', 'site/video.mp4': '', 'linked/': '', 'notes.md': '# Notes\n\nSome *words*.\n' },
    ...{ 'index.html': 'a new page', 'robots.txt': 'new', 'db.sql': '', 'backup.tar.gz': '', 'logo.png': '' },
  })
  fill(there.folder, { 'index.html': 'old', 'robots.txt': 'old', 'site/a.css': 'old', 'deploy.sh': script })
  fill(there.folder, { core: '\0' })
  symlinkSync('/etc', `${here.folder}/linked/etc`)
  utimesSync(`${there.folder}/index.html`, 1e9, 1e9)
  for (const [name, size] of Object.entries({ 'site/video.mp4': 3e8, 'db.sql': 9e8, 'backup.tar.gz': 1e7 }))
    truncateSync(`${here.folder}/${name}`, size)
  await openFiles(sides)

  await transfer(window, here, 'index.html')
  await focusIsOn(window, 'Keep both')
  await take(window, 'conflict', both)
  writeFileSync(`${there.folder}/index.html`, 'changed')
  await window.click('button', 'Overwrite')
  await window.sees('It has changed again.')
  await take(window, 'conflict-again', { themes: ['dark'] })
  await window.click('button', 'Skip')
  await transfer(window, here, 'notes.md')
  await transfer(window, here, 'linked')
  await transfer(window, here, 'robots.txt')
  await focusIsOn(window, 'Keep both')
  press('Escape')
  await here.hasKeys()
  await take(window, 'ended', both)

  await window.click('button', 'Cancel all')
  await window.click('button', 'Clear')
  line.rate = { up: 6e6, down: 1e5 }
  await transfer(window, here, 'db.sql')
  await window.click('button', 'Pause')
  await transfer(window, here, 'backup.tar.gz')
  await transfer(window, here, 'site')
  await focusIsOn(window, 'Keep both')
  await take(window, 'conflict-in-folder', { themes: ['dark'] })
  press('Escape')
  await here.hasKeys()
  await window.sees('Checking the copy')
  await transfer(window, here, 'logo.png')
  await take(window, 'running', both)
  await window.click('button', 'Show its files')
  await take(window, 'open-folder', { themes: ['dark'] })
  await window.click('button', 'Fold transfers')
  await take(window, 'folded', { themes: ['dark'] })
  await window.click('button', 'Show transfers')
  await window.click('button', 'Cancel all')
  line.rate = { up: Infinity, down: Infinity }
  await window.sees('Ended')
  await take(window, 'cancelled', { themes: ['dark'] })
  await window.click('button', 'Clear')

  await onRow(window, here, 'notes.md', 'F4')
  await focusIsOn(window, 'Text of the file')
  await take(window, 'local-editor', both)
  press('Escape')
  await here.hasKeys()

  await onRow(window, there, 'core', 'F4')
  await focusIsOn(window, 'Download')
  await take(window, 'no-text', { themes: ['dark'] })
  press('ctrl+shift+w')

  await onRow(window, there, 'deploy.sh', 'F4')
  await focusIsOn(window, 'Text of the file')
  press('ctrl+End')
  write('exit 0')
  press('ctrl+f')
  await focusIsOn(window, 'Find')
  write('release')
  press('Return')
  await take(window, 'editor', both)

  writeFileSync(`${there.folder}/deploy.sh`, 'changed')
  press('Escape', 'ctrl+s')
  await focusIsOn(window, 'Cancel')
  await take(window, 'changed-on-server', { themes: ['dark'] })
  press('Escape')
  await focusIsOn(window, 'Text of the file')
  line.cut()
  press('ctrl+s')
  await window.sees('Not saved')
  await take(window, 'not-saved', { ...both, themes: ['dark'] })
} catch (failure) {
  writeFileSync(`${process.env.PICTURES}/failed.png`, await sides.window.picture())
  throw failure
} finally {
  await sides.stop()
}
