export interface Commands {
  accounts_list: { args: {}; answer: AccountEntry[] }
  accounts_record: { args: { userId: string; authUrl: string; serverMode: string; selfHostedUrl?: string | null; profile: AccountProfileArgument }; answer: null }
  accounts_remove: { args: { userId: string }; answer: null }
  cache_apply_full_sync_snapshot: { args: { snapshot: FullSyncSnapshotPayload }; answer: FullSyncSnapshotApplyResult }
  cache_clear_active_user: { args: {}; answer: null }
  cache_delete_offline_session: { args: { userId: string }; answer: null }
  cache_delete_remembered_session: { args: { userId: string }; answer: null }
  cache_execute_sql: { args: { sql: string; params: unknown[]; method: string }; answer: SqlResult }
  cache_execute_sql_batch: { args: { statements: SqlBatchStatement[] }; answer: SqlResult[] }
  cache_get_active_user_id: { args: {}; answer: string | null }
  cache_get_device_id: { args: {}; answer: string }
  cache_get_local_startup_state: { args: {}; answer: LocalStartupState }
  cache_init: { args: { userId: string }; answer: string }
  cache_init_device: { args: {}; answer: string }
  cache_is_initialized: { args: {}; answer: boolean }
  cache_load_local_user_state: { args: { userId: string }; answer: LocalUserStateRecord | null }
  cache_load_offline_session: { args: { userId: string }; answer: string | null }
  cache_load_remembered_session: { args: { userId: string }; answer: RememberedSessionRecord | null }
  cache_lookup_user_id_by_email: { args: { email: string }; answer: string | null }
  cache_set_active_user_pending: { args: { userId: string }; answer: null }
  cache_set_active_user_verified: { args: { userId: string }; answer: null }
  cache_store_local_user_state: { args: { userId: string; selectedTeamIdsJson?: string | null; lastTeamId?: string | null }; answer: null }
  cache_store_offline_session: { args: { userId: string; email: string; displayName?: string | null; snapshotJson: string; expiresAt: number; lastRefreshedAt: number; createdAt: number }; answer: null }
  cache_store_remembered_session: { args: { userId: string; encryptedDekLocal: string; sekNonce: string; dekVersion: number; createdAt: number }; answer: null }
  cache_try_restore_local_session: { args: {}; answer: LocalSessionRestoreResult }
  cache_try_restore_local_session_for_user: { args: { userId: string }; answer: LocalSessionRestoreResult }
  cache_wipe_local_data: { args: { userId?: string | null }; answer: boolean }
  fingerprint_clear_all: { args: {}; answer: null }
  fingerprint_encrypt: { args: { input: FingerprintEncryptInput }; answer: EncryptedFingerprintRecord }
  fingerprint_get: { args: { hostname: string; port: number; teamId?: string | null }; answer: FingerprintInfo | null }
  fingerprint_hostname_hash: { args: { hostname: string; port: number; teamId?: string | null; expectedUserId: string }; answer: string }
  fingerprint_list_all: { args: {}; answer: FingerprintInfo[] }
  fingerprint_load: { args: { record: EncryptedFingerprintRecordArgument }; answer: FingerprintInfo }
  fingerprint_remove: { args: { id: string }; answer: boolean }
  fingerprint_team_write_hostname_hash: { args: { teamId: string; encryptedCek: string; cekNonce: string; encryptedPayload: string; payloadNonce: string; payloadAad: string; expectedUserId: string }; answer: string }
  folder_decrypt: { args: { encryptedEntry: EncryptedRecordArgument }; answer: FolderMetadata }
  folder_decrypt_batch: { args: { encryptedEntries: EncryptedRecordArgument[] }; answer: FolderMetadata[] }
  generate_random_bytes: { args: { length: number }; answer: number[] }
  host_clear_all: { args: {}; answer: null }
  host_forget_host_key: { args: { hostname: string; port: number }; answer: string[] }
  host_get_data: { args: { hostId: string; includePassword: boolean }; answer: SshHostData }
  host_get_encrypted: { args: { hostId: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }; answer: EncryptedRecord }
  host_list_cached: { args: {}; answer: SshHostMetadata[] }
  host_load: { args: { encryptedHost: EncryptedRecordArgument }; answer: SshHostMetadata }
  host_unload: { args: { hostId: string }; answer: boolean }
  host_update_and_encrypt: { args: { hostId: string; updatesJson: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }; answer: EncryptedRecord }
  inspect_parked_payload: { args: { entityType: string; entityId: string; payload: string; teamId?: string | null }; answer: ({ kind: 'host' } & ParkedHost) | ({ kind: 'folder' } & ParkedFolder) | ({ kind: 'vaultEntry' } & ParkedEntry) | ({ kind: 'fingerprint' } & ParkedFingerprint) }
  keychain_delete_token: { args: { userId: string }; answer: null }
  keychain_has_token: { args: { userId: string }; answer: boolean }
  km_bound_recovery_proof_public_key: { args: { userId: string }; answer: BoundRecoveryProofKey }
  km_create_vault_entry: { args: { payloadJson: string; entryId: string; expectedUserId: string; personalWorkspaceId?: string | null }; answer: SealedFields }
  km_generate_recovery_key: { args: { current?: CurrentSecretProof | null; setupFlowId?: string | null }; answer: RecoveryKeyResult }
  km_generate_signing_keypair: { args: {}; answer: SigningKeyPair }
  km_generate_x25519_keypair: { args: {}; answer: X25519KeyPair }
  km_get_dek_version: { args: {}; answer: number }
  km_get_user_id: { args: {}; answer: string }
  km_is_logged_in: { args: {}; answer: boolean }
  km_local_vault_change_password: { args: { input: LocalVaultChangePasswordInput }; answer: null }
  km_local_vault_confirm_recovery: { args: { userId: string }; answer: null }
  km_local_vault_create: { args: { input: LocalVaultCreateInput }; answer: LocalVaultCreated }
  km_local_vault_new_recovery_key: { args: { userId: string; password?: string | null }; answer: string }
  km_local_vault_recover: { args: { input: LocalVaultRecoverInput }; answer: null }
  km_local_vault_rename: { args: { userId: string; displayName?: string | null }; answer: null }
  km_local_vault_restore_session: { args: { userId: string }; answer: LocalVaultRestoreResult }
  km_local_vault_unlock: { args: { input: LocalVaultUnlockInput }; answer: null }
  km_login_with_export_key: { args: { exportKey: string; encryptionData: UserEncryptionData; userId: string }; answer: null }
  km_login_with_pending_export_key: { args: { flowId: string; encryptionData: UserEncryptionData; userId: string }; answer: null }
  km_logout: { args: { keepExportKeyFlowId?: string | null }; answer: null }
  km_recover_dek_into_pending: { args: { flowId: string; recoveryKeyMnemonic: string; recoveryBlob: number[]; recoveryNonce: number[] }; answer: null }
  km_recovery_proof_public_key: { args: { userId: string }; answer: string }
  km_rewrap_dek_with_export_key: { args: { newExportKey: string; current: CurrentSecretProof }; answer: EncryptionSetupResult }
  km_rewrap_dek_with_pending_export_key: { args: { flowId: string; userId: string; dekVersion: number }; answer: EncryptionSetupResult }
  km_set_signing_key: { args: { encryptedSigningKey: string; signingKeyNonce: string; signingPublicKey?: string | null }; answer: null }
  km_setup_encryption_with_pending_export_key: { args: { flowId: string; userId: string; dekVersion: number }; answer: EncryptionSetupResult }
  km_sign_entry: { args: { entryId: string; userId: string; cekVersion: string; encryptedCek: string; cekNonce: string; encryptedPayload: string; payloadNonce: string; payloadAad: string }; answer: string }
  km_sign_recovery_proof: { args: { userId: string; purpose: string; challenge: string }; answer: string }
  km_sign_recovery_proof_pending: { args: { flowId: string; userId: string; purpose: string; challenge: string }; answer: string }
  km_signed_key_list: { args: { userId: string; encryptedX25519PrivateKey: string; x25519PrivateKeyNonce: string }; answer: SignedKeyList }
  local_canonicalize: { args: { path: string }; answer: string }
  local_create_archive: { args: { baseDir: string; sourceNames: string[]; outputName: string; format: string }; answer: null }
  local_create_dir: { args: { path: string }; answer: null }
  local_create_file: { args: { path: string }; answer: null }
  local_delete: { args: { path: string }; answer: null }
  local_extract_archive: { args: { archivePath: string; destinationDir: string }; answer: null }
  local_get_downloads_dir: { args: {}; answer: string }
  local_get_drives: { args: {}; answer: string[] }
  local_get_home_dir: { args: {}; answer: string }
  local_get_path_info: { args: { path: string }; answer: LocalPathInfo }
  local_list_archive_contents: { args: { archivePath: string }; answer: ArchiveContentEntry[] }
  local_list_dir: { args: { path: string }; answer: LocalFileEntry[] }
  local_read_text_file: { args: { path: string }; answer: string }
  local_rename: { args: { oldPath: string; newPath: string }; answer: null }
  local_vault_list: { args: {}; answer: LocalVaultSummary[] }
  local_write_text_file: { args: { path: string; content: string; secret?: boolean | null }; answer: null }
  pending_export_key_clear: { args: { flowId: string }; answer: null }
  pending_export_key_clear_all: { args: {}; answer: null }
  pending_export_key_clear_all_except: { args: { flowId: string }; answer: null }
  pending_export_key_store: { args: { flowId: string; exportKey: string }; answer: null }
  sek_clear_session: { args: { userId: string }; answer: null }
  sek_disable_auto_unlock: { args: { userId: string }; answer: null }
  sek_store_session: { args: { userId: string }; answer: SekSessionResult }
  session_close_pane: { args: { tabId: string }; answer: null }
  session_close_tab: { args: { tabId: string }; answer: null }
  session_close_window: { args: { windowId: string }; answer: null }
  session_create_tab: { args: { windowId?: string | null; config: CreateTabConfig }; answer: Tab }
  session_create_window: { args: { windowType?: 'connection' | 'file-editor' | 'mixed' | null }; answer: string }
  session_get_state: { args: {}; answer: SessionState }
  session_get_tab: { args: { tabId: string }; answer: Tab | null }
  session_get_window: { args: { windowId?: string | null }; answer: Window }
  session_get_window_tabs: { args: { windowId?: string | null }; answer: Tab[] }
  session_log_choose_folder: { args: {}; answer: LogFolder | null }
  session_log_folder: { args: {}; answer: LogFolder }
  session_log_open_folder: { args: {}; answer: null }
  session_log_reset_folder: { args: {}; answer: LogFolder }
  session_move_pane_to_tab: { args: { tabId: string; toWindowId?: string | null; index?: number | null }; answer: null }
  session_move_tab: { args: { tabId: string; toWindowId?: string | null; index?: number | null }; answer: null }
  session_place_pane: { args: { tabId: string; placement: ({ kind: 'beside' } & PlaceBeside) | ({ kind: 'edge' } & PlaceAtEdge) | ({ kind: 'swap' } & PlaceBySwap) }; answer: null }
  session_register_window_bounds: { args: { windowId?: string | null; bounds: WindowBounds }; answer: null }
  session_reorder_tab: { args: { windowId?: string | null; tabId: string; newIndex: number }; answer: null }
  session_set_active_tab: { args: { windowId?: string | null; tabId?: string | null }; answer: null }
  session_set_pane_broadcast: { args: { tabId: string; enabled: boolean }; answer: null }
  session_set_pane_name: { args: { tabId: string; name?: string | null }; answer: null }
  session_set_pane_ratio: { args: { tabId: string; splitId: string; ratio: number }; answer: null }
  session_set_window_type: { args: { windowId?: string | null; windowType: 'connection' | 'file-editor' | 'mixed' }; answer: null }
  session_split_pane: { args: { tabId: string; orientation: 'row' | 'column'; newFirst?: boolean | null; config: CreateTabConfig }; answer: Tab }
  session_update_tab: { args: { tabId: string; updates: TabUpdates }; answer: Tab }
  settings_decrypt: { args: { record: EncryptedSettingsRecord; expectedUserId: string }; answer: string }
  sftp_cancel_job: { args: { jobId: string }; answer: null }
  sftp_check_exists: { args: { sessionId: string; path: string }; answer: SftpFileEntry | null }
  sftp_chmod: { args: { sessionId: string; path: string; mode: number; listedUid?: number | null }; answer: null }
  sftp_clear_finished_jobs: { args: { sessionId: string }; answer: null }
  sftp_close_session: { args: { sessionId: string }; answer: null }
  sftp_create_file: { args: { sessionId: string; path: string }; answer: null }
  sftp_delete: { args: { sessionId: string; path: string }; answer: null }
  sftp_enqueue_directory_download: { args: { sessionId: string; remotePath: string; localPath: string }; answer: TransferBatch }
  sftp_enqueue_directory_upload: { args: { sessionId: string; localPath: string; remotePath: string }; answer: TransferBatch }
  sftp_enqueue_download: { args: { sessionId: string; remotePath: string; localPath: string; parentBatchId?: string | null }; answer: string }
  sftp_enqueue_upload: { args: { sessionId: string; localPath: string; remotePath: string; parentBatchId?: string | null; conflictPolicy?: 'overwrite' | 'overwriteIfNewer' | 'skip' | 'rename' | 'ask' | null }; answer: string }
  sftp_get_job_conflict: { args: { jobId: string }; answer: JobConflictPayload | null }
  sftp_get_session_state: { args: { sessionId: string }; answer: string }
  sftp_list_dir: { args: { sessionId: string; path: string }; answer: SftpDirListing }
  sftp_list_jobs: { args: { sessionId: string }; answer: TransferJob[] }
  sftp_list_transfer_batches: { args: { sessionId: string }; answer: TransferBatch[] }
  sftp_mkdir: { args: { sessionId: string; path: string }; answer: null }
  sftp_open_session: { args: { input: SftpOpenSessionInput }; answer: SftpSessionInfo }
  sftp_pause_job: { args: { jobId: string }; answer: null }
  sftp_read_file: { args: { sessionId: string; path: string }; answer: string }
  sftp_rename: { args: { sessionId: string; from: string; to: string }; answer: null }
  sftp_resolve_conflict: { args: { jobId: string; policy: 'overwrite' | 'overwriteIfNewer' | 'skip' | 'rename' | 'ask' }; answer: null }
  sftp_resume_job: { args: { jobId: string }; answer: null }
  sftp_retry_job: { args: { jobId: string }; answer: null }
  sftp_set_current_directory: { args: { sessionId: string; path: string }; answer: null }
  sftp_write_file: { args: { sessionId: string; path: string; content: string }; answer: null }
  ssh_ack_output: { args: { sessionId: string; bytes: number }; answer: null }
  ssh_cancel_connection: { args: { connectionId: string }; answer: null }
  ssh_check_companion_certificate: { args: { keyFilePath: string }; answer: CompanionCertificate | null }
  ssh_clear_session_history: { args: { sessionId: string }; answer: null }
  ssh_confirm_fingerprint: { args: { connectionId: string; accept: boolean; hostId?: string | null }; answer: null }
  ssh_connect_with_vault_entry: { args: { input: SshConnectInput }; answer: string }
  ssh_detect_key_format: { args: { content: string }; answer: 'open_ssh' | 'pem_rsa' | 'pem_dsa' | 'pem_ec' | 'pem_pkcs8' | 'ppk_v2' | 'ppk_v3' | null }
  ssh_detect_os: { args: { sessionId: string }; answer: DetectedOs | null }
  ssh_disconnect: { args: { sessionId: string }; answer: null }
  ssh_generate_keypair: { args: { keyType: string; comment?: string | null; passphrase?: string | null }; answer: SshKeyPair }
  ssh_get_server_key: { args: { sessionId: string }; answer: string }
  ssh_get_session_history: { args: { sessionId: string }; answer: SessionHistory }
  ssh_import_key: { args: { content: string; passphrase?: string | null }; answer: ImportedKey }
  ssh_parse_certificate: { args: { certificate: string }; answer: CertificateMetadata }
  ssh_resize_terminal: { args: { sessionId: string; cols: number; rows: number }; answer: null }
  ssh_send_data: { args: { sessionId: string; data: number[] }; answer: null }
  ssh_session_logs: { args: {}; answer: SessionLogStatus[] }
  ssh_session_logs_forbid: { args: { teamIds: string[] }; answer: null }
  ssh_validate_certificate: { args: { certificate: string; publicKey: string }; answer: CertificateValidation }
  ssh_validate_private_key: { args: { privateKey: string; passphrase?: string | null }; answer: SshKeyInfo }
  ssh_validate_public_key: { args: { publicKey: string }; answer: SshKeyInfo }
  system_os_label: { args: {}; answer: string }
  tunnel_confirm_close: { args: {}; answer: boolean }
  tunnel_list: { args: {}; answer: HostTunnels[] }
  tunnel_start: { args: { input: TunnelStartInput }; answer: StartOutcome }
  tunnel_stop: { args: { hostEntryId: string; forwardId: string }; answer: null }
  tunnel_stop_host: { args: { hostEntryId: string }; answer: null }
  vm_clear_all: { args: {}; answer: null }
  vm_export_key_bundle: { args: { entryId: string }; answer: KeyBundleExport }
  vm_get_entry_data: { args: { entryId: string; includeSensitive: boolean }; answer: EntryData }
  vm_load_identity_entries: { args: { encryptedEntries: EncryptedRecordArgument[] }; answer: BulkLoadResult[] }
  vm_load_identity_entry: { args: { encryptedEntry: EncryptedRecordArgument }; answer: EntryMetadata }
  vm_load_key_entries: { args: { encryptedEntries: EncryptedRecordArgument[]; skipParsing?: boolean | null }; answer: BulkLoadResult[] }
  vm_load_key_entry: { args: { encryptedEntry: EncryptedRecordArgument }; answer: EntryMetadata }
  vm_reencrypt_entry: { args: { input: ReencryptEntryInput }; answer: SealedFields }
  vm_unload_entry: { args: { entryId: string }; answer: null }
  vm_update_entry: { args: { input: UpdateEntryInput }; answer: SealedFields }
}

export interface Events {
  'deep-link://new-url': string[]
  'session-active-tab-changed': ActiveTabChanged
  'session-panes-changed': PanesChanged
  'session-tab-closed': TabClosed
  'session-tab-created': TabCreated
  'session-tab-moved': TabMoved
  'session-tab-reordered': TabReordered
  'session-tab-updated': TabUpdated
  'session-window-closed': WindowClosed
  'session-window-created': WindowCreated
  'session-window-type-set': WindowTypeSet
  [event: `sftp-job-conflict-${string}`]: JobConflictPayload
  [event: `sftp-job-progress-${string}`]: JobProgressPayload
  [event: `sftp-job-status-${string}`]: JobStatusPayload
  [event: `ssh-data-${string}`]: Uint8Array
  [event: `ssh-disconnected-${string}`]: SessionEnd | null
  [event: `ssh-fingerprint-mismatch-${string}`]: HostKeyQuestion
  [event: `ssh-fingerprint-question-${string}`]: HostKeyQuestion
  [event: `ssh-fingerprint-saved-${string}`]: HostKeyTrusted
  [event: `ssh-fingerprint-updated-${string}`]: HostKeyTrusted
  'ssh-jump-progress': JumpProgress
  'ssh-key-decrypt-complete': KeyDecryption
  'ssh-key-decrypt-start': KeyDecryption
  'ssh-session-log': SessionLogStatus
  'tunnels-changed': HostTunnels[]
}

export interface AccountEntry {
  userId: string
  profile: AccountProfile | null
  serverMode: string | null
  authOrigin: string | null
  selfHostedUrl: string | null
  remembered: boolean
  hasOfflineSession: boolean
  offlineExpiresAt: number | null
  isActive: boolean
  pendingChanges: number
  refusedChanges: number
  parkedCopies: number
  deviceOnlyEntries: number
  personalSyncMode: string | null
  updatedAt: number | null
}

export interface AccountProfile {
  email: string
  name: string | null
  image: string | null
  signInMethod?: string
}

export interface AccountProfileArgument {
  email: string
  name?: string | null
  image?: string | null
  signInMethod?: string | null
}

export interface ActiveTabChanged {
  windowId: string | null
  tabId: string | null
  version: number
}

export interface ArchiveContentEntry {
  path: string
  isDir: boolean
  size?: number
}

export interface Argon2Params {
  memoryKb: number
  iterations: number
  parallelism: number
}

export interface BoundRecoveryProofKey {
  publicKey: string
  signature: string | null
}

export interface BulkLoadResult {
  entryId: string
  success: boolean
  error: string | null
  metadata?: EntryMetadata
}

export interface CertificateMetadata {
  certType: string
  serial: string
  keyId: string
  principals: string[]
  validAfter: number
  validBefore: number
  criticalOptions: Record<string, string>
  extensions: string[]
  signingKeyFingerprint: string
  signingKeyAlgorithm: string
}

export interface CertificateValidation {
  valid: boolean
  matchesKey: boolean
  metadata: CertificateMetadata
  isExpired: boolean
  isNotYetValid: boolean
}

export interface CompanionCertificate {
  content: string
  metadata: CertificateMetadata
}

export interface ConflictFileInfo {
  name: string
  path: string
  size: number
  modified?: number
}

export interface ConnectionLoss {
  kind: 'timedOut' | 'unreachable' | 'reset' | 'ended' | 'closedByHost' | 'other'
  message?: string
}

export interface CreateTabConfig {
  id?: string | null
  title: string
  tabType: 'ssh' | 'sftp' | 'welcome' | 'file-editor' | 'settings' | 'page'
  status: 'connecting' | 'connected' | 'disconnected' | 'error'
  hostId?: string | null
  sshSessionId?: string | null
  sftpSessionId?: string | null
  metadata: TabMetadataArgument
}

export interface CurrentSecretProof {
  exportKey: string
}

export interface DetectedOs {
  id: string
  idLike?: string
  name?: string
  version?: string
  prettyName?: string
}

export interface EncryptedFingerprintRecord {
  id: string
  userId: string | null
  teamId: string | null
  hostnameHash: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
}

export interface EncryptedFingerprintRecordArgument {
  id: string
  userId?: string | null
  teamId?: string | null
  hostnameHash: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
}

export interface EncryptedRecord {
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId: string | null
  personalWorkspaceId: string | null
}

export interface EncryptedRecordArgument {
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId?: string | null
  personalWorkspaceId?: string | null
}

export interface EncryptedSettingsRecord {
  userId: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface EncryptionSetupResult {
  encryptedDek: number[]
  dekNonce: number[]
  argon2Salt: number[]
  argon2Params: Argon2Params
}

export interface EntryData {
  metadata: EntryMetadata
  privateKey?: string
  passphrase?: string
  password?: string
  publicKey?: string
  keyType?: string
  comment?: string
  notes?: string
  tags?: string[]
  sshKeyId?: string
  originalPrivateKey?: string
  originalFormat?: string
  keyHandle?: string
  deviceInfo?: Fido2DeviceInfo
  verifyRequired?: boolean
  pinEnforcedByKey?: boolean
  certificate?: string
  certificateMetadata?: CertificateMetadata
}

export interface EntryMetadata {
  entryId: string
  entryType: string
  label: string
  fingerprint?: string
  keyType?: string
  username?: string
  createdAt: number
  hasCertificate?: boolean
  certValidBefore?: number
  icon?: string
}

export interface Fido2DeviceInfo {
  name: string
  aaguid: string | null
}

export interface FingerprintEncryptInput {
  expectedUserId: string
  id?: string | null
  teamId?: string | null
  hostname: string
  port: number
  fingerprint: string
  algorithm: string
  hostName?: string | null
  username?: string | null
  hostKeyType?: string | null
  firstSeen?: number | null
  lastSeen?: number | null
  seenCount?: number | null
  hostEntryId?: string | null
  history?: unknown[] | null
}

export interface FingerprintInfo {
  id: string
  teamId?: string
  hostname: string
  port: number
  fingerprint: string
  algorithm: string
  hostName?: string
  username?: string
  hostKeyType?: string
  firstSeen: number
  lastSeen: number
  seenCount: number
  hostEntryId?: string
  history: unknown[]
}

export interface FolderMetadata {
  id: string
  name: string
  createdAt: number
  icon?: string
}

export interface ForwardFailure {
  id: string
  localPort: number
  message: string
}

export interface ForwardSpec {
  id: string
  name?: string | null
  localPort: number
  targetHost: string
  targetPort: number
}

export interface ForwardStatus {
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
  sticksToSession: boolean
  error: string | null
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

export interface HopPosition {
  index: number
  count: number
}

export interface HostKeyQuestion {
  connectionId: string
  hostId: string
  hostName: string
  hostname: string
  port: number
  hop: HopPosition | null
  keyType: string
  fingerprint: string
  expected: string | null
  kind: 'firstUse' | 'credential' | 'changed'
  identityId: string | null
}

export interface HostKeyTrusted {
  hostId: string
  hostname: string
  port: number
  keyType: string
  fingerprint: string
}

export interface HostTunnels {
  hostId: string
  hostName: string
  state: 'connecting' | 'open' | 'reconnecting' | 'lost'
  error: string | null
  forwards: ForwardStatus[]
}

export interface ImportedKey {
  private_key: string
  original_private_key: string | null
  original_format: 'open_ssh' | 'pem_rsa' | 'pem_dsa' | 'pem_ec' | 'pem_pkcs8' | 'ppk_v2' | 'ppk_v3' | null
  public_key: string
  fingerprint: string
  key_type: 'ecdsa' | 'ed25519' | 'rsa' | 'sk-ecdsa' | 'sk-ed25519' | 'unknown'
  comment: string | null
}

export interface InspectedEntry {
  metadata: EntryMetadata
  withheld: WithheldField[]
}

export interface InspectedFingerprint {
  metadata: FingerprintInfo
  withheld: WithheldField[]
}

export interface InspectedFolder {
  metadata: FolderMetadata
  withheld: WithheldField[]
}

export interface InspectedHost {
  metadata: SshHostMetadata
  withheld: WithheldField[]
}

export interface JobConflictPayload {
  jobId: string
  source: ConflictFileInfo
  target: ConflictFileInfo
  parentBatchId?: string
}

export interface JobProgressPayload {
  transferredBytes: number
  totalBytes?: number
}

export interface JobStatusPayload {
  status: 'queued' | 'running' | 'paused' | 'completed' | 'failed' | 'cancelled' | 'conflict'
  errorMessage?: string
}

export interface JumpProgress {
  connectionId: string
  hop: HopPosition | null
  hostId: string
  hostName: string
  stage: 'connecting' | 'verified' | 'signedIn'
}

export interface KeptCekWrap {
  encryptedCek: string
  cekNonce: string
}

export interface KeyBundleExport {
  data: string
  filename: string
}

export interface KeyDecryption {
  sessionId: string
}

export interface LocalAccountSummary {
  userId: string
  hasOfflineSession: boolean
  offlineExpiresAt: number | null
  remembered: boolean
  status: string
}

export interface LocalFileEntry {
  name: string
  path: string
  isDir: boolean
  size?: number
  modified?: number
  isHidden: boolean
  permissions?: string
}

export interface LocalPathInfo {
  name: string
  path: string
  isDir: boolean
  isSymlink: boolean
}

export interface LocalSessionRestoreResult {
  success: boolean
  userId: string | null
  snapshotJson: string | null
  reason: 'another_account_unlocked' | 'tampered' | 'unknown_account' | 'account_inactive' | 'no_remembered_session' | 'no_offline_session' | 'multiple_local_accounts' | 'no_candidate_user' | 'remembered_session_tampered' | 'offline_permit_expired' | 'needs_recovery' | 'needs_setup' | 'offline_session_tampered' | 'dek_version_mismatch' | null
}

export interface LocalStartupState {
  activeUserId: string | null
  tampered: boolean
  localAccounts: LocalAccountSummary[]
}

export interface LocalUserStateRecord {
  userId: string
  selectedTeamIdsJson: string | null
  lastTeamId: string | null
  updatedAt: number
}

export interface LocalVaultChangePasswordInput {
  userId: string
  currentPassword?: string | null
  newPassword?: string | null
}

export interface LocalVaultCreateInput {
  password?: string | null
  displayName?: string | null
}

export interface LocalVaultCreated {
  userId: string
  recoveryKeyMnemonic: string
}

export interface LocalVaultRecoverInput {
  userId: string
  recoveryKeyMnemonic: string
  newPassword?: string | null
}

export interface LocalVaultRestoreResult {
  success: boolean
  reason: 'another_account_unlocked' | 'not_a_local_account' | 'recorded_with_server' | 'no_remembered_session' | 'dek_version_mismatch' | null
}

export interface LocalVaultSummary {
  userId: string
  displayName: string | null
  hasPassword: boolean
  recoveryConfirmed: boolean
  createdAt: number
  updatedAt: number
}

export interface LocalVaultUnlockInput {
  userId: string
  password?: string | null
}

export interface LogFolder {
  path: string
  custom: boolean
  private: boolean
}

export interface PaneLayout {
  root: ({ kind: 'leaf' } & PaneLeaf) | ({ kind: 'split' } & PaneSplit)
  broadcast: boolean
  name: string | null
}

export interface PaneLeaf {
  tabId: string
}

export interface PaneSplit {
  id: string
  orientation: 'row' | 'column'
  ratio: number
  first: ({ kind: 'leaf' } & PaneLeaf) | ({ kind: 'split' } & PaneSplit)
  second: ({ kind: 'leaf' } & PaneLeaf) | ({ kind: 'split' } & PaneSplit)
}

export interface PanesChanged {
  windows: Window[]
  tabs: Tab[]
  removedTabIds: string[]
  version: number
}

export interface ParkedEntry {
  data: InspectedEntry
}

export interface ParkedFingerprint {
  data: InspectedFingerprint
}

export interface ParkedFolder {
  data: InspectedFolder
}

export interface ParkedHost {
  data: InspectedHost
}

export interface PlaceAtEdge {
  target: string
  side: 'left' | 'right' | 'top' | 'bottom'
}

export interface PlaceBeside {
  target: string
  side: 'left' | 'right' | 'top' | 'bottom'
}

export interface PlaceBySwap {
  target: string
}

export interface RecoveryKeyResult {
  recovery_key_mnemonic: string
  recovery_blob: number[]
  recovery_nonce: number[]
}

export interface ReencryptEntryInput {
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  sourceTeamId?: string | null
  targetTeamId?: string | null
  sourceEntryId: string
  entryType?: string | null
  newEntryId: string
  idMappings?: Record<string, string> | null
  newTitle?: string | null
  prefixWithCopy?: boolean
  copyTitleStyle?: 'copyOf' | 'copySuffix' | 'keep' | null
  dropHostCredentials?: ('password' | 'key' | 'identity')[]
  expectedUserId: string
  sourcePersonalWorkspaceId?: string | null
  targetPersonalWorkspaceId?: string | null
}

export interface RememberedSessionRecord {
  userId: string
  encryptedDekLocal: string
  sekNonce: string
  dekVersion: number
  createdAt: number
}

export interface SealedFields {
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface SekSessionResult {
  encryptedDekLocal: string
  sekNonce: string
  dekVersion: number
}

export interface SessionEnd {
  exitStatus: number | null
  lost: ConnectionLoss | null
}

export interface SessionHistory {
  chunks: number[][]
  ended: SessionEnd | null
}

export interface SessionLogStatus {
  sessionId: string
  state: 'on' | 'failed' | 'stopped' | 'closed'
  path: string | null
  error: string | null
}

export interface SessionState {
  windows: Record<string, Window>
  tabs: Record<string, Tab>
  version: number
}

export interface SftpDirListing {
  path: string
  entries: SftpFileEntry[]
}

export interface SftpFileEntry {
  name: string
  path: string
  isDir: boolean
  size?: number
  modified?: number
  permissions?: string
  isHidden: boolean
  uid?: number
}

export interface SftpOpenSessionInput {
  hostEntryId: string
  connectionId?: string | null
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  hardwareKeyTeamIds?: string[]
}

export interface SftpSessionInfo {
  sessionId: string
  remoteHome: string
  hostname: string
  username: string
  port: number
  privilegeMode: 'standard' | 'elevated'
  elevatedVia?: 'sudo' | 'doas'
}

export interface SignedKeyList {
  data: string
  signature: string
}

export interface SigningKeyPair {
  public_key: string
  encrypted_private_key: string
  private_key_nonce: string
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

export interface SshConnectInput {
  hostEntryId: string
  connectionId?: string | null
  sessionId?: string | null
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  hardwareKeyTeamIds?: string[]
  sessionLog?: 'on' | 'off' | null
  sessionLogAllowedTeamIds?: string[]
}

export interface SshHostData {
  metadata: SshHostMetadata
  password?: string
  notes?: string
}

export interface SshHostMetadata {
  id: string
  name: string
  host: string
  port: number
  username: string
  authType: 'password' | 'publicKey' | 'identity' | 'fido2Key' | 'none'
  sshKeyId?: string
  identityId?: string
  fido2KeyId?: string
  tags?: string[]
  jumpHostIds?: string[]
  portForwards?: unknown[]
  icon?: string
  os?: DetectedOs
  createdAt: number
  passwordLength?: number
}

export interface SshKeyInfo {
  valid: boolean
  keyType: 'ecdsa' | 'ed25519' | 'rsa' | 'sk-ecdsa' | 'sk-ed25519' | 'unknown'
  fingerprint: string
  comment: string
  publicKey: string
  keySize: number | null
}

export interface SshKeyPair {
  publicKey: string
  privateKey: string
  fingerprint: string
  keyType: string
  comment: string
}

export interface StartOutcome {
  tunnels: HostTunnels[]
  failed: ForwardFailure[]
  opened: boolean
}

export interface Tab {
  id: string
  title: string
  type: 'ssh' | 'sftp' | 'welcome' | 'file-editor' | 'settings' | 'page'
  status: 'connecting' | 'connected' | 'disconnected' | 'error'
  sshSessionId: string | null
  sftpSessionId: string | null
  hostId: string | null
  metadata: TabMetadata
  createdAt: number
  panes: PaneLayout | null
}

export interface TabClosed {
  tabId: string
  windowId?: string | null
  version: number
}

export interface TabCreated {
  tab: Tab
  windowId: string | null
  version: number
}

export interface TabMetadata {
  hostname: string | null
  username: string | null
  port: number | null
  errorMessage: string | null
  remoteHome: string | null
  currentDirectory: string | null
  localCurrentDirectory: string | null
  privilegeMode: string | null
  elevatedVia: string | null
  remotePath: string | null
  fileSessionId: string | null
  settingsSection: string | null
  page: string | null
  hostIcon: string | null
}

export interface TabMetadataArgument {
  hostname?: string | null
  username?: string | null
  port?: number | null
  errorMessage?: string | null
  remoteHome?: string | null
  currentDirectory?: string | null
  localCurrentDirectory?: string | null
  privilegeMode?: string | null
  elevatedVia?: string | null
  remotePath?: string | null
  fileSessionId?: string | null
  settingsSection?: string | null
  page?: string | null
  hostIcon?: string | null
}

export interface TabMoved {
  tabId: string
  fromWindowId: string | null
  toWindowId: string | null
  index: number | null
  version: number
}

export interface TabPosition {
  tabId: string
  x: number
  width: number
}

export interface TabReordered {
  windowId: string | null
  tabId: string
  newIndex: number
  version: number
}

export interface TabUpdated {
  tab: Tab
  version: number
}

export interface TabUpdates {
  title?: string | null
  tabType?: 'ssh' | 'sftp' | 'welcome' | 'file-editor' | 'settings' | 'page' | null
  status?: 'connecting' | 'connected' | 'disconnected' | 'error' | null
  sshSessionId?: string | null
  sftpSessionId?: string | null
  hostId?: string | null
  metadata?: TabMetadataArgument | null
}

export interface TransferBatch {
  batchId: string
  sessionId: string
  direction: 'upload' | 'download'
  displayName: string
  localRootPath: string
  remoteRootPath: string
  totalFiles: number
  totalDirectories: number
  totalBytes: number
  createdAt: number
}

export interface TransferJob {
  jobId: string
  sessionId: string
  direction: 'upload' | 'download'
  localPath: string
  remotePath: string
  status: 'queued' | 'running' | 'paused' | 'completed' | 'failed' | 'cancelled' | 'conflict'
  totalBytes?: number
  transferredBytes: number
  errorMessage?: string
  conflictPolicy?: 'overwrite' | 'overwriteIfNewer' | 'skip' | 'rename' | 'ask'
  parentBatchId?: string
  currentFile?: string
}

export interface TunnelStartInput {
  hostEntryId: string
  connectionId?: string | null
  forwards?: ForwardSpec[] | null
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string> | null
  hardwareKeyTeamIds?: string[] | null
  sessionId?: string | null
}

export interface UpdateEntryInput {
  entryId: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId?: string | null
  entryType?: string | null
  updatesJson: string
  expectedUserId: string
  personalWorkspaceId?: string | null
  rotateCek?: boolean
}

export interface UserEncryptionData {
  encryptedDek: string
  dekNonce: string
  argon2Salt: string
  argon2Params: Argon2Params
  dekVersion: number
  encryptedSigningKey?: string | null
  signingKeyNonce?: string | null
}

export interface Window {
  id: string | null
  label: string
  tabIds: string[]
  activeTabId: string | null
  createdAt: number
  windowType: 'connection' | 'file-editor' | 'mixed'
}

export interface WindowBounds {
  x: number
  y: number
  width: number
  height: number
  tabBarHeight: number
  tabPositions: TabPosition[]
}

export interface WindowClosed {
  windowId: string
  tabIds: string[]
  version: number
}

export interface WindowCreated {
  window: Window
  version: number
}

export interface WindowTypeSet {
  window: Window
  version: number
}

export interface WithheldField {
  label: string
  reason: string
  length?: number
}

export interface X25519KeyPair {
  public_key: string
  encrypted_private_key: string
  private_key_nonce: string
}
