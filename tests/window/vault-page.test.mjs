import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { chooseFile, dropFile } from './desktop.mjs'
import { run } from './device.mjs'
import { openWindow, until } from './driver.mjs'
import { answer, choose, dialogIsGone, rowsAre, valueOf } from './lists.mjs'
import { focusIsOn, holdNotices, press, write } from './person.mjs'

const home = process.env.HOME

let window
before(async () => {
  window = await openWindow()
  await window.openVault()
  await window.click('link', 'Vault')
})
after(() => window.close())

/** Gives its fingerprint. */
function makeKeyFile(name, passphrase = '') {
  run('ssh-keygen', ['-q', '-t', 'ed25519', '-a', '1', '-N', passphrase, '-f', `${home}/${name}`])
  return run('ssh-keygen', ['-lf', `${home}/${name}.pub`]).split(' ')[1]
}

const keyIsRead = () => until(async () => (await valueOf(window, 'Private key')).includes('PRIVATE KEY'))

test('a generated key is renamed and exported into a file of the user alone', async () => {
  await window.sees('No keys yet')
  await window.click('button', 'New key')
  await answer(window, 'Name', '\tme@here')
  await rowsAre(window, 'me@here*')
  await window.reload()
  await focusIsOn(window, 'SSH keys')
  press('Return')
  await answer(window, 'Name', 'mine')
  await rowsAre(window, 'mine*')

  await focusIsOn(window, 'SSH keys')
  press('Return')
  await window.sees('Add this line to ~/.ssh/authorized_keys')
  await window.click('button', 'Copy')
  await window.sees('Public key copied')
  writeFileSync(`${home}/Downloads`, 'no folder')
  await window.click('button', 'Export')
  await window.sees('Could not export the key')
  rmSync(`${home}/Downloads`)
  await window.click('button', 'Export')
  await window.sees(`${home}/Downloads/mine.zip`)
  assert.deepEqual(readdirSync(`${home}/Downloads`), ['mine.zip'])
  assert.equal(statSync(`${home}/Downloads/mine.zip`).mode & 0o777, 0o600)
  const copied = await window.call('plugin:clipboard-manager|read_text')
  assert.equal(run('unzip', ['-p', `${home}/Downloads/mine.zip`, 'mine.pub']), copied.trim())
  await window.click('button', 'Cancel')
})

test('a notice takes the pointer over an open dialog, and dismissing it leaves the dialog as it is', async () => {
  await window.reload()
  await focusIsOn(window, 'SSH keys')
  press('Return')
  await window.type('Name', 'typed')
  await holdNotices(window)
  await window.click('button', 'Copy')
  await window.sees('Public key copied')
  const glides = () => getComputedStyle(document.querySelector('[data-sonner-toaster]')).transitionProperty
  assert.match(await window.run(glides), /right, bottom, top/)
  await window.click('button', 'Dismiss')
  await window.seesNoMore('Public key copied')
  assert.equal(await valueOf(window, 'Name'), 'typed')
  await window.reload()
})

test('a chosen file needs its passphrase, and brings the certificate beside it', async () => {
  const fingerprint = makeKeyFile('signed', 'open sesame')
  makeKeyFile('authority')
  const sign = end =>
    run('ssh-keygen', ['-s', `${home}/authority`, '-I', 'me', '-V', `20200101:${end}`, `${home}/signed.pub`])
  // At noon: ssh-keygen and the web view can differ by an hour in what they know of the zone.
  sign('209006151200')
  await window.click('button', 'New key')
  await window.click('radio', 'Add a key you have')
  await window.click('button', 'Choose a file…')
  await chooseFile('Choose a private key', `${home}/signed`)
  await keyIsRead()
  await window.type('Passphrase', 'wrong')
  await window.click('button', 'Add key')
  await window.appears('[role=dialog] [role=alert]')
  assert.equal(await valueOf(window, 'Private key'), readFileSync(`${home}/signed`, 'utf8'))
  await focusIsOn(window, 'Passphrase')
  write('open sesame')
  press('Return')
  await rowsAre(window, 'mine', 'signed*')

  await window.reload()
  await focusIsOn(window, 'SSH keys')
  press('End', 'Return')
  await window.sees('Valid until 15 June 2090')
  await window.sees(fingerprint)
  await window.click('button', 'Cancel')

  // The same file again renews the certificate of the key that is here.
  sign('209506151200')
  await dropFile(window, `${home}/signed`)
  await keyIsRead()
  await window.type('Passphrase', 'open sesame')
  await window.click('button', 'Add key')
  await dialogIsGone(window)
  await rowsAre(window, 'mine', 'signed*')
  await window.reload()
  await focusIsOn(window, 'SSH keys')
  press('End', 'Return')
  await window.sees('Valid until 15 June 2095')
  await window.click('button', 'Cancel')
})

test('a file that is dropped on the page is offered as a key', async () => {
  writeFileSync(`${home}/log`, 'x'.repeat(2_000_000))
  await dropFile(window, `${home}/log`)
  await window.sees('This file is too long for a key.')
  const fingerprint = makeKeyFile('dropped')
  await dropFile(window, `${home}/dropped`)
  await keyIsRead()
  await window.click('button', 'Add key')
  await rowsAre(window, 'dropped*', 'mine', 'signed')
  await window.sees(fingerprint)
})

/** As a change that comes from another device or a teammate while the page shows. */
const changeIdentityElsewhere = (id, changes) =>
  window.run(
    async (id, updatesJson) => {
      const rowOf = (sql, ...params) =>
        velith.call('cache_execute_sql', { sql, params, method: 'all' }).then(({ rows }) => rows[0])
      const input = await rowOf('SELECT * FROM cache_encrypted_identity WHERE id = ?1', id)
      const expectedUserId = await velith.call('km_get_user_id')
      const more = { entryId: id, entryType: 'identity', updatesJson, expectedUserId }
      const sealed = await velith.call('vm_update_entry', { input: { ...input, ...more } })
      await rowOf(
        'UPDATE cache_encrypted_identity SET encryptedCek = ?2, cekNonce = ?3, encryptedPayload = ?4, payloadNonce = ?5, payloadAad = ?6 WHERE id = ?1 RETURNING id',
        id,
        ...['encryptedCek', 'cekNonce', 'encryptedPayload', 'payloadNonce', 'payloadAad'].map(
          name => sealed[name],
        ),
      )
      await velith.call('vm_load_identity_entry', { encryptedEntry: { ...input, ...sealed } })
      const payload = { type: 'identity', ids: [id], label: 'another', isFromElsewhere: true }
      await velith.call('plugin:event|emit', { event: 'records-changed', payload })
    },
    id,
    JSON.stringify(changes),
  )

test('an identity keeps what another device changes while its dialog is open', async () => {
  await window.click('tab', 'Identities')
  await window.click('button', 'New identity')
  await window.type('User', 'backup')
  await window.type('Password', 'old')
  await window.click('button', 'Add identity')
  await rowsAre(window, 'backup*')
  const [{ id }] = await window.query('SELECT id FROM cache_encrypted_identity')
  const stored = () => window.call('vm_get_entry_data', { entryId: id, includeSensitive: true })

  const edit = async () => {
    await focusIsOn(window, 'Identities')
    press('Return')
    await until(async () => (await valueOf(window, 'Password')) !== '')
  }
  await edit()
  await changeIdentityElsewhere(id, { password: 'new' })
  await window.type('Notes', 'nightly')
  await window.click('button', 'Save')
  await dialogIsGone(window)
  assert.equal((await stored()).password, 'new')

  const clashes = [
    ['User', 'root', { password: 'newer' }],
    ['Notes', 'weekly', { notes: 'hourly' }],
  ]
  for (const [field, text, elsewhere] of clashes) {
    await edit()
    await changeIdentityElsewhere(id, elsewhere)
    await window.type(field, text)
    await window.click('button', 'Save')
    await window.sees('was changed meanwhile, so nothing was saved')
    const kept = await stored()
    assert.deepEqual({ ...kept, ...elsewhere }, kept)
    await window.click('button', 'Cancel')
    await dialogIsGone(window)
  }
  press('Delete')
  await window.click('button', 'Delete identity')
  await rowsAre(window)
})

test('deleting a key names the identity that holds it and the host that signs in with that', async () => {
  await window.click('tab', 'Identities')
  await window.click('button', 'New identity')
  await window.type('User', 'deploy')
  await choose(window, 'SSH key', 'dropped')
  await window.click('button', 'Add identity')
  await rowsAre(window, 'deploy*')

  await window.click('link', 'Hosts')
  await window.click('button', 'New host')
  await window.type('Address', 'web.example')
  await choose(window, 'Sign in with', 'Identity')
  await choose(window, 'Identity', 'deploy')
  await window.click('button', 'Add host')
  await window.sees('deploy@web.example')

  await window.click('link', 'Vault')
  await focusIsOn(window, 'SSH keys')
  press('Delete')
  await window.sees('It is used by the identity deploy, and by the host web.example.')
  await window.click('button', 'Delete key')
  await rowsAre(window, 'mine*', 'signed')
  await window.reload()
  await rowsAre(window, 'mine*', 'signed')
})
