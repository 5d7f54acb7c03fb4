// The same settings on all of an account's devices. A setting that was changed here since the devices last agreed
// goes up, the others come down.
import { callCommand } from '@/bridge'

import { readMetadata } from '../account/metadata'
import { pickSealed, storingMetadata } from '../records/records'
import { settings, type Settings } from '../settings/settings'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import type { SyncRun } from './run'
import { failureOf, isConflict, putRecord, stampOf, type ServerRecord } from './wire'

/** The settings that sync: not the server, nor the host-key policy, nor what is chosen for a single account. */
export const syncedKeys = [
  'theme',
  'startPage',
  'showSidebarToggle',
  'allowMixedTabs',
  'scrolling',
  'terminal',
  'sshKeepalive',
] as const satisfies (keyof Settings)[]

type Values = Record<string, unknown>

/** Members that this version doesn't know stay as they are. */
interface Content {
  type: 'settings'
  values: Values
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
const isGroup = (value: unknown): value is Values => typeof value === 'object' && value !== null
/** A setting that this version can't read stays as it is here. */
const readable = (values: Values, here: Values): Values =>
  Object.fromEntries(syncedKeys.map(key => [key, settings[key].read(values[key]) ?? here[key]]))
const agreedKey = (userId: string) => `settings_synced:${userId}`

/**
 * What holds from now on, on this device and on the server. The first time nothing is agreed on yet, and the server's
 * values win. What nobody has chosen isn't sent, as somebody may have chosen it on another device. The members of a group
 * are settled one by one: whoever has only enlarged the terminal's text hasn't chosen its font.
 */
function settle(here: Values, agreed: Values | undefined, served: Values | undefined, initial: Values) {
  const settled = { here: { ...here }, served: { ...served } }
  for (const [key, first] of Object.entries(initial)) {
    const [ours, past, theirs] = [here[key], agreed?.[key], served?.[key]]
    if (isGroup(first)) {
      const group = settle(ours as Values, past as Values, theirs as Values, first)
      settled.here[key] = group.here
      if (Object.keys(group.served).length > 0) settled.served[key] = group.served
    } else if (theirs !== undefined && (past === undefined || isSame(ours, past))) settled.here[key] = theirs
    else if (theirs !== undefined || !isSame(ours, first)) settled.served[key] = ours
  }
  return settled
}

async function open(userId: string, record: ServerRecord | null): Promise<Content> {
  const text =
    record &&
    (await callCommand('settings_decrypt', {
      record: { userId, ...pickSealed(record) },
      expectedUserId: userId,
    }))
  const content = text ? JSON.parse(text) : {}
  return { ...content, type: 'settings', values: isGroup(content.values) ? content.values : {} }
}

async function store(run: SyncRun, content: Content) {
  const { userId } = run
  const id = `settings-${userId}`
  const now = Date.now()
  const sealed = await callCommand('km_create_vault_entry', {
    payloadJson: JSON.stringify(content),
    entryId: id,
    expectedUserId: userId,
  })
  const record: ServerRecord = {
    id,
    userId,
    ...pickSealed(sealed),
    cekVersion: 1,
    dekVersion: await callCommand('km_get_dek_version'),
    schemaVersion: 1,
    createdAt: run.settings?.createdAt ?? now,
    updatedAt: now,
    syncedAt: run.settings?.syncedAt ?? null,
  }
  const answer = await putRecord(userId, 'settings', record)
  const syncedAt = stampOf(answer)
  if (syncedAt === undefined && !isConflict(answer)) throw new Error(failureOf(answer))
  if (syncedAt !== undefined) run.settings = { ...record, syncedAt }
  return syncedAt !== undefined
}

/** False when another device was first: then it is to be done again, after a pull. */
export async function syncSettings(run: SyncRun): Promise<boolean> {
  if (!useSettingsStore.getState().settingsSync || run.settings === undefined) return true
  const content = await open(run.userId, run.settings)
  const agreedText = await readMetadata(agreedKey(run.userId))
  const agreed: Values | undefined = agreedText && JSON.parse(agreedText)
  const agree = async (values: Values) => {
    if (!isSame(values, agreed))
      await run.write([storingMetadata(agreedKey(run.userId), JSON.stringify(values))])
  }

  run.check()
  const here: Values = Object.fromEntries(syncedKeys.map(key => [key, useSettingsStore.getState()[key]]))
  const initial = Object.fromEntries(syncedKeys.map(key => [key, settings[key].initial]))
  const settled = settle(here, agreed, content.values, initial)
  const now = readable(settled.here, here)
  await Promise.all(
    syncedKeys.filter(key => !isSame(now[key], here[key])).map(key => changeSetting(key, now[key] as never)),
  )
  const added = (await run.extensions?.exchange(content)) ?? {}
  if (!isSame(settled.served, content.values) || Object.keys(added).length > 0) {
    // Until the server has what was changed here, the devices agree on what it has.
    await agree(readable(settle(here, here, content.values, initial).here, here))
    if (!(await store(run, { ...content, ...added, values: settled.served }))) return false
  }
  await agree(now)
  return true
}
