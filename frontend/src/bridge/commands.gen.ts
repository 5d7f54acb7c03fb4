export interface Commands {
  cache_apply_full_sync_snapshot: { args: { snapshot: FullSyncSnapshotPayload }; answer: FullSyncSnapshotApplyResult }
  cache_execute_sql: { args: { sql: string; params: unknown[]; method: string }; answer: SqlResult }
  cache_execute_sql_batch: { args: { statements: SqlBatchStatement[] }; answer: SqlResult[] }
  cache_init: { args: { userId: string }; answer: string }
  cache_init_device: { args: {}; answer: string }
  cache_is_initialized: { args: {}; answer: boolean }
  cache_wipe_local_data: { args: { userId?: string | null }; answer: boolean }
  generate_random_bytes: { args: { length: number }; answer: number[] }
  settings_decrypt: { args: { record: EncryptedSettingsRecord; expectedUserId: string }; answer: string }
  system_os_label: { args: {}; answer: string }
}

export interface Events {
  'deep-link://new-url': string[]
}

export interface EncryptedSettingsRecord {
  userId: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface FullSyncSnapshotApplyResult {
  scope: string
  scopeId: string | null
  syncTimestamp: number
  snapshotCursor: number | null
  vaultKeysWritten: number
  identitiesWritten: number
  hostsWritten: number
  foldersWritten: number
  fingerprintsWritten: number
  teamKeysWritten: number
  syncStateRowsWritten: number
}

export interface FullSyncSnapshotEntry {
  id: string
  userId?: string | null
  teamId?: string | null
  personalWorkspaceId?: string | null
  folder?: string | null
  folderId?: string | null
  parentId?: string | null
  favorite?: boolean | null
  sortOrder?: number | null
  hostnameHash?: string | null
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
  createdAt: number
  updatedAt: number
  syncedAt?: number | null
  lastUsedAt?: number | null
}

export interface FullSyncSnapshotPayload {
  userId: string
  teamId?: string | null
  syncTimestamp: number
  snapshotCursor?: number | null
  syncHealth?: string | null
  vaultKeys: FullSyncSnapshotEntry[]
  identities: FullSyncSnapshotEntry[]
  hosts: FullSyncSnapshotEntry[]
  folders: FullSyncSnapshotEntry[]
  fingerprints: FullSyncSnapshotEntry[]
  teamKeys: FullSyncSnapshotTeamKey[]
  keepLocalIds?: string[] | null
}

export interface FullSyncSnapshotTeamKey {
  teamId: string
  role?: string | null
  encryptedTek: string
  tekNonce: string
  tekVersion: number
  encryptedPayload?: string | null
  payloadNonce?: string | null
  inviteStatus?: string | null
}

export interface SqlBatchStatement {
  sql: string
  params?: unknown[]
  method: string
}

export interface SqlResult {
  rows: unknown
  columns: string[]
  rowsAffected: number
  lastInsertRowid: number | null
}
