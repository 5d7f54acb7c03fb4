// All that the server knows, as plain JSON. A route checks everything before it changes anything.
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

import { server as opaque } from '@serenity-kit/opaque'

import { newPrivateKey } from './signatures.mjs'

export const state = {}

/** Clients choose the keys of these, so they inherit no names. */
const tables = ['accounts', 'sessions', 'revoked', 'tickets', 'records', 'teams', 'shares', 'sharedEntries']

let file
let saved

export function load(folder) {
  file = folder && join(folder, 'state.json')
  if (file && existsSync(file)) Object.assign(state, JSON.parse(readFileSync(file, 'utf8')))
  else Object.assign(state, { opaque: opaque.createSetup(), permitKey: newPrivateKey(), mail: [], lie: {} })
  for (const name of tables) state[name] = Object.assign(Object.create(null), state[name])
  if (folder) mkdirSync(folder, { recursive: true })
}

export function save() {
  const text = file && JSON.stringify(state)
  if (text === saved) return
  writeFileSync(`${file}.new`, text)
  renameSync(`${file}.new`, file)
  saved = text
}

export const normalEmail = email => String(email).trim().toLowerCase()

export const accountAt = email => Object.values(state.accounts).find(one => one.email === normalEmail(email))

/** The account that this lie is about, while it is told. */
export const liedAbout = (...lies) => (lies.includes(state.lie.lie) ? accountAt(state.lie.email) : undefined)
