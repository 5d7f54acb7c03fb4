// What a person does to get into an account of a server, screen by screen.
import { until } from './driver.mjs'
import { dialogIsGone } from './lists.mjs'

export const pathOf = window => window.run(() => location.pathname).catch(() => '')

export const isAt = (window, path) =>
  until(
    () => pathOf(window),
    now => now === path,
  )

export async function isOpen(window) {
  await window.appears('section[aria-label=Hosts]')
  await window.canBeUsed()
}

export async function useServer(window, address) {
  await window.type('Server address', address)
  await window.click('button', 'Use this server')
}

/** From the first screen of a fresh device to the sign-in form. */
export async function chooseServer(window, url) {
  await window.canBeUsed()
  await window.click('link', 'Sign in to an account')
  await window.click('button', 'Choose a server')
  await useServer(window, url)
  await window.find('button', 'Sign in')
}

/** Does what has a code mailed, and gives that code. */
export async function mailedCode(standIn, email, type, action) {
  const before = (await standIn.codes(email, type)).length
  await action()
  const codes = await until(
    () => standIn.codes(email, type),
    codes => codes.length > before,
  )
  return codes.at(-1)
}

export async function enterCode(window, code) {
  await window.type('Verification code', code)
  await window.click('button', 'Verify and continue')
}

/** Gives the 24 words, and promises that they are saved. */
export async function saveWords(window, button = 'Continue') {
  await window.click('checkbox', 'I have saved my recovery key.')
  const words = await window.run(() =>
    [...document.querySelectorAll('[aria-label="Recovery key"] li')].map(item => item.lastChild.textContent),
  )
  await window.click('button', button)
  return words.join(' ')
}

export const answerAutoUnlock = (window, on) =>
  window.click('button', on ? 'Turn on auto-unlock' : 'Ask for the password')

export async function fillSignUp(window, { email, password, name = '' }) {
  await window.click('link', 'Create an account')
  await window.type('Name (optional)', name)
  await window.type('Email', email)
  await window.type('Password', password)
  await window.type('Confirm password', password)
  await window.click('button', 'Create account')
}

/** From the sign-in form to the hosts of a new account. Gives its recovery words. */
export async function signUp(window, standIn, { autoUnlock = true, ...person }) {
  await enterCode(
    window,
    await mailedCode(standIn, person.email, 'email-verification', () => fillSignUp(window, person)),
  )
  const words = await saveWords(window)
  await answerAutoUnlock(window, autoUnlock)
  await isOpen(window)
  return words
}

export async function fillSignIn(window, { email, password }) {
  await window.find('button', 'Sign in')
  await window.type('Email', email)
  await window.type('Password', password)
  await window.click('button', 'Sign in')
}

/** From the sign-in form to the hosts. Only the first sign-in on a device is offered auto-unlock. */
export async function signIn(window, { autoUnlock = true, ...person }) {
  await fillSignIn(window, person)
  const next = await until(
    () => pathOf(window),
    path => path === '/auth/auto-unlock' || path === '/hosts',
  )
  if (next !== '/hosts') await answerAutoUnlock(window, autoUnlock)
  await isOpen(window)
}

export async function fromAccountMenu(window, item) {
  const name = await until(() =>
    window.run(() => document.querySelector('button[aria-label^="Account "]')?.ariaLabel),
  )
  await window.click('button', name)
  await window.click('menuitem', item)
}

/** Fills the form of the open local account's move to a server. */
export async function fillUpgrade(window, { email, password }) {
  await window.type('Email', email)
  await window.type("This account's password", password)
  await window.click('button', 'Create cloud account')
}

export async function beginUpgrade(window) {
  await fromAccountMenu(window, 'Account settings')
  await window.click('button', 'Create cloud account…')
}

/** A local vault with that password, a saved recovery key, auto-unlock and one host. Gives its id. */
export async function makeLocalVault(window, password, hostName) {
  await window.canBeUsed()
  await window.type('Name (optional)', 'Laptop')
  await window.type('Password', password)
  await window.type('Confirm password', password)
  await window.click('button', 'Create local account')
  await saveWords(window)
  await answerAutoUnlock(window, true)
  await isOpen(window)
  await addHost(window, hostName)
  return window.call('km_get_user_id')
}

/** Through the dialog, so that it is stored as the account's mode says. */
export async function addHost(window, name, address = '10.77.0.1') {
  await window.click('button', 'New host')
  await window.type('Name', name)
  await window.type('Address', address)
  await window.click('button', 'Add host')
  await dialogIsGone(window)
  await window.sees(name)
}
