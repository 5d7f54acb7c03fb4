// Whatever is cut, killed or lost, the account's password opens its vault again.
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'

import { startStandIn } from '../window/stand-in.mjs'
import { newDevice } from './device.mjs'
import { addHost, mend, namesOn, syncInTurn } from './steps.mjs'

const standIn = await startStandIn()

test("a server that has lost the vault's key gets no new one over what the device holds", async t => {
  const email = `${randomUUID()}@example.org`
  const a = await (await newDevice(t, standIn)).signUpAs(email)
  await addHost(a, 'web')
  await syncInTurn(a)
  const needsSetup = { status: 200, body: '{"needsSetup":true,"needsRecoveryKeyConfirmation":false}' }
  a.line.fault = ({ path }) => path === '/api/encryption/status' && needsSetup
  await a.restart()
  assert.deepEqual(namesOn(a), ['web'])
  await a.start()
  await assert.rejects(a.signInAs(email), /^Error: The server no longer has the key of this vault/)
  mend(a)
  await a.signInAs(email)
  assert.deepEqual(namesOn(a), ['web'])
})

test('whatever is cut while the password changes, the one that the server holds opens the vault', async t => {
  const email = `${randomUUID()}@example.org`
  const a = await (await newDevice(t, standIn)).signUpAs(email)
  await addHost(a, 'web')
  const user = { id: a.userId, email }
  let current = a.password
  for (const [fault, next] of [
    ['cut', current],
    ['lose-answer', 'another horse battery'],
  ]) {
    a.line.fault = ({ path }) => path.endsWith('change/finish') && fault
    await assert.rejects(a.serverKeys.changePassword(user, current, 'another horse battery'))
    mend(a)
    await a.start()
    await a.signIn.signInWithPassword(email, (current = next))
    await a.open()
    assert.deepEqual(namesOn(a), ['web'], fault)
  }
})

test('an account that was removed from the device is asked about auto-unlock again', async t => {
  const email = `${randomUUID()}@example.org`
  const a = await (await newDevice(t, standIn)).signUpAs(email)
  await a.start()
  await a.call('cache_clear_active_user')
  await a.vaults.removeAccount(a.userId)
  assert.equal(await a.signIn.signInWithPassword(email, a.password), '/auth/auto-unlock')
})

test('a mailed code whose answer was lost is spent, and the password leads on', async t => {
  const email = `${randomUUID()}@example.org`
  const a = await newDevice(t, standIn)
  await a.auth.signUp({ email, name: '', password: a.password })
  await a.auth.sendCode(email, 'email-verification')
  const [code] = await standIn.codes(email, 'email-verification')
  a.line.fault = ({ path }) => path.endsWith('verify-email') && 'lose-answer'
  await assert.rejects(a.auth.verifyEmail(email, code), /may have taken the code/)
  mend(a)
  await assert.rejects(a.auth.verifyEmail(email, code), /^Error: The code has expired/)
  assert.match(await a.signIn.signInWithPassword(email, a.password), /^\/encryption-setup/)
})

test('a local vault whose password changed in the middle of its move to a server is told how to end it', async t => {
  const email = `${randomUUID()}@example.org`
  const a = await newDevice(t, standIn)
  await a.vaults.createAccount('Anna', a.password)
  await a.open()
  const account = await a.vaults.findOpenAccount()
  const { startUpgrade, verifyUpgradeEmail, moveVault } = a.upgrade
  const begun = await startUpgrade(account, email, a.password)
  await verifyUpgradeEmail(begun, (await standIn.codes(email, 'email-verification')).at(-1))
  a.line.fault = ({ path }) => path.endsWith('save-recovery-key') && 'cut'
  await assert.rejects(moveVault(begun))
  mend(a)

  const change = (currentPassword, newPassword) =>
    a.call('km_local_vault_change_password', {
      input: { userId: account.userId, currentPassword, newPassword },
    })
  await change(a.password, 'another horse battery')
  await assert.rejects(
    startUpgrade(account, email, 'another horse battery'),
    /still has the password with which you began/,
  )
  await change('another horse battery', a.password)
  await moveVault(await startUpgrade(account, email, a.password))
})

test('saved words that another device has replaced meanwhile do not count as its recovery key', async t => {
  const email = `${randomUUID()}@example.org`
  const [a, b] = await Promise.all([newDevice(t, standIn), newDevice(t, standIn)])
  await a.signUpAs(email)
  await b.signInAs(email)
  const make = device =>
    device.serverKeys.newRecoveryKey({ id: a.userId, email }, { password: device.password })
  const [old, newest] = [await make(a), await make(b)]
  assert.equal(await a.serverKeys.confirmRecoveryKey(a.userId, old.blob), false)
  assert.ok(a.notices().includes('The recovery key that you just saved no longer works'))
  await assert.rejects(b.restart(), /recovery\/generate/)
  assert.equal(await b.serverKeys.confirmRecoveryKey(a.userId, newest.blob), true)
  await b.restart()
})
