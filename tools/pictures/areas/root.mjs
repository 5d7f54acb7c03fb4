// Takes pictures of files as root, of archives, and of files in other programs.
import { execSync } from 'node:child_process'
import { chmodSync } from 'node:fs'

import { openFiles, fill, paneOf } from '../../../tests/window/file-sides.mjs'
import { startLine } from '../../../tests/window/line.mjs'
import { enter, focusIsOn, press, storeHost, write } from '../../../tests/window/person.mjs'
import { makeProgram, saveProgramFor } from '../../../tests/window/programs.mjs'
import { startServer } from '../../../tests/window/server.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

const site = execSync('mktemp -d /tmp/srv-XXX', { encoding: 'utf8' }).trim()
const texts = [
  'index.html',
  'nginx.conf',
  'php.conf',
  'redis.conf',
  'ssl.conf',
  'docs/index.html',
  'docs/img/a.png',
]
fill(site, Object.fromEntries(texts.map(name => [name, `${name}\n`.repeat(90)])))
execSync('tar -czf old.tar.gz docs index.html; echo damaged >broken.tgz; mkdir -m 700 private', { cwd: site })
fill(process.env.HOME, { 'assets/': '', 'notes.md': 'notes' })
const server = await startServer()
server.hide('zip', 'python3')
const line = await startLine(server)
const editor = makeProgram('gvim')

try {
  await inWindow(async window => {
    const scene = name => take(window, name, { themes: ['dark', 'light'], sizes: [large, small] })
    const there = paneOf(window, 'web1')
    const onRow = async (name, ...keys) => {
      await there.hasKeys()
      press('Home')
      write(name)
      await there.isOnRow(name)
      press(...keys)
    }
    await window.openVault()
    await storeHost(window, line, 'web1', { os: { id: 'debian' } })
    await saveProgramFor(window, 'conf', editor)
    await saveProgramFor(window, 'png', { path: '/usr/bin/gimp' })
    await window.reload()
    await openFiles(window, 'web1')
    await there.goTo(site)
    await scene('standard')

    press('F9')
    await focusIsOn(window, 'Password')
    enter('wrong')
    await window.click('button', 'Trust and connect')
    await window.sees('did not accept')
    await scene('wrong-password')
    enter('secret')
    await window.find('button', 'Elevated')
    await onRow('old.tar.gz', 'Menu')
    await window.find('menuitem', 'Extract')
    await take(window, 'menu', { themes: ['dark'] })
    press('Escape')
    await scene('root')
    press('F9')
    await window.find('button', 'Standard')

    await onRow('old.tar.gz', 'Return')
    await window.sees('In an archive')
    await scene('in-archive')
    press('BackSpace')
    await there.isIn(site)

    await onRow('docs', 'Menu')
    await window.click('menuitem', 'New archive…')
    await focusIsOn(window, 'Name')
    await scene('new-archive')
    line.rate.up = 400
    press('Return')
    await window.sees('Packing docs.tar.gz')
    await scene('packing')
    line.rate.up = Infinity
    await there.hasSelected(['docs.tar.gz'])

    await onRow('broken.tgz', 'Menu')
    await window.click('menuitem', 'Extract')
    await window.sees('All output')
    await take(window, 'failed-tool', { themes: ['dark', 'light'] })
    await window.click('button', 'All output')
    await window.sees('not in gzip format')
    await take(window, 'all-output', { themes: ['dark'] })
    await window.click('button', 'Dismiss')

    await onRow('nginx.conf', 'shift+F4')
    await focusIsOn(window, 'Built-in editor')
    await scene('open-with')
    press('Escape')

    const copies = []
    chmodSync(`${site}/ssl.conf`, 0o444)
    chmodSync(site, 0o555) // or a new file would take its place
    for (const name of ['nginx.conf', 'php.conf', 'redis.conf', 'ssl.conf']) {
      await onRow(name, 'Return')
      copies.push(await editor.started())
    }
    copies[0].save('saved')
    copies[3].save('refused')
    await window.sees('is not on the server')
    await scene('not-on-the-server')
    await window.click('button', 'Dismiss')
    await window.run(() =>
      [...document.querySelectorAll('footer button')].find(b => b.innerText.includes('open')).click(),
    )
    await window.sees('Saved ')
    line.rate.up = 20_000
    copies[1].save('x'.repeat(3_000_000))
    await window.sees('Uploading')
    await scene('open-files')
    line.rate.up = Infinity
    press('Escape')

    await there.hasKeys()
    press('ctrl+comma')
    await window.click('tab', 'Files')
    await window.sees('/usr/bin/gimp')
    await scene('settings')
  })
} finally {
  server.stop()
  execSync(`rm -r ${site}`)
}
