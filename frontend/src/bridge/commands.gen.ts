import type { CommandChannel } from './channel'

export interface Commands {
  accounts_list: { args: {}; answer: AccountEntry[] }
  accounts_record: { args: { userId: string; authUrl: string; serverMode: string; selfHostedUrl?: string | null; profile: AccountProfileArgument }; answer: null }
  accounts_remove: { args: { userId: string }; answer: null }
  agents_acknowledge_hosts: { args: { hostIds: string[]; route?: RouteStopArgument[] | null }; answer: string[] }
  agents_answer_approval: { args: { id: string; answer: 'once' | 'always' | 'deny' }; answer: null }
  agents_answer_password: { args: { id: string; password: string }; answer: null }
  agents_bridge_answer: { args: { requestId: string; value?: unknown | null; error?: string | null }; answer: boolean }
  agents_clear_activity: { args: { expectedUserId: string }; answer: null }
  agents_confirm_edit: { args: { hostIds: string[] }; answer: null }
  agents_create_key: { args: { name: string }; answer: CreatedKey }
  agents_get_state: { args: {}; answer: AgentsSnapshot }
  agents_hosts_through: { args: { recordId: string }; answer: string[] }
  agents_list_activity: { args: {}; answer: ActivityEntry[] }
  agents_newly_waiting: { args: {}; answer: string[] }
  agents_normalize_rule: { args: { rule: string }; answer: string }
  agents_revoke_key: { args: { id: string }; answer: AgentsSnapshot }
  agents_set_enabled: { args: { enabled: boolean }; answer: AgentsSnapshot }
  agents_set_folder_grant: { args: { folderId: string; grant?: FolderGrantInput | null }; answer: AgentsSnapshot }
  agents_set_host_blocked: { args: { hostId: string; blocked: boolean }; answer: AgentsSnapshot }
  agents_set_host_share: { args: { hostId: string; share?: HostShareInput | null; route?: RouteStopArgument[] | null }; answer: AgentsSnapshot }
  agents_set_port: { args: { port: number }; answer: AgentsSnapshot }
  agents_set_team_policy: { args: { teams: TeamAgentPolicy[] }; answer: null }
  agents_set_tree: { args: { tree: Tree }; answer: null }
  agents_terminal_info: { args: { sessionId: string }; answer: TerminalInfo | null }
  agents_terminal_take_over: { args: { sessionId: string }; answer: boolean }
  agents_update_labels: { args: { labels: Record<string, HostLabelArgument> }; answer: null }
  cache_apply_full_sync_snapshot: { args: { snapshot: FullSyncSnapshotPayload }; answer: FullSyncSnapshotApplyResult }
  cache_begin_anew: { args: {}; answer: string }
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
  call_attention: { args: { title: string; body: string }; answer: null }
  close_detached_window: { args: {}; answer: null }
  cloud_fetch: { args: { url: string; method: string; headers: Record<string, string>; body?: string | null; userId?: string | null; persistBodyToken?: boolean | null; timeout?: number | null }; answer: ProxyResponse }
  create_detached_window: { args: { tabId: string; backgroundColor?: string | null }; answer: string }
  create_detached_window_at_position: { args: { input: DetachedWindowInput }; answer: null }
  device_attest: { args: { server: string; expectedUserId: string }; answer: DeviceAttestResult }
  drag_cancel: { args: {}; answer: null }
  drag_detach_tab: { args: { input: DetachTabInput }; answer: string }
  drag_set_pane_placement: { args: { placement?: ({ kind: 'beside' } & PlaceBeside) | ({ kind: 'edge' } & PlaceAtEdge) | ({ kind: 'swap' } & PlaceBySwap) | null }; answer: null }
  drag_start: { args: { tabId: string; fromWindowId?: string | null; cursorX: number; cursorY: number; grabOffsetX: number; allowMixedTabs: boolean; singleTabWindow: boolean; tabOffsetX?: number | null; tabOffsetY?: number | null }; answer: null }
  fido2_answer_pin_prompt: { args: { sessionId: string; promptId: number; pin?: string | null }; answer: null }
  fido2_check_pin_required: { args: { devicePath: string }; answer: PinStatus }
  fido2_generate_key: { args: { options: Fido2KeyGenOptions }; answer: GeneratedFido2Key }
  fido2_list_devices: { args: {}; answer: Fido2Device[] }
  fido2_verify_pin: { args: { devicePath: string; pin: string }; answer: PinVerifyResult }
  finalize_detached_window: { args: { windowId: string }; answer: null }
  fingerprint_clear_all: { args: {}; answer: null }
  fingerprint_encrypt: { args: { input: FingerprintEncryptInput }; answer: EncryptedFingerprintRecord }
  fingerprint_get: { args: { hostname: string; port: number; teamId?: string | null }; answer: FingerprintInfo | null }
  fingerprint_hostname_hash: { args: { hostname: string; port: number; teamId?: string | null; expectedUserId: string }; answer: string }
  fingerprint_list_all: { args: {}; answer: FingerprintInfo[] }
  fingerprint_load: { args: { record: EncryptedFingerprintRecordArgument }; answer: FingerprintInfo }
  fingerprint_remove: { args: { id: string }; answer: boolean }
  fingerprint_team_write_hostname_hash: { args: { teamId: string; encryptedCek: string; cekNonce: string; encryptedPayload: string; payloadNonce: string; payloadAad: string; expectedUserId: string }; answer: string }
  focus_detached_window: { args: { windowId: string }; answer: null }
  folder_decrypt: { args: { encryptedEntry: EncryptedRecordArgument }; answer: FolderMetadata }
  folder_decrypt_batch: { args: { encryptedEntries: EncryptedRecordArgument[] }; answer: FolderMetadata[] }
  generate_random_bytes: { args: { length: number }; answer: number[] }
  get_window_at_position: { args: { x: number; y: number; excludeWindowId?: string | null }; answer: WindowAtPositionResult }
  hide_detached_window: { args: { windowId: string }; answer: null }
  hold_keys_for_tab: { args: {}; answer: null }
  host_approve_logins: { args: { logins: HostLogin[] }; answer: null }
  host_clear_all: { args: {}; answer: null }
  host_forget_host_key: { args: { hostname: string; port: number; teamId?: string | null; hostId?: string | null }; answer: string[] }
  host_get_data: { args: { hostId: string; includePassword: boolean }; answer: SshHostData }
  host_get_encrypted: { args: { hostId: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }; answer: EncryptedRecord }
  host_list_cached: { args: {}; answer: SshHostMetadata[] }
  host_load: { args: { encryptedHost: EncryptedRecordArgument }; answer: SshHostMetadata }
  host_read_rows: { args: { hostIds: string[]; opens: boolean }; answer: HostRow[] }
  host_unload: { args: { hostId: string }; answer: boolean }
  host_update_and_encrypt: { args: { hostId: string; updatesJson: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }; answer: EncryptedRecord }
  inspect_parked_payload: { args: { entityType: string; entityId: string; payload: string; teamId?: string | null }; answer: ({ kind: 'host' } & ParkedHost) | ({ kind: 'folder' } & ParkedFolder) | ({ kind: 'vaultEntry' } & ParkedEntry) | ({ kind: 'fingerprint' } & ParkedFingerprint) }
  keychain_delete_token: { args: { userId: string }; answer: null }
  keychain_has_token: { args: { userId: string }; answer: boolean }
  km_accept_team_invite: { args: { input: AcceptTeamInviteInput }; answer: AcceptTeamInviteResult }
  km_bound_recovery_proof_public_key: { args: { userId: string }; answer: BoundRecoveryProofKey }
  km_create_team_invite_blob: { args: { input: CreateInviteBlobInput }; answer: InviteBlob }
  km_create_vault_entry: { args: { payloadJson: string; entryId: string; expectedUserId: string; personalWorkspaceId?: string | null }; answer: SealedFields }
  km_generate_recovery_key: { args: { current?: CurrentSecretProof | null; setupFlowId?: string | null }; answer: RecoveryKeyResult }
  km_generate_signing_keypair: { args: {}; answer: SigningKeyPair }
  km_generate_x25519_keypair: { args: {}; answer: X25519KeyPair }
  km_get_dek_version: { args: {}; answer: number }
  km_get_user_id: { args: {}; answer: string }
  km_is_logged_in: { args: {}; answer: boolean }
  km_kt_adopt_audited: { args: { userId: string; token: string }; answer: number | null }
  km_kt_audit_progress: { args: { userId: string }; answer: KtAuditProgress | null }
  km_kt_log_pinned: { args: { userId: string }; answer: boolean }
  km_kt_pin_self_hosted: { args: { userId: string; announced?: unknown | null }; answer: 'notSelfHosted' | 'off' | 'pinned' | 'same' | 'kept' }
  km_kt_promise_audit: { args: { userId: string; person: string; answer?: unknown | null }; answer: (({ outcome: 'notChecked' } & AuditNotChecked) | ({ outcome: 'kept' } & PromiseKept) | ({ outcome: 'waiting' } & PromiseWaiting) | ({ outcome: 'broken' } & PromiseBroken))[] }
  km_kt_promises: { args: { userId: string }; answer: KtPromiseQuery[] }
  km_kt_self_audit: { args: { userId: string; encryptedX25519PrivateKey: string; x25519PrivateKeyNonce: string; answer?: unknown | null }; answer: ({ outcome: 'notChecked' } & AuditNotChecked) | ({ outcome: 'clean' } & SelfAuditClean) | ({ outcome: 'foreign' } & SelfAuditForeign) | ({ outcome: 'unproven' } & SelfAuditUnproven) | ({ outcome: 'deferred' } & SelfAuditDeferred) }
  km_kt_self_audit_from: { args: { userId: string }; answer: number | null }
  km_local_vault_authorize_upgrade: { args: { userId: string; flowId: string; password?: string | null }; answer: null }
  km_local_vault_change_password: { args: { input: LocalVaultChangePasswordInput }; answer: null }
  km_local_vault_confirm_recovery: { args: { userId: string }; answer: null }
  km_local_vault_create: { args: { input: LocalVaultCreateInput }; answer: LocalVaultCreated }
  km_local_vault_finish_upgrade: { args: { userId: string }; answer: null }
  km_local_vault_new_recovery_key: { args: { userId: string; password?: string | null }; answer: string }
  km_local_vault_prepare_upgrade: { args: { userId: string; flowId: string; dekVersion: number }; answer: LocalVaultUpgrade }
  km_local_vault_recover: { args: { input: LocalVaultRecoverInput }; answer: null }
  km_local_vault_rename: { args: { userId: string; displayName?: string | null }; answer: null }
  km_local_vault_restore_session: { args: { userId: string }; answer: LocalVaultRestoreResult }
  km_local_vault_server_matches: { args: { userId: string; flowId: string; encryptedDek: string; dekNonce: string; dekVersion: number }; answer: boolean }
  km_local_vault_unlock: { args: { input: LocalVaultUnlockInput }; answer: null }
  km_login_with_export_key: { args: { exportKey: string; encryptionData: UserEncryptionData; userId: string }; answer: null }
  km_login_with_pending_export_key: { args: { flowId: string; encryptionData: UserEncryptionData; userId: string }; answer: null }
  km_logout: { args: { keepExportKeyFlowId?: string | null }; answer: null }
  km_recover_dek_into_pending: { args: { flowId: string; recoveryKeyMnemonic: string; recoveryBlob: number[]; recoveryNonce: number[] }; answer: null }
  km_recovery_proof_public_key: { args: { userId: string }; answer: string }
  km_rewrap_dek_with_export_key: { args: { newExportKey: string; current: CurrentSecretProof }; answer: EncryptionSetupResult }
  km_rewrap_dek_with_pending_export_key: { args: { flowId: string; userId: string; dekVersion: number }; answer: EncryptionSetupResult }
  km_safety_adopt_marks: { args: { userId: string; marks: SafetyMarkArgument[] }; answer: number }
  km_safety_marks: { args: { userId: string }; answer: SafetyMark[] }
  km_safety_number_clear: { args: { userId: string; person: string }; answer: null }
  km_safety_number_verify: { args: { userId: string; person: SafetyNumberRequest; safetyNumber: string }; answer: ({ state: 'ready' } & SafetyNumberReady) | ({ state: 'noList' } & SafetyNumberNoList) | ({ state: 'refused' } & SafetyNumberRefused) }
  km_safety_numbers: { args: { userId: string; people: SafetyNumberRequest[] }; answer: (({ state: 'ready' } & SafetyNumberReady) | ({ state: 'noList' } & SafetyNumberNoList) | ({ state: 'refused' } & SafetyNumberRefused))[] }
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
  local_delete: { args: { path: string; listedAsFile?: boolean | null }; answer: null }
  local_extract_archive: { args: { archivePath: string; destinationDir: string; unwraps?: boolean | null }; answer: null }
  local_get_downloads_dir: { args: {}; answer: string }
  local_get_drives: { args: {}; answer: string[] }
  local_get_home_dir: { args: {}; answer: string }
  local_get_path_info: { args: { path: string }; answer: LocalPathInfo }
  local_list_archive_contents: { args: { archivePath: string }; answer: ArchiveContentEntry[] }
  local_list_dir: { args: { path: string }; answer: LocalFileEntry[] }
  local_read_text_file: { args: { path: string }; answer: string }
  local_rename: { args: { oldPath: string; newPath: string }; answer: null }
  local_vault_list: { args: {}; answer: LocalVaultSummary[] }
  local_write_text_file: { args: { path: string; content: string; secret?: boolean | null; replaces?: StampArgument | null }; answer: null }
  open_file_editor_window: { args: { windowId: string; sourceX?: number | null; sourceY?: number | null; sourceWidth?: number | null; sourceHeight?: number | null; backgroundColor?: string | null }; answer: null }
  pending_export_key_clear: { args: { flowId: string }; answer: null }
  pending_export_key_clear_all: { args: {}; answer: null }
  pending_export_key_clear_all_except: { args: { flowId: string }; answer: null }
  pending_export_key_store: { args: { flowId: string; exportKey: string }; answer: null }
  sek_clear_session: { args: { userId: string }; answer: null }
  sek_disable_auto_unlock: { args: { userId: string }; answer: null }
  sek_store_session: { args: { userId: string }; answer: SekSessionResult }
  selfhosted_fetch: { args: { url: string; method: string; headers: Record<string, string>; body?: string | null; userId?: string | null; persistBodyToken?: boolean | null; timeout?: number | null }; answer: ProxyResponse }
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
  sftp_archive_probe_capabilities: { args: { sessionId: string }; answer: SftpArchiveCapabilities }
  sftp_cancel_job: { args: { jobId: string }; answer: null }
  sftp_check_exists: { args: { sessionId: string; path: string }; answer: SftpFileEntry | null }
  sftp_chmod: { args: { sessionId: string; path: string; mode: number; listedUid?: number | null; kept?: number | null; listedAsFile?: boolean | null }; answer: null }
  sftp_clear_finished_jobs: { args: { sessionId: string }; answer: null }
  sftp_close_session: { args: { sessionId: string; nextSessionId?: string | null }; answer: null }
  sftp_create_archive: { args: { sessionId: string; baseDir: string; sourceNames: string[]; outputName: string; format: string }; answer: null }
  sftp_create_file: { args: { sessionId: string; path: string }; answer: null }
  sftp_delete: { args: { sessionId: string; path: string; listedAsFile?: boolean | null }; answer: null }
  sftp_disable_elevation: { args: { sessionId: string }; answer: SftpSessionInfo }
  sftp_enable_elevation: { args: { sessionId: string; password?: string | null }; answer: ({ status: 'elevated' } & Elevated) | ({ status: 'passwordRequired' } & PasswordRequired) | ({ status: 'wrongPassword' } & WrongPassword) }
  sftp_enqueue_directory_download: { args: { sessionId: string; remotePath: string; localPath: string }; answer: TransferBatch }
  sftp_enqueue_directory_upload: { args: { sessionId: string; localPath: string; remotePath: string; leavesOut?: boolean | null }; answer: TransferBatch }
  sftp_enqueue_download: { args: { sessionId: string; remotePath: string; localPath: string; parentBatchId?: string | null }; answer: string }
  sftp_enqueue_upload: { args: { sessionId: string; localPath: string; remotePath: string; parentBatchId?: string | null; conflictPolicy?: 'overwrite' | 'overwriteIfNewer' | 'skip' | 'rename' | 'ask' | null }; answer: string }
  sftp_extract_archive: { args: { sessionId: string; archivePath: string; destinationDir: string; unwraps?: boolean | null }; answer: null }
  sftp_get_job_conflict: { args: { jobId: string }; answer: JobConflictPayload | null }
  sftp_get_session_state: { args: { sessionId: string }; answer: string }
  sftp_list_archive_contents: { args: { sessionId: string; archivePath: string }; answer: ArchiveContentEntry[] }
  sftp_list_copies_in_use: { args: {}; answer: string[] }
  sftp_list_dir: { args: { sessionId: string; path: string }; answer: SftpDirListing }
  sftp_list_file_watchers: { args: { sessionId: string }; answer: ActiveWatcher[] }
  sftp_list_files_beside: { args: { watchId: string }; answer: string[] }
  sftp_list_jobs: { args: { sessionId: string }; answer: TransferJob[] }
  sftp_list_programs: { args: { remotePath: string }; answer: InstalledProgram[] }
  sftp_list_transfer_batches: { args: { sessionId: string }; answer: TransferBatch[] }
  sftp_mkdir: { args: { sessionId: string; path: string }; answer: null }
  sftp_open_session: { args: { input: SftpOpenSessionInput }; answer: SftpSessionInfo }
  sftp_open_with_external: { args: { sessionId: string; remotePath: string; programPath: string }; answer: ActiveWatcher }
  sftp_pause_job: { args: { jobId: string }; answer: null }
  sftp_read_file: { args: { sessionId: string; path: string }; answer: string }
  sftp_rename: { args: { sessionId: string; from: string; to: string }; answer: null }
  sftp_resolve_conflict: { args: { jobId: string; policy: 'overwrite' | 'overwriteIfNewer' | 'skip' | 'rename' | 'ask' }; answer: null }
  sftp_resolve_link: { args: { sessionId: string; path: string }; answer: string }
  sftp_resume_job: { args: { jobId: string }; answer: null }
  sftp_retry_job: { args: { jobId: string }; answer: null }
  sftp_set_current_directory: { args: { sessionId: string; path: string }; answer: null }
  sftp_stop_file_watcher: { args: { watchId: string }; answer: null }
  sftp_take_left_copies: { args: {}; answer: string[] }
  sftp_write_file: { args: { sessionId: string; path: string; content: string; replaces?: StampArgument | null }; answer: Stamp | null }
  sftp_write_watched_file: { args: { watchId: string; content: string }; answer: null }
  share_load_entry: { args: { input: LoadSharedInput }; answer: SshHostMetadata | EntryMetadata }
  share_note_list: { args: { input: NoteShareListInput }; answer: null }
  share_open_received: { args: { input: OpenReceivedInput }; answer: OpenReceivedResult }
  share_rewrap: { args: { input: RewrapInput }; answer: RewrapResult }
  share_seal_for_recipient: { args: { input: SealForRecipientInput }; answer: SealForRecipientResult }
  share_sign_list: { args: { input: SignShareListInput }; answer: SignedList }
  show_detached_window: { args: { windowId: string }; answer: null }
  show_main_window: { args: {}; answer: null }
  spare_window_ready: { args: {}; answer: null }
  ssh_ack_output: { args: { sessionId: string; bytes: number }; answer: null }
  ssh_cancel_connection: { args: { connectionId: string }; answer: null }
  ssh_check_companion_certificate: { args: { keyFilePath: string }; answer: CompanionCertificate | null }
  ssh_clear_session_history: { args: { sessionId: string }; answer: null }
  ssh_config_export: { args: { input: SshConfigExportInput }; answer: SshConfigExport }
  ssh_config_scan: { args: { path?: string | null }; answer: SshConfigScan }
  ssh_config_seal_key: { args: { input: SealKeyInput }; answer: SealedKey }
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
  sync_apply: { args: { userId: string; syncTimestamp: number }; answer: null }
  sync_changed_rows: { args: { userId: string; unreadable: string[] }; answer: TableChanges | null }
  sync_merge: { args: { userId: string; verifiedTeams: string[]; refusedTeams: string[] }; answer: MergeOutcome }
  sync_note_rows: { args: { userId: string }; answer: null }
  sync_pull: { args: { url: string; userId: string; timeout?: number | null }; answer: ProxyResponse }
  system_monospaced_fonts: { args: {}; answer: string[] }
  system_os_label: { args: {}; answer: string }
  take_keys_for_tab: { args: {}; answer: null }
  tm_approve_directory_fill: { args: { teamId: string; expectedUserId: string }; answer: null }
  tm_bind_team_write: { args: { teamId: string; encryptedCek: string; cekNonce: string; expectedUserId: string; fromVersion?: number | null }; answer: TeamWriteBinding }
  tm_create_vault_entry: { args: { teamId: string; payloadJson: string; entryId: string; expectedUserId: string }; answer: SealedFields }
  tm_decrypt_pending_invite_team_name: { args: { input: DecryptPendingInviteInput }; answer: string }
  tm_decrypt_team_payload: { args: { teamId: string; encryptedPayload: string; payloadNonce: string }; answer: string }
  tm_encrypt_team_entry: { args: { teamId: string; payload: string; entryId: string; expectedUserId: string }; answer: SealedFields }
  tm_encrypt_team_payload: { args: { teamId: string; name: string; createdAt: number; expectedUserId: string }; answer: TeamPayloadEncryptResult }
  tm_forget_team_chain_pin: { args: { teamId: string; expectedUserId: string }; answer: null }
  tm_generate_team_tek_passwordless: { args: { teamId: string; expectedUserId: string }; answer: TeamTekPasswordlessResult }
  tm_get_loaded_teams: { args: {}; answer: string[] }
  tm_get_team_status: { args: { teamId: string }; answer: TeamKeyStatus }
  tm_is_team_loaded: { args: { teamId: string }; answer: boolean }
  tm_load_team_and_get_name: { args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; role: string; encryptedPayload: string; payloadNonce: string; keyChain: (TeamKeyLinkArgument | LinkStub)[] }; answer: string }
  tm_load_team_key: { args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; role: string; keyChain: (TeamKeyLinkArgument | LinkStub)[] }; answer: ChainVerification }
  tm_looks_of_names: { args: { names: string[] }; answer: string[] }
  tm_pin_team_chain: { args: { teamId: string; keyChain: (TeamKeyLinkArgument | LinkStub)[]; expectedUserId: string }; answer: ChainVerification }
  tm_retire_team_key: { args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; keyChain: (TeamKeyLinkArgument | LinkStub)[] }; answer: boolean }
  tm_rotate_team_tek: { args: { input: RotateTeamTekInput }; answer: RotateTeamTekResult }
  tm_set_team_role: { args: { teamId: string; role: string }; answer: boolean }
  tm_sign_own_chain_revoke: { args: { input: SignOwnChainRevokeInput }; answer: TeamKeyLink }
  tm_sign_team_admin_link: { args: { input: SignTeamAdminLinkInput }; answer: TeamKeyLink }
  tm_unload_all_team_keys: { args: {}; answer: null }
  tm_unload_team_key: { args: { teamId: string }; answer: null }
  tunnel_confirm_close: { args: {}; answer: boolean }
  tunnel_list: { args: {}; answer: HostTunnels[] }
  tunnel_start: { args: { input: TunnelStartInput }; answer: StartOutcome }
  tunnel_stop: { args: { hostEntryId: string; forwardId: string }; answer: null }
  tunnel_stop_host: { args: { hostEntryId: string }; answer: null }
  update_detached_window_position: { args: { windowId: string; x: number; y: number; tabOffsetX: number; tabOffsetY: number }; answer: null }
  update_download_artifact: { args: { payload: DownloadUpdatePayload }; answer: DownloadedArtifact }
  update_get_runtime_activity_snapshot: { args: {}; answer: UpdateRuntimeActivitySnapshot }
  update_install_downloaded: { args: { payload: DownloadedInstallUpdatePayload }; answer: InstalledUpdate }
  update_prune_downloaded_artifacts: { args: { keep?: string | null }; answer: string[] }
  update_report_frontend_ready: { args: {}; answer: null }
  update_verify_manifest_signature: { args: { message: string; signature: string; keyId: string }; answer: boolean }
  vault_backup_auto_disable: { args: { expectedUserId: string }; answer: BackupStatus }
  vault_backup_auto_enable: { args: { input: AutoBackupEnableInput }; answer: BackupStatus }
  vault_backup_auto_run: { args: { input: AutoBackupRunInput }; answer: AutoBackupRunResult }
  vault_backup_export: { args: { input: BackupExportInput }; answer: BackupExportResult }
  vault_backup_import: { args: { input: BackupImportInput }; answer: BackupImportResult }
  vault_backup_saved: { args: { expectedUserId: string; exportedAt: number; unreadable: string[] }; answer: null }
  vault_backup_status: { args: { expectedUserId: string }; answer: BackupStatus }
  vm_clear_all: { args: {}; answer: null }
  vm_export_key_bundle: { args: { entryId: string }; answer: KeyBundleExport }
  vm_forget_login: { args: { hostId: string; identityId?: string | null }; answer: null }
  vm_get_entry_data: { args: { entryId: string; includeSensitive: boolean }; answer: EntryData }
  vm_keep_login: { args: { input: LoginInput }; answer: null }
  vm_list_logins: { args: {}; answer: TypedLogin[] }
  vm_load_identity_entries: { args: { encryptedEntries: EncryptedRecordArgument[] }; answer: BulkLoadResult[] }
  vm_load_identity_entry: { args: { encryptedEntry: EncryptedRecordArgument }; answer: EntryMetadata }
  vm_load_key_entries: { args: { encryptedEntries: EncryptedRecordArgument[]; skipParsing?: boolean | null }; answer: BulkLoadResult[] }
  vm_load_key_entry: { args: { encryptedEntry: EncryptedRecordArgument }; answer: EntryMetadata }
  vm_note_stored_login: { args: { hostId: string; isForAgents: boolean }; answer: null }
  vm_reencrypt_entry: { args: { input: ReencryptEntryInput }; answer: SealedFields }
  vm_unload_entry: { args: { entryId: string }; answer: null }
  vm_update_entry: { args: { input: UpdateEntryInput }; answer: SealedFields }
  ws_proxy_close: { args: { id: number }; answer: null }
  ws_proxy_open: { args: { url: string; userId?: string | null; onMessage: CommandChannel<({ type: 'open' } & Opened) | ({ type: 'message' } & Message) | ({ type: 'closed' } & Closed) | ({ type: 'error' } & Failed)> }; answer: number }
  ws_proxy_send: { args: { id: number; data: string }; answer: null }
}

export interface Events {
  'agents://approval-requested': ApprovalRequest
  'agents://approval-resolved': ApprovalResolved
  'agents://changed': AgentsChanged
  'agents://confirm-route': HostQuestion
  'agents://open-terminal': TerminalQuestion
  'agents://prepare-host': HostQuestion
  'agents://terminal-handed-over': string
  'deep-link://new-url': string[]
  'drag-end': DragEndPayload
  'drag-ghost-enter': DragGhostEnterPayload
  'drag-ghost-exit': DragGhostExitPayload
  'drag-ghost-update': DragGhostUpdatePayload
  'drag-pane-enter': DragPaneEnterPayload
  'drag-pane-exit': DragPaneExitPayload
  'drag-pane-update': DragPanePayload
  'drag-source-empty': DragSourceEmptyPayload
  'fido2-pin-required': PinQuestion
  'fido2-touch-required': TouchRequest
  [event: `fido2-touch-required-${string}`]: TouchRequest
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
  'sftp-folder-read': FolderReadPayload
  [event: `sftp-job-conflict-${string}`]: JobConflictPayload
  [event: `sftp-job-progress-${string}`]: JobProgressPayload
  [event: `sftp-job-status-${string}`]: JobStatusPayload
  'sftp-session-lost': string
  'sftp://file-save-cut-off': string
  'sftp://file-watcher-changed': FileWatcherChangedPayload
  'sftp://file-watcher-stopped': string
  'spare-adopted': null
  [event: `ssh-data-${string}`]: Uint8Array
  [event: `ssh-disconnected-${string}`]: SessionEnd | null
  [event: `ssh-fingerprint-mismatch-${string}`]: HostKeyQuestion
  [event: `ssh-fingerprint-question-${string}`]: HostKeyQuestion
  [event: `ssh-fingerprint-saved-${string}`]: HostKeyTrusted
  'ssh-fingerprint-seen': HostKeyTrusted
  [event: `ssh-fingerprint-updated-${string}`]: HostKeyTrusted
  'ssh-jump-progress': JumpProgress
  'ssh-key-decrypt-complete': KeyDecryption
  'ssh-key-decrypt-start': KeyDecryption
  'ssh-password-served': PasswordServed
  'ssh-session-log': SessionLogStatus
  'tunnels-changed': HostTunnels[]
}

export const mainWindowCommands: readonly (keyof Commands)[] = [
  'accounts_record',
  'accounts_remove',
  'agents_acknowledge_hosts',
  'agents_answer_approval',
  'agents_answer_password',
  'agents_bridge_answer',
  'agents_clear_activity',
  'agents_create_key',
  'agents_get_state',
  'agents_list_activity',
  'agents_newly_waiting',
  'agents_normalize_rule',
  'agents_revoke_key',
  'agents_set_enabled',
  'agents_set_folder_grant',
  'agents_set_host_blocked',
  'agents_set_host_share',
  'agents_set_port',
  'agents_set_team_policy',
  'agents_set_tree',
  'agents_update_labels',
  'cache_apply_full_sync_snapshot',
  'cache_begin_anew',
  'cache_clear_active_user',
  'cache_delete_offline_session',
  'cache_delete_remembered_session',
  'cache_load_offline_session',
  'cache_load_remembered_session',
  'cache_lookup_user_id_by_email',
  'cache_set_active_user_pending',
  'cache_set_active_user_verified',
  'cache_store_local_user_state',
  'cache_store_offline_session',
  'cache_store_remembered_session',
  'cache_try_restore_local_session',
  'cache_try_restore_local_session_for_user',
  'cache_wipe_local_data',
  'device_attest',
  'fido2_check_pin_required',
  'fido2_generate_key',
  'fido2_list_devices',
  'fido2_verify_pin',
  'fingerprint_clear_all',
  'host_clear_all',
  'inspect_parked_payload',
  'keychain_delete_token',
  'km_accept_team_invite',
  'km_bound_recovery_proof_public_key',
  'km_create_team_invite_blob',
  'km_generate_recovery_key',
  'km_generate_signing_keypair',
  'km_generate_x25519_keypair',
  'km_kt_adopt_audited',
  'km_kt_audit_progress',
  'km_kt_log_pinned',
  'km_kt_pin_self_hosted',
  'km_kt_promise_audit',
  'km_kt_promises',
  'km_kt_self_audit',
  'km_kt_self_audit_from',
  'km_local_vault_authorize_upgrade',
  'km_local_vault_change_password',
  'km_local_vault_confirm_recovery',
  'km_local_vault_create',
  'km_local_vault_finish_upgrade',
  'km_local_vault_new_recovery_key',
  'km_local_vault_prepare_upgrade',
  'km_local_vault_recover',
  'km_local_vault_rename',
  'km_local_vault_restore_session',
  'km_local_vault_server_matches',
  'km_local_vault_unlock',
  'km_login_with_export_key',
  'km_login_with_pending_export_key',
  'km_logout',
  'km_recover_dek_into_pending',
  'km_recovery_proof_public_key',
  'km_rewrap_dek_with_export_key',
  'km_rewrap_dek_with_pending_export_key',
  'km_safety_adopt_marks',
  'km_safety_marks',
  'km_safety_number_clear',
  'km_safety_number_verify',
  'km_safety_numbers',
  'km_set_signing_key',
  'km_setup_encryption_with_pending_export_key',
  'km_sign_recovery_proof',
  'km_sign_recovery_proof_pending',
  'km_signed_key_list',
  'local_get_downloads_dir',
  'local_write_text_file',
  'pending_export_key_clear',
  'pending_export_key_clear_all',
  'pending_export_key_clear_all_except',
  'pending_export_key_store',
  'sek_clear_session',
  'sek_disable_auto_unlock',
  'sek_store_session',
  'session_log_choose_folder',
  'session_log_reset_folder',
  'settings_decrypt',
  'sftp_take_left_copies',
  'share_note_list',
  'share_open_received',
  'share_rewrap',
  'share_seal_for_recipient',
  'share_sign_list',
  'ssh_config_export',
  'ssh_config_scan',
  'ssh_config_seal_key',
  'ssh_import_key',
  'ssh_session_logs_forbid',
  'sync_apply',
  'sync_changed_rows',
  'sync_merge',
  'sync_note_rows',
  'sync_pull',
  'system_monospaced_fonts',
  'tm_approve_directory_fill',
  'tm_forget_team_chain_pin',
  'tm_generate_team_tek_passwordless',
  'tm_pin_team_chain',
  'tm_rotate_team_tek',
  'tm_sign_own_chain_revoke',
  'tm_sign_team_admin_link',
  'tm_unload_all_team_keys',
  'update_download_artifact',
  'update_install_downloaded',
  'update_verify_manifest_signature',
  'vault_backup_auto_disable',
  'vault_backup_auto_enable',
  'vault_backup_auto_run',
  'vault_backup_export',
  'vault_backup_import',
  'vault_backup_saved',
  'vault_backup_status',
  'vm_clear_all',
  'vm_export_key_bundle',
  'vm_reencrypt_entry',
]

export interface AcceptTeamInviteInput {
  inviteBlob: string
  inviteBlobNonce: string
  teamId: string
  inviteeEncryptedPrivateKey: string
  inviteePrivateKeyNonce: string
  inviterPublicKey: string
  keyChain: (TeamKeyLinkArgument | LinkStub)[]
  inviterUserId?: string | null
  anchor?: OwnKeyWrap | null
  trustOnFirstUse?: boolean
  inviterSignedKeyList?: SignedKeyList | null
  inviterKeyTransparency?: KeyTransparencyLookup | null
}

export interface AcceptTeamInviteResult {
  encryptedTek: string
  tekNonce: string
  tekVersion: number
  verification: ChainVerification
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

export interface ActiveWatcher {
  watchId: string
  sessionId: string
  remotePath: string
  localPath: string
  programPath: string
}

export interface ActivityEntry {
  at: number
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: 'command' | 'listDirectory' | 'readFile' | 'writeFile' | 'terminalOpen' | 'terminalInput' | 'terminalClose'
  detail: string
  truncated?: boolean
  terminalId?: string
  asRoot?: boolean
  outcome: 'allowed' | 'approved' | 'denied' | 'refused' | 'failed'
  asked?: boolean
  unanswered?: boolean
  exitCode?: number
  message?: string
  count?: number
}

export interface Address {
  hostname: string
  port: number
}

export interface AgentsChanged {
}

export interface AgentsSnapshot {
  enabled: boolean
  port: number
  running: boolean
  listenError?: string
  keys: KeyInfo[]
  hosts: Record<string, HostShare>
  folders: Record<string, FolderGrant>
  blockedHosts: string[]
  resolved: Record<string, ResolvedInfo>
  treeLoaded: boolean
  terminals: TerminalInfo[]
  approvals: ApprovalRequest[]
  suggestedRules: string[]
}

export interface ApprovalRequest {
  id: string
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  address?: ServerAddress
  terminalId?: string
  kind: 'command' | 'terminalInput' | 'writeFile' | 'sudoPassword'
  detail: string
  typedBefore?: string
  asRoot?: boolean
  action?: 'command' | 'listDirectory' | 'readFile' | 'writeFile' | 'terminalOpen' | 'terminalInput' | 'terminalClose'
  username?: string
  wrongPassword?: boolean
  preview?: string
  size?: number
  append?: boolean
  rule?: string
  reason?: 'filesNotShared'
  createdAt: number
  expiresAt: number
}

export interface ApprovalResolved {
  id: string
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

export interface AuditNotChecked {
}

export interface AutoBackupEnableInput {
  expectedUserId: string
  account: ({ kind: 'cloud' } & CurrentSecretProof) | ({ kind: 'local' } & LocalPasswordProof)
  password: string
  folder?: string | null
}

export interface AutoBackupRunInput {
  entries: BackupEntryInput[]
  workspaces?: BackupWorkspaceInput[]
  teams?: BackupTeamInput[]
  hostOverrides?: BackupHostOverrideInput[]
  fingerprintsOfHostsOnly?: boolean
  expectedUserId: string
}

export interface AutoBackupRunResult {
  written: boolean
  fileName: string | null
  lastBackupAt: number | null
  unreadable: string[]
}

export interface BackupEntryInput {
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId?: string | null
  personalWorkspaceId?: string | null
  kind: string
  favorite?: boolean
  folder?: string | null
  folderId?: string | null
  sortOrder?: number | null
  parentId?: string | null
}

export interface BackupExportInput {
  entries: BackupEntryInput[]
  workspaces?: BackupWorkspaceInput[]
  teams?: BackupTeamInput[]
  hostOverrides?: BackupHostOverrideInput[]
  fingerprintsOfHostsOnly?: boolean
  expectedUserId: string
  account: ({ kind: 'cloud' } & CurrentSecretProof) | ({ kind: 'local' } & LocalPasswordProof)
  password: string
  complete?: boolean
}

export interface BackupExportResult {
  contents: string
  count: number
  unreadable: string[]
}

export interface BackupHostOverrideInput {
  hostId: string
  identityId: string
}

export interface BackupImportInput {
  expectedUserId: string
  path: string
  password: string
  personalWorkspaceId: string
  presentIds?: string[]
  unreadableIds?: string[]
  presentFolders?: PresentFolder[]
}

export interface BackupImportResult {
  exportedAt: number
  entries: ImportedEntry[]
  folders: ImportedFolder[]
  fingerprints: ImportedFingerprint[]
}

export interface BackupStatus {
  lastBackupAt: number | null
  autoFolder: string | null
  defaultFolder: string | null
  unreadable: string[]
}

export interface BackupTeamInput {
  id: string
  name: string
  personalMinRole: string
}

export interface BackupWorkspaceInput {
  id: string
  name: string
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

export interface ChainMember {
  userId: string
  signingPublicKey: string
  admin: boolean
}

export interface ChainVerification {
  head: PinnedHead
  tekVersion: number
  keySignerUserId: string
  firstUse: boolean
}

export interface Closed {
  code: number
  reason: string
}

export interface CoPath {
  bitmap: string
  siblings: string[]
}

export interface CompanionCertificate {
  content: string
  metadata: CertificateMetadata
}

export interface ConfigWarning {
  file: string
  line: number
  message: string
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

export interface ContinuedSession {
  sessionId: string
  divider: string
}

export interface CreateInviteBlobInput {
  teamId: string
  inviterEncryptedPrivateKey: string
  inviterPrivateKeyNonce: string
  inviteePublicKey: string
  inviteeUserId: string
  inviteeSignedKeyList?: SignedKeyList | null
  inviteeKeyTransparency?: KeyTransparencyLookup | null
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

export interface CreatedKey {
  key: KeyInfo
  token: string
}

export interface CurrentSecretProof {
  exportKey: string
}

export interface DecryptPendingInviteInput {
  inviteBlob: string
  inviteBlobNonce: string
  teamId: string
  inviteeEncryptedPrivateKey: string
  inviteePrivateKeyNonce: string
  inviterPublicKey: string
  keyChain: (TeamKeyLinkArgument | LinkStub)[]
  inviterUserId?: string | null
  encryptedPayload: string
  payloadNonce: string
}

export interface DetachTabInput {
  tabId: string
  fromWindowId?: string | null
  screenX: number
  screenY: number
  tabOffsetX: number
  tabOffsetY: number
  grabOffsetX: number
  windowWidth: number
  windowHeight: number
  windowType?: string | null
  allowMixedTabs: boolean
  backgroundColor?: string | null
}

export interface DetachedWindowInput {
  tabId: string
  x: number
  y: number
  width: number
  height: number
  tabOffsetX: number
  tabOffsetY: number
  windowType?: string | null
}

export interface DetectedOs {
  id: string
  idLike?: string
  name?: string
  version?: string
  prettyName?: string
}

export interface DeviceAttestResult {
  status: number
  body: unknown
}

export interface DownloadUpdatePayload {
  endpoint: string
  expectedVersion: string
  releaseId: string
  expectedSha256: string
}

export interface DownloadedArtifact {
  path: string
  sizeBytes: number
  sha256: string
}

export interface DownloadedInstallUpdatePayload {
  endpoint: string
  expectedVersion: string
  expectedSha256: string
  artifactPath: string
}

export interface DragEndPayload {
  applied: boolean
  dropTarget: DropTarget | null
  cancelled: boolean
}

export interface DragGhostEnterPayload {
  targetWindow: string
  tabData: Tab
  windowX: number
  windowY: number
  insertIndex: number | null
  grabOffsetX: number
}

export interface DragGhostExitPayload {
  targetWindow: string
}

export interface DragGhostUpdatePayload {
  targetWindow: string
  windowX: number
  windowY: number
  insertIndex: number | null
}

export interface DragPaneEnterPayload {
  targetWindow: string
  tabData: Tab
  windowX: number
  windowY: number
}

export interface DragPaneExitPayload {
  dropped: boolean
  tabId: string | null
  targetWindow: string
}

export interface DragPanePayload {
  targetWindow: string
  windowX: number
  windowY: number
}

export interface DragSourceEmptyPayload {
  windowId: string
}

export interface DropTarget {
  windowId: string | null
  isOverTabBar: boolean
  insertIndex: number | null
}

export interface Elevated {
  session: SftpSessionInfo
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
  madeFor?: string
}

export interface ExportHostRef {
  id: string
  folder?: string[]
}

export interface Failed {
  message: string
}

export interface Fido2Device {
  path: string
  name: string
  vendorId: number
  productId: number
  serial: string | null
  supportsResidentKeys: boolean
  supportsUserVerification: boolean
  pinSet: boolean
  firmwareVersion: string | null
  aaguid: string | null
}

export interface Fido2DeviceInfo {
  name: string
  aaguid: string | null
}

export interface Fido2DeviceInfoCompact {
  name: string
  aaguid: string | null
}

export interface Fido2KeyGenOptions {
  devicePath: string
  keyType: string
  applicationId?: string
  resident?: boolean
  verifyRequired?: boolean
  comment?: string | null
  pin?: string | null
}

export interface FileWatcherChangedPayload {
  watchId: string
  sessionId: string
  localPath: string
  remotePath: string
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

export interface FolderGrant {
  blocked: boolean
  commands: 'ask' | 'allowlist' | 'full'
  files: 'none' | 'read' | 'readWrite'
  rules: string[]
  filesAsRoot: boolean
  label: FolderLabel
}

export interface FolderGrantInput {
  blocked?: boolean
  commands?: 'ask' | 'allowlist' | 'full'
  files?: 'none' | 'read' | 'readWrite'
  rules?: string[]
  filesAsRoot?: boolean
  label: FolderLabelArgument
}

export interface FolderLabel {
  name: string
  teamId?: string
  teamName?: string
}

export interface FolderLabelArgument {
  name: string
  teamId?: string | null
  teamName?: string | null
}

export interface FolderMetadata {
  id: string
  name: string
  createdAt: number
  icon?: string
}

export interface FolderReadPayload {
  sessionId: string
  localPath: string
  remotePath: string
  files: number
}

export interface FolderSource {
  folderId: string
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

export interface GeneratedFido2Key {
  publicKey: string
  keyHandle: string
  fingerprint: string
  keyType: string
  applicationId: string
  isResident: boolean
  verifyRequired: boolean
  pinEnforcedByKey: boolean
  deviceInfo: Fido2DeviceInfoCompact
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
  kind: 'firstUse' | 'inVault' | 'credential' | 'changed'
  identityId: string | null
}

export interface HostKeyTrusted {
  hostId: string
  hostname: string
  port: number
  keyType: string
  fingerprint: string
}

export interface HostLabel {
  name: string
  hostname: string
  port: number
  username?: string
  teamId?: string
  teamName?: string
}

export interface HostLabelArgument {
  name: string
  hostname: string
  port: number
  username?: string | null
  teamId?: string | null
  teamName?: string | null
}

export interface HostLogin {
  hostId: string
  identityId: string
  hostname: string
  port: number
  originalId?: string | null
}

export interface HostQuestion {
  agentName: string
  hostId: string
  levels: Limits
  requestId: string
}

export interface HostRow {
  id: string
  teamId: string | null
  folderId: string | null
  favorite: boolean
  sortOrder: number
  lastUsedAt: number | null
  metadata?: SshHostMetadata
  error?: string
}

export interface HostShare {
  commands: 'ask' | 'allowlist' | 'full'
  files: 'none' | 'read' | 'readWrite'
  rules: string[]
  filesAsRoot: boolean
  label: HostLabel
}

export interface HostShareInput {
  commands: 'ask' | 'allowlist' | 'full'
  files: 'none' | 'read' | 'readWrite'
  rules?: string[]
  filesAsRoot?: boolean
  label: HostLabelArgument
}

export interface HostSource {
}

export interface HostTunnels {
  hostId: string
  hostName: string
  state: 'connecting' | 'open' | 'reconnecting' | 'lost'
  error: string | null
  forwards: ForwardStatus[]
}

export interface ImportedEntry {
  id: string
  kind: string
  favorite: boolean
  folder: string | null
  folderId: string | null
  sortOrder: number | null
  label: string
  fromTeam: boolean
  isStillThere: boolean
  hasChanged: boolean
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface ImportedFingerprint {
  hostname: string
  port: number
  fingerprint: string
  algorithm: string
  hostName: string | null
  username: string | null
  hostKeyType: string | null
  hostEntryId: string | null
}

export interface ImportedFolder {
  id: string
  name: string
  parentId: string | null
  favorite: boolean
  sortOrder: number | null
  isMissing: boolean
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

export interface InstalledProgram {
  name: string
  path: string
}

export interface InstalledUpdate {
  version: string
  currentVersion: string
}

export interface InviteBlob {
  inviteBlob: string
  inviteBlobNonce: string
}

export interface JobConflictPayload {
  jobId: string
  source: ConflictFileInfo
  target: ConflictFileInfo
  parentBatchId?: string
  hasChangedAgain?: boolean
}

export interface JobProgressPayload {
  transferredBytes: number
  totalBytes?: number
  checkedBytes?: number
  keptBytes?: number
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
  hostname: string
  port: number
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

export interface KeyInfo {
  id: string
  name: string
  createdAt: number
  lastUsedAt?: number
}

export interface KeyTransparencyLookup {
  formatVersion: number
  epoch: LookupEpoch
  vrfProof: string
  newest?: Revision | null
  nextAbsence: CoPath
  pending: boolean
}

export interface KtAuditProgress {
  revision: number
  token: string
}

export interface KtPromiseQuery {
  person: string
  fromRevision: number
}

export interface LeftOut {
  links: number
  others: number
  names: string[]
}

export interface LeftOutHost {
  name: string
  reason: string
}

export interface Limits {
  commands: 'ask' | 'allowlist' | 'full'
  files: 'none' | 'read' | 'readWrite'
  filesAsRoot: boolean
}

export interface LimitsArgument {
  commands: 'ask' | 'allowlist' | 'full'
  files: 'none' | 'read' | 'readWrite'
  filesAsRoot?: boolean
}

export interface LinkStub {
  seq: number
  digest: string
}

export interface LoadSharedInput {
  expectedUserId: string
  ownerId: string
  entryId: string
  entryType: string
  generation: number
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  personalWorkspaceId?: string | null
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
  isLink?: boolean
}

export interface LocalPasswordProof {
  password?: string | null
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

export interface LocalVaultUpgrade {
  encryption: EncryptionSetupResult
  dekVersion: number
  recoveryBlob: string
  recoveryNonce: string
  recoveryConfirmed: boolean
  signingPublicKey: string
  encryptedSigningKey: string
  signingKeyNonce: string
  recoveryProofPublicKey: string
  recoveryProofKeySignature: string
}

export interface LogFolder {
  path: string
  custom: boolean
  private: boolean
}

export interface LoginInput {
  hostId: string
  isForAgents?: boolean
  loginDigest: string
  addressHash?: string
  identityId?: string | null
  username: string
  password?: string | null
  sshKeyId?: string | null
}

export interface LookupEpoch {
  id: number
  rootHash: string
  chainHash: string
  issuanceTime: string
  previousChainHash?: string | null
  certificate?: string | null
}

export interface MatchBlock {
  criteria: string
  keywords: string[]
  file: string
  line: number
}

export interface MergeOutcome {
  behind: RowName[]
  unreadable: number
  isComplete: boolean
}

export interface Message {
  data: string
}

export interface NoteShareListInput {
  expectedUserId: string
  list: SignedList
}

export interface OpenReceivedInput {
  expectedUserId: string
  ownerId: string
  entryId: string
  entryType: string
  generation: number
  wrappedCek: string
  wrappedCekNonce: string
  recipientEncryptedPrivateKey: string
  recipientPrivateKeyNonce: string
  ownerPublicKey: string
  ownerSigningPublicKey: string
  ownerSignedKeyList?: SignedKeyList | null
  ownerKeyTransparency?: KeyTransparencyLookup | null
  shareList: SignedList
  entry: SignedEntryState
}

export interface OpenReceivedResult {
  encryptedCek: string
  cekNonce: string
}

export interface Opened {
}

export interface OwnKeyWrap {
  encryptedTek: string
  tekNonce: string
  tekVersion: number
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

export interface PasswordRequired {
}

export interface PasswordServed {
  connectionId: string
  hostName: string
  username: string
  keyId: string
  fault: 'refused' | 'unreadable'
}

export interface PatternBlock {
  patterns: string[]
  keywords: string[]
  file: string
  line: number
}

export interface PinQuestion {
  sessionId: string
  promptId: number
  deviceName: string
  retries: number | null
}

export interface PinStatus {
  pinSet: boolean
  pinRequired: boolean
  retriesRemaining: number | null
  pinLocked: boolean
}

export interface PinVerifyResult {
  valid: boolean
  retriesRemaining: number | null
}

export interface PinnedHead {
  seq: number
  hash: string
  tekVersion: number | null
  firstUse: boolean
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

export interface PresentFolder {
  id: string
  name: string
  parentId?: string | null
}

export interface PromiseBroken {
  since: number
}

export interface PromiseKept {
  epochId: number
  revision: number
}

export interface PromiseWaiting {
}

export interface ProxyResponse {
  status: number
  headers: Record<string, string>
  body: string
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
  onlyMappedIds?: boolean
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

export interface ResolvedInfo {
  source: ({ kind: 'host' } & HostSource) | ({ kind: 'folder' } & FolderSource)
  provisional: boolean
  leadsTo?: RouteStop[]
  active: boolean
  effective: HostShare
}

export interface Revision {
  revision: number
  kind: number
  value: string
  minEpochId: number
  coPath: CoPath
}

export interface RevokedMember {
  userId: string
}

export interface RewrapInput {
  expectedUserId: string
  entryId: string
  entryType: string
  encryptedCek: string
  cekNonce: string
  ownerEncryptedPrivateKey: string
  ownerPrivateKeyNonce: string
  currentList: SignedList
  liveInvitationIds: string[]
  recipients: RewrapRecipient[]
}

export interface RewrapRecipient {
  shareId: string
  userId: string
  publicKey: string
  signedKeyList?: SignedKeyList | null
  keyTransparency?: KeyTransparencyLookup | null
}

export interface RewrapResult {
  expectedGeneration: number
  wraps: RewrapWrap[]
  shareList: SignedList
}

export interface RewrapWrap {
  shareId: string
  wrappedCek: string
  wrappedCekNonce: string
  recipientKeyHash: string
}

export interface RotateTeamTekEntryInput {
  kind: string
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload?: string | null
  payloadNonce?: string | null
  payloadAad?: string | null
}

export interface RotateTeamTekInput {
  teamId: string
  entries: RotateTeamTekEntryInput[]
  members: RotateTeamTekMemberInput[]
  inviterEncryptedPrivateKey: string
  inviterPrivateKeyNonce: string
  expectedUserId: string
  encryptedPayload: string
  payloadNonce: string
  keyChain: (TeamKeyLinkArgument | LinkStub)[]
}

export interface RotateTeamTekMemberInput {
  userId: string
  x25519PublicKey: string
  signedKeyList?: SignedKeyList | null
  keyTransparency?: KeyTransparencyLookup | null
}

export interface RotateTeamTekResult {
  tekVersion: number
  keyLink: TeamKeyLink
  encryptedTek: string
  tekNonce: string
  encryptedPayload: string
  payloadNonce: string
  entries: RotatedEntry[]
  members: RotatedMember[]
}

export interface RotatedEntry {
  kind: string
  id: string
  encryptedCek: string
  cekNonce: string
  hostnameHash: string | null
}

export interface RotatedMember {
  userId: string
  inviteBlob: string
  inviteBlobNonce: string
}

export interface RouteStop {
  hostname: string
  port: number
  username: string | null
}

export interface RouteStopArgument {
  hostname: string
  port: number
  username?: string | null
}

export interface RowName {
  table: string
  id: string
}

export interface SafetyMark {
  person: string
  signingKey: string | null
  verified: boolean
  updatedAt: number
}

export interface SafetyMarkArgument {
  person: string
  signingKey?: string | null
  verified: boolean
  updatedAt: number
}

export interface SafetyNumberNoList {
  userId: string
}

export interface SafetyNumberReady {
  userId: string
  safetyNumber: string
  signingKey: string
  status: 'verified' | 'changed' | 'unverified'
}

export interface SafetyNumberRefused {
  userId: string
  reason: string
}

export interface SafetyNumberRequest {
  userId: string
  signedKeyList?: SignedKeyList | null
  keyTransparency?: KeyTransparencyLookup | null
}

export interface ScannedHost {
  alias: string
  hostname: string
  hostnameExplicit: boolean
  user: string | null
  userSource: 'config' | 'local' | 'none'
  port: number
  keyPath: string | null
  keyIsDefault: boolean
  unusedIdentityFiles: string[]
  options: ScannedOption[]
  jumps: string[]
  file: string
  line: number
  warnings: string[]
}

export interface ScannedKey {
  path: string
  fileName: string
  encrypted: boolean
  format: 'open_ssh' | 'pem_rsa' | 'pem_dsa' | 'pem_ec' | 'pem_pkcs8' | 'ppk_v2' | 'ppk_v3'
  keyType: 'ecdsa' | 'ed25519' | 'rsa' | 'sk-ecdsa' | 'sk-ed25519' | 'unknown' | null
  fingerprint: string | null
  comment: string | null
}

export interface ScannedOption {
  key: string
  keyword: string
  value: string
  origin: 'host' | 'pattern' | 'global'
}

export interface SealForRecipientInput {
  expectedUserId: string
  entryId: string
  entryType: string
  encryptedCek: string
  cekNonce: string
  ownerEncryptedPrivateKey: string
  ownerPrivateKeyNonce: string
  currentList: SignedList
  liveInvitationIds: string[]
  recipientUserId: string
  invitationId: string
  recipientEmail: string
  recipientPublicKey: string
  recipientSignedKeyList?: SignedKeyList | null
  recipientKeyTransparency?: KeyTransparencyLookup | null
}

export interface SealForRecipientResult {
  generation: number
  wrappedCek: string
  wrappedCekNonce: string
  recipientKeyHash: string
  shareList: SignedList
}

export interface SealKeyInput {
  path: string
  expectedUserId: string
  label: string
  teamId?: string | null
  schemaVersion: number
  passphrase?: string | null
  personalWorkspaceId?: string | null
}

export interface SealedFields {
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface SealedKey {
  id: string
  label: string
  keyType: 'ecdsa' | 'ed25519' | 'rsa' | 'sk-ecdsa' | 'sk-ed25519' | 'unknown'
  fingerprint: string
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

export interface SelfAuditClean {
  epochId: number
  newest: number | null
}

export interface SelfAuditDeferred {
}

export interface SelfAuditForeign {
  epochId: number
  revisions: number[]
}

export interface SelfAuditUnproven {
  reason: string
}

export interface ServerAddress {
  hostname: string
  port: number
  username: string
}

export interface SessionEnd {
  exitStatus: number | null
  lost: ConnectionLoss | null
}

export interface SessionHistory {
  chunks: string[]
  sizes: TerminalSize[]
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

export interface SftpArchiveCapabilities {
  tar: boolean
  gzip: boolean
  bzip2: boolean
  xz: boolean
  zip: boolean
  unzip: boolean
  python3: boolean
  python: boolean
  canCreateZip: boolean
  canExtractZip: boolean
  canCreateTarGz: boolean
  canExtractTar: boolean
  canExtractTarGz: boolean
  canExtractTarBz2: boolean
  canExtractTarXz: boolean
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
  isLink?: boolean
}

export interface SftpOpenSessionInput {
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  loginDigests?: Record<string, string>
  hardwareKeyTeamIds?: string[]
  hostEntryId: string
  connectionId?: string | null
  destination?: Address[] | null
  continues?: string | null
}

export interface SftpSessionInfo {
  sessionId: string
  remoteHome: string
  hostname: string
  username: string
  port: number
  privilegeMode: 'standard' | 'elevated'
  elevatedVia?: 'sudo' | 'doas'
  isOtherMachine?: boolean
}

export interface SignOwnChainRevokeInput {
  teamId: string
  keyChain: (TeamKeyLinkArgument | LinkStub)[]
  expectedUserId: string
}

export interface SignShareListInput {
  expectedUserId: string
  list: string
  previous?: SignedList | null
}

export interface SignTeamAdminLinkInput {
  teamId: string
  keyChain: (TeamKeyLinkArgument | LinkStub)[]
  change: ({ kind: 'grant' } & ChainMember) | ({ kind: 'revoke' } & RevokedMember)
  expectedUserId: string
  granteeSignedKeyList?: SignedKeyList | null
  granteeKeyTransparency?: KeyTransparencyLookup | null
}

export interface SignedEntryState {
  entryId: string
  cekVersion: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  signature: string
}

export interface SignedKeyList {
  data: string
  signature: string
}

export interface SignedList {
  list: string
  signature: string
}

export interface SigningKeyPair {
  public_key: string
  encrypted_private_key: string
  private_key_nonce: string
}

export interface SkippedHost {
  name: string
  under: string
  file: string
  line: number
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

export interface SshConfigExport {
  text: string
  suggestedFileName: string
  hosts: number
  outsideJumpHosts: number
  leftOut: LeftOutHost[]
  unreadable: number
}

export interface SshConfigExportInput {
  expectedUserId: string
  workspaceName: string
  hosts: ExportHostRef[]
}

export interface SshConfigScan {
  configPath: string
  defaultPath: string
  exists: boolean
  files: string[]
  localUser: string | null
  hosts: ScannedHost[]
  jumpHosts: ScannedHost[]
  keys: ScannedKey[]
  patternBlocks: PatternBlock[]
  matchBlocks: MatchBlock[]
  skippedHosts: SkippedHost[]
  warnings: ConfigWarning[]
}

export interface SshConnectInput {
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  loginDigests?: Record<string, string>
  hardwareKeyTeamIds?: string[]
  hostEntryId: string
  connectionId?: string | null
  destination?: Address[] | null
  sessionId?: string | null
  sessionLog?: 'on' | 'off' | null
  sessionLogAllowedTeamIds?: string[]
  continues?: ContinuedSession | null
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
  loginDigest: string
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

export interface Stamp {
  size: number
  modified?: number
  digest?: string
}

export interface StampArgument {
  size: number
  modified?: number | null
  digest?: string | null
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
  followedSessionId: string | null
  destination: string | null
  knownDestination: string | null
  connectionNotice: string | null
  focusedPane: string | null
  broadcastSession: string | null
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
  followedSessionId?: string | null
  destination?: string | null
  knownDestination?: string | null
  connectionNotice?: string | null
  focusedPane?: string | null
  broadcastSession?: string | null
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

export interface TableChanges {
  table: string
  resealed: string[]
  moved: string[]
  gone: string[]
}

export interface TeamAgentPolicy {
  id: string
  limits?: LimitsArgument | null
}

export interface TeamKeyLink {
  seq: number
  prevHash: string
  tekVersion: number
  tekCommitment: string
  members: ChainMember[]
  signerUserId: string
  signature: string
}

export interface TeamKeyLinkArgument {
  seq: number
  prevHash: string
  tekVersion: number
  tekCommitment: string
  members?: ChainMember[]
  signerUserId: string
  signature: string
}

export interface TeamKeyStatus {
  teamId: string
  isLoaded: boolean
  tekVersion: number | null
  role: 'owner' | 'admin' | 'maintainer' | 'viewer' | null
}

export interface TeamPayloadEncryptResult {
  encryptedPayload: string
  payloadNonce: string
}

export interface TeamTekPasswordlessResult {
  encryptedTek: string
  tekNonce: string
  keyLink: TeamKeyLink
}

export interface TeamWriteBinding {
  tekVersion: number
  encryptedCek: string | null
  cekNonce: string | null
}

export interface TerminalInfo {
  terminalId: string
  sessionId: string
  hostId: string
  hostName: string
  agentId: string
  agentName: string
  takenOver: boolean
}

export interface TerminalQuestion {
  agentName: string
  hostId: string
  levels: Limits
  requestId: string
  terminalId: string
}

export interface TerminalSize {
  columns: number
  rows: number
}

export interface TouchRequest {
  deviceName: string
  message: string
  sessionId: string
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
  leftOut?: LeftOut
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
  keptBytes?: number
  checkedBytes?: number
  errorMessage?: string
  conflictPolicy?: 'overwrite' | 'overwriteIfNewer' | 'skip' | 'rename' | 'ask'
  parentBatchId?: string
  currentFile?: string
}

export interface Tree {
  hosts?: Record<string, TreeHost>
  folders?: Record<string, TreeFolder>
}

export interface TreeFolder {
  name: string
  parentId?: string | null
  teamId?: string | null
}

export interface TreeHost {
  label: HostLabelArgument
  folderId?: string | null
  signsInAs?: string | null
}

export interface TunnelStartInput {
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  loginDigests?: Record<string, string>
  hardwareKeyTeamIds?: string[]
  hostEntryId: string
  connectionId?: string | null
  destination?: Address[] | null
  forwards?: ForwardSpec[] | null
  sessionId?: string | null
  mayMove?: boolean | null
}

export interface TypedLogin {
  hostId: string
  isForAgents: boolean
  loginDigest: string
  identityId: string
  username: string
  isStored: boolean
  addressHash: string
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

export interface UpdateRuntimeActivitySnapshot {
  activeSshSessions: number
  activeSftpSessions: number
  activeSftpJobs: number
  activeSftpWatchers: number
  activeTunnels: number
  activeAgentActions?: number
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

export interface WindowAtPositionResult {
  found: boolean
  windowId: string | null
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

export interface WrongPassword {
}

export interface X25519KeyPair {
  public_key: string
  encrypted_private_key: string
  private_key_nonce: string
}
