import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'

import { chooseFile } from '../../../tests/window/desktop.mjs'
import { until } from '../../../tests/window/driver.mjs'
import { press } from '../../../tests/window/person.mjs'
import { inWindow, large, small, take } from '../camera.mjs'
import { fillVault } from '../sample-vault.mjs'

const home = process.env.HOME
const password = 'a long password'

await inWindow(async window => {
  const both = (scene, themes = ['dark']) => take(window, scene, { themes, sizes: [large, small] })

  /**
   * Holds back the page's calls of a command until the returned function is called. With `spoiled` they are sent, but
   * with changed arguments.
   */
  const hold = async (command, spoiled) => {
    await window.run(
      (command, spoiled) => {
        const port = Object.getPrototypeOf(webkit.messageHandlers.velith)
        const post = port.postMessage
        const held = []
        port.postMessage = function (message) {
          if (message.split('\0')[3] !== command) return post.call(this, message)
          if (spoiled) return post.call(this, message.replace(...spoiled))
          held.push(() => post.call(this, message))
        }
        globalThis.release = () => {
          port.postMessage = post
          for (const send of held) send()
        }
      },
      command,
      spoiled,
    )
    return () => window.run(() => release())
  }

  /** Takes pictures of the dialog: empty, with its errors, and busy. */
  const walkThrough = async (scene, button, command) => {
    await both(scene, ['dark', 'light'])
    await window.type('Backup password', 'short')
    await window.click('button', button)
    await window.sees('Use at least 12 characters')
    await both(`${scene}-error`)
    await window.type('Backup password', password)
    await window.type('Confirm backup password', password)
    await window.type('Your account password', '12345678')
    const release = await hold(command)
    await window.click('button', button)
    await both(`${scene}-busy`)
    await release()
  }

  await window.openVault()
  const userId = await window.call('km_get_user_id')
  await window.call('km_local_vault_change_password', { input: { userId, newPassword: '12345678' } })
  await fillVault(window)

  // The reminder comes after 45 seconds, and counts as read once its section was open.
  press('ctrl+comma')
  const isMarked = () => window.run(() => document.querySelector('[role=tab][aria-description]') !== null)
  await until(isMarked).catch(() => until(isMarked))
  await both('unread')
  await window.click('tab', 'Backup & import')
  await window.sees('Back up what is only')
  await both('reminder', ['dark', 'light', 'nord'])
  await window.click('button', 'Dismiss the reminder')
  await both('off')

  const release = await hold('vault_backup_status', [userId, 'another'])
  await window.click('tab', 'SSH')
  await window.click('tab', 'Backup & import')
  await window.sees('Not available')
  await both('unavailable')
  await release()
  await window.click('tab', 'SSH')
  await window.click('tab', 'Backup & import')
  await window.sees('No backup yet.')

  writeFileSync(`${home}/Downloads`, 'no folder')
  await window.click('button', 'Export…')
  await window.sees('45 entries with')
  await walkThrough('export', 'Export', 'vault_backup_export')
  await window.sees('The backup was not saved')
  await both('export-not-saved')
  rmSync(`${home}/Downloads`)
  await window.click('button', 'Cancel')

  const folder = `${home}/drives/the office's network drive/people/anna/copies of things/velith`
  mkdirSync(folder, { recursive: true })
  await window.click('switch', 'Automatic backup')
  await window.click('button', 'Choose…')
  await chooseFile('Choose a folder for the backups', `${folder}/`)
  await window.sees('~/drives')
  await walkThrough('turn-on', 'Turn on', 'vault_backup_auto_enable')
  await window.sees('First backup saved')
  await both('on', ['dark', 'light'])

  await window.click('button', 'Import…')
  await both('import')
  await window.click('button', 'Choose file…')
  await chooseFile('Choose a velith backup', `${folder}/${readdirSync(folder)[0]}`)
  await window.type('Backup password', 'wrong')
  await window.click('button', 'Open')
  await window.sees('Wrong password')
  await both('import-error')
  await window.type('Backup password', password)
  const open = await hold('vault_backup_import')
  await window.click('button', 'Open')
  await both('import-busy')
  await open()
  await window.sees('Nothing is missing')
  await window.click('switch', 'Also copies of the 45 entries that you still have')
  await window.sees('They come in as new entries')
  await both('import-preview', ['dark', 'light'])
  await window.click('button', 'Cancel')

  await window.click('switch', 'Automatic backup')
  await window.sees('to a folder you choose')
  await hold('vault_backup_auto_run', [userId, 'another'])
  await window.click('switch', 'Automatic backup')
  for (const field of ['Backup password', 'Confirm backup password']) await window.type(field, password)
  await window.type('Your account password', '12345678')
  await window.click('button', 'Turn on')
  await window.sees('the first one failed')
  await both('failed-run')
})
