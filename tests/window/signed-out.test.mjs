// A device that is signed out from elsewhere while a window of its own holds unsaved text.
import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { after, before, test } from 'node:test'

import { openWindow, until } from './driver.mjs'
import { becomes, fill, openFiles, paneOf } from './file-sides.mjs'
import { dialogIsGone } from './lists.mjs'
import { focusIsOn, hasPrompt, pick, press, stripIs, tabCalled, write } from './person.mjs'
import { chooseServer, isAt, isOpen, pathOf, signIn, signUp } from './server-account.mjs'
import { startServer } from './server.mjs'
import { startStandIn } from './stand-in.mjs'
import { onRow } from './transfer-panel.mjs'
import { closeWindow, detachedPageOf, hasTheFocus, modelHasWindows, refuse } from './windows.mjs'

const anna = { email: 'anna@example.com', password: 'Quagga!4711' }

let standIn, ssh, window, editor
before(async () => {
  ;[standIn, ssh, window] = await Promise.all([startStandIn(), startServer(), openWindow()])
  await chooseServer(window, standIn.url)
  await signUp(window, standIn, anna)
})
after(async () => {
  ssh.stop()
  await window.close()
})

test('an editor of a server file holds unsaved text', async () => {
  await window.click('button', 'New host')
  const host = { Name: 'web', Address: `127.0.0.1:${ssh.port}`, User: 'anna', Password: 'secret' }
  for (const field of Object.entries(host)) await window.type(...field)
  await window.click('button', 'Add host')
  await dialogIsGone(window)
  await pick(window, 'web')
  await window.click('button', 'Trust and connect')
  await hasPrompt(window, 'web')

  await openFiles(window, 'web')
  const there = paneOf(window, 'web', mkdtempSync('/tmp/served-'))
  fill(there.folder, { notes: 'first' })
  await there.goTo(there.folder)
  await onRow(window, there, 'notes', 'F4')
  editor = await detachedPageOf(window, 'notes')
  await hasTheFocus(editor)
  await focusIsOn(editor, 'Text of the file')
  write('x')
  await stripIs(editor, 'notes, unsaved*')
})

test("where new terms stand in the vault's place, nobody loses its terminals unasked", async () => {
  await standIn.test('account', { email: anna.email, action: 'require-terms' })
  await window.run(() => void dispatchEvent(new Event('online')))
  await window.find('button', 'Read the terms')
  const isAsked = async () => {
    await window.sees('Close 1 open terminal?')
    await focusIsOn(window, 'Cancel')
    await window.click('button', 'Cancel')
    await dialogIsGone(window)
  }
  await closeWindow(window)
  await isAsked()
  await window.click('button', 'Sign out')
  await isAsked()
  await window.click('button', 'Accept and continue')
  await isOpen(window)
})

test('the vault waits for that text, and closes as soon as its window does', async () => {
  const isAskedForText = async () => {
    await editor.sees('The unsaved changes in notes will be lost.')
    await hasTheFocus(editor)
    await focusIsOn(editor, 'Cancel')
  }
  await standIn.test('account', { email: anna.email, action: 'end-sessions' })
  await isAskedForText()
  press('Return')
  await window.sees('This device was signed out')
  await window.call('show_main_window')
  await hasTheFocus(window)
  press('ctrl+shift+n') // one window more, which doesn't stand for the editor's
  await modelHasWindows(window, 3)
  await until(() => window.run(() => !document.hasFocus())) // else it could take that from the editor's question
  await window.ask('POST', '/refresh', {}) // the new page finds out anew that the session was revoked
  await isAskedForText()
  press('Return')
  await dialogIsGone(editor)
  await closeWindow(editor)
  await isAskedForText()
  press('Tab', 'Return')
  await isAt(window, '/auth/sign-in')
  assert.equal(await window.call('km_is_logged_in'), false)
})

test('it also waits for the text of a local file in the main window, which can still be saved', async () => {
  await signIn(window, anna)
  await openFiles(window, 'web')
  const here = paneOf(window, 'this computer', `${process.env.HOME}/work`)
  fill(here.folder, { notes: 'first' })
  await window.run(list => document.querySelector(list).focus(), here.list)
  await here.goTo(here.folder)
  await onRow(window, here, 'notes', 'F4')
  await focusIsOn(window, 'Text of the file')
  write('x')
  await window.appears('[role=dialog] [aria-label="Unsaved changes"]')
  await refuse(window, 'keychain_delete_token') // a keyring that fails doesn't keep the vault open
  await standIn.test('account', { email: anna.email, action: 'end-sessions' })
  await window.sees('The vault closes as soon as your changes in notes are saved or dropped.')
  press('ctrl+s')
  await isAt(window, '/auth/sign-in')
  await becomes(() => readFileSync(`${here.folder}/notes`, 'utf8'), 'xfirst')
  assert.equal(await window.call('km_is_logged_in'), false)
})

test('where the server has merely lost the session, a terminal goes on until it is closed', async () => {
  await signIn(window, anna)
  await pick(window, 'web')
  await hasPrompt(window, 'web')
  await standIn.test('account', { email: anna.email, action: 'lose-sessions' })
  await window.run(() => void dispatchEvent(new Event('online')))
  const waits = 'The vault closes as soon as you have closed your terminals, files and port forwards.'
  await window.sees(waits)
  await window.reload()
  await window.sees(waits)
  await hasPrompt(window, 'web')
  const { sshSessionId: sessionId } = await tabCalled(window, 'web') // right after a reload keys are dropped
  await window.call('ssh_send_data', { sessionId, data: [...Buffer.from('exit\n')] })
  await isAt(window, '/auth/sign-in')
  assert.equal(await window.call('km_is_logged_in'), false)
})

test('a window that was left alone hears of it too, though only the main one follows the server', async () => {
  await signIn(window, anna)
  await pick(window, 'web')
  await hasPrompt(window, 'web')
  press('ctrl+shift+n')
  const other = await detachedPageOf(window, 'web')
  await hasTheFocus(other)
  await closeWindow(window)
  const sizeOfMain = () => other.call('plugin:window|outer_size', { label: 'main' })
  await until(sizeOfMain, answer => typeof answer === 'string')
  await standIn.test('account', { email: anna.email, action: 'end-sessions' })
  window = await until(async () => {
    for (const page of await other.pages()) if ((await pathOf(page)) === '/auth/sign-in') return page
  })
  assert.equal(await window.call('km_is_logged_in'), false)
})
