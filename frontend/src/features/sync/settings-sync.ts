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

type Key = (typeof syncedKeys)[number]
type Values = Partial<Record<Key, unknown>>

/** Members that this version doesn't know stay as they are. */
interface Content {
  type: 'settings'
  values: Values
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
const isGroup = (value: unknown): value is object => typeof value === 'object' && value !== null
const agreedKey = (userId: string) => `settings_synced:${userId}`

/** The first time no values are agreed on yet, and the server's win. */
export function compare(here: Values, agreed: Values | undefined, served: Values) {
  const up: Values = {}
  const down: Values = {}
  for (const key of syncedKeys) {
    const there = settings[key].read(served[key])
    if (isSame(here[key], there)) continue
    if (!(key in served) || (agreed && !isSame(here[key], agreed[key])))
      up[key] = isGroup(here[key]) && isGroup(served[key]) ? { ...served[key], ...here[key] } : here[key]
    else if (there !== undefined) down[key] = there
  }
  return { up, down }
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
  const { up, down } = compare(here, agreed, content.values)
  await Promise.all(Object.entries(down).map(([key, value]) => changeSetting(key as Key, value as never)))
  const going = Object.keys(up) as Key[]
  const added = (await run.extensions?.exchange(content)) ?? {}
  if (going.length > 0 || Object.keys(added).length > 0) {
    // The values that came from the server are noted as agreed on even if the upload then fails.
    await agree({ ...here, ...down, ...Object.fromEntries(going.map(key => [key, agreed?.[key]])) })
    if (!(await store(run, { ...content, ...added, values: { ...content.values, ...up } }))) return false
  }
  await agree({ ...here, ...down })
  return true
}
