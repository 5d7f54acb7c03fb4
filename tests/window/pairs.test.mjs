// Where features meet: files of root in another program, a mandatory update that waits, and the end of velith.
import { existsSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { becomes, openFiles, startSides } from './file-sides.mjs'
import { enter, focusIsOn, press } from './person.mjs'
import { makeProgram, saveProgramFor, textOf } from './programs.mjs'
import { closeAnyway } from './windows.mjs'

let window, line, there, stop
before(async () => {
  ;({ window, line, there, stop } = await startSides())
  await openFiles(window)
})
after(() => stop())

test("quitting leaves neither the copy of root's file in another program nor a server of root", async () => {
  const editor = makeProgram('editor')
  await saveProgramFor(window, 'conf', editor)
  const folder = await there.show({ 'a.conf': 'one' })
  await there.shows(['a.conf'])
  press('F9')
  await focusIsOn(window, 'Password')
  enter('secret')
  await window.click('button', 'Trust and connect')
  await window.appears('[aria-label=Elevated]')
  await there.hasKeys()
  press('Home', 'Return')
  const { copy, save } = await editor.started()
  save('two')
  await becomes(() => textOf(`${folder}/a.conf`), 'two')
  await window.click('button', '1 open in other programs')
  await window.sees('Saved ')

  await closeAnyway(window, 'a.conf may still be open in another program.')
  await becomes(() => existsSync(copy), false)
  await becomes(line.rootServers, [])
  await becomes(line.open, 0)
})
