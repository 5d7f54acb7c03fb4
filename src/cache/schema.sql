CREATE TABLE `account_registry` (
  `userId` text PRIMARY KEY NOT NULL,
  `authOrigin` text NOT NULL,
  `serverMode` text NOT NULL,
  `selfHostedUrl` text,
  `profileCiphertext` text,
  `profileNonce` text,
  `updatedAt` integer NOT NULL,
  `mac` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `cache_encrypted_fingerprint` (
  `id` text NOT NULL,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `teamId` text,
  `hostnameHash` text NOT NULL,
  `encryptedCek` text NOT NULL,
  `cekNonce` text NOT NULL,
  `encryptedPayload` text NOT NULL,
  `payloadNonce` text NOT NULL,
  `payloadAad` text NOT NULL,
  `cekVersion` integer DEFAULT 1 NOT NULL,
  `dekVersion` integer DEFAULT 1 NOT NULL,
  `schemaVersion` integer DEFAULT 1 NOT NULL,
  `createdAt` integer NOT NULL,
  `updatedAt` integer NOT NULL,
  `syncedAt` integer,
  PRIMARY KEY(`cacheOwnerUserId`, `id`, `source`)
);
--> statement-breakpoint
CREATE UNIQUE INDEX `cache_encrypted_fingerprint_user_hostname_idx` ON `cache_encrypted_fingerprint` (`cacheOwnerUserId`, `userId`, `hostnameHash`, `source`);
--> statement-breakpoint
CREATE UNIQUE INDEX `cache_encrypted_fingerprint_team_hostname_idx` ON `cache_encrypted_fingerprint` (`cacheOwnerUserId`, `teamId`, `hostnameHash`, `source`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_fingerprint_owner_idx` ON `cache_encrypted_fingerprint` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_fingerprint_userId_idx` ON `cache_encrypted_fingerprint` (`userId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_fingerprint_teamId_idx` ON `cache_encrypted_fingerprint` (`teamId`);
--> statement-breakpoint
CREATE TABLE `cache_encrypted_folder` (
  `id` text NOT NULL,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `parentId` text,
  `userId` text,
  `teamId` text,
  `personalWorkspaceId` text,
  `favorite` integer DEFAULT false NOT NULL,
  `sortOrder` integer DEFAULT 0 NOT NULL,
  `encryptedCek` text NOT NULL,
  `cekNonce` text NOT NULL,
  `encryptedPayload` text NOT NULL,
  `payloadNonce` text NOT NULL,
  `payloadAad` text NOT NULL,
  `cekVersion` integer DEFAULT 1 NOT NULL,
  `dekVersion` integer DEFAULT 1 NOT NULL,
  `schemaVersion` integer DEFAULT 1 NOT NULL,
  `createdAt` integer NOT NULL,
  `updatedAt` integer NOT NULL,
  `syncedAt` integer,
  PRIMARY KEY(`cacheOwnerUserId`, `id`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_folder_owner_idx` ON `cache_encrypted_folder` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_folder_userId_idx` ON `cache_encrypted_folder` (`userId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_folder_owner_parent_idx` ON `cache_encrypted_folder` (`cacheOwnerUserId`, `parentId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_folder_teamId_idx` ON `cache_encrypted_folder` (`teamId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_folder_updatedAt_idx` ON `cache_encrypted_folder` (`updatedAt`);
--> statement-breakpoint
CREATE TABLE `cache_encrypted_host` (
  `id` text NOT NULL,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `teamId` text,
  `personalWorkspaceId` text,
  `folderId` text,
  `favorite` integer DEFAULT false NOT NULL,
  `sortOrder` integer DEFAULT 0 NOT NULL,
  `encryptedCek` text NOT NULL,
  `cekNonce` text NOT NULL,
  `encryptedPayload` text NOT NULL,
  `payloadNonce` text NOT NULL,
  `payloadAad` text NOT NULL,
  `cekVersion` integer DEFAULT 1 NOT NULL,
  `dekVersion` integer DEFAULT 1 NOT NULL,
  `schemaVersion` integer DEFAULT 1 NOT NULL,
  `createdAt` integer NOT NULL,
  `updatedAt` integer NOT NULL,
  `lastUsedAt` integer,
  `syncedAt` integer,
  PRIMARY KEY(`cacheOwnerUserId`, `id`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_host_owner_idx` ON `cache_encrypted_host` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_host_userId_idx` ON `cache_encrypted_host` (`userId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_host_teamId_idx` ON `cache_encrypted_host` (`teamId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_host_folderId_idx` ON `cache_encrypted_host` (`folderId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_host_updatedAt_idx` ON `cache_encrypted_host` (`updatedAt`);
--> statement-breakpoint
CREATE TABLE `cache_encrypted_identity` (
  `id` text NOT NULL,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `teamId` text,
  `personalWorkspaceId` text,
  `folder` text,
  `favorite` integer DEFAULT false NOT NULL,
  `encryptedCek` text NOT NULL,
  `cekNonce` text NOT NULL,
  `encryptedPayload` text NOT NULL,
  `payloadNonce` text NOT NULL,
  `payloadAad` text NOT NULL,
  `cekVersion` integer DEFAULT 1 NOT NULL,
  `dekVersion` integer DEFAULT 1 NOT NULL,
  `schemaVersion` integer DEFAULT 1 NOT NULL,
  `createdAt` integer NOT NULL,
  `updatedAt` integer NOT NULL,
  `lastUsedAt` integer,
  `syncedAt` integer,
  PRIMARY KEY(`cacheOwnerUserId`, `id`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_identity_owner_idx` ON `cache_encrypted_identity` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_identity_userId_idx` ON `cache_encrypted_identity` (`userId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_identity_teamId_idx` ON `cache_encrypted_identity` (`teamId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_identity_updatedAt_idx` ON `cache_encrypted_identity` (`updatedAt`);
--> statement-breakpoint
CREATE TABLE `cache_encrypted_keys` (
  `id` text NOT NULL,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `teamId` text,
  `personalWorkspaceId` text,
  `folder` text,
  `favorite` integer DEFAULT false NOT NULL,
  `encryptedCek` text NOT NULL,
  `cekNonce` text NOT NULL,
  `encryptedPayload` text NOT NULL,
  `payloadNonce` text NOT NULL,
  `payloadAad` text NOT NULL,
  `cekVersion` integer DEFAULT 1 NOT NULL,
  `dekVersion` integer DEFAULT 1 NOT NULL,
  `schemaVersion` integer DEFAULT 1 NOT NULL,
  `createdAt` integer NOT NULL,
  `updatedAt` integer NOT NULL,
  `lastUsedAt` integer,
  `syncedAt` integer,
  PRIMARY KEY(`cacheOwnerUserId`, `id`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_keys_owner_idx` ON `cache_encrypted_keys` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_keys_userId_idx` ON `cache_encrypted_keys` (`userId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_keys_teamId_idx` ON `cache_encrypted_keys` (`teamId`);
--> statement-breakpoint
CREATE INDEX `cache_encrypted_keys_updatedAt_idx` ON `cache_encrypted_keys` (`updatedAt`);
--> statement-breakpoint
CREATE TABLE `cache_metadata` (
  `key` text PRIMARY KEY NOT NULL,
  `value` text
);
--> statement-breakpoint
CREATE TABLE `cache_personal_workspace` (
  `id` text NOT NULL,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `sortOrder` integer DEFAULT 0 NOT NULL,
  `encryptedCek` text,
  `cekNonce` text,
  `encryptedPayload` text,
  `payloadNonce` text,
  `payloadAad` text,
  `cekVersion` integer DEFAULT 1 NOT NULL,
  `dekVersion` integer DEFAULT 1 NOT NULL,
  `schemaVersion` integer DEFAULT 1 NOT NULL,
  `createdAt` integer NOT NULL,
  `updatedAt` integer NOT NULL,
  `syncedAt` integer,
  PRIMARY KEY(`cacheOwnerUserId`, `id`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_personal_workspace_owner_idx` ON `cache_personal_workspace` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE TABLE `cache_shared_entry` (
  `cacheOwnerUserId` text NOT NULL,
  `entryId` text NOT NULL,
  `shareId` text NOT NULL,
  `ownerUserId` text NOT NULL,
  `ownerName` text,
  `ownerEmail` text,
  `entityType` text NOT NULL,
  `generation` integer NOT NULL,
  `encryptedCek` text NOT NULL,
  `cekNonce` text NOT NULL,
  `encryptedPayload` text NOT NULL,
  `payloadNonce` text NOT NULL,
  `payloadAad` text NOT NULL,
  `personalWorkspaceId` text,
  `updatedAt` integer NOT NULL,
  `syncedAt` integer,
  PRIMARY KEY(`cacheOwnerUserId`, `entryId`)
);
--> statement-breakpoint
CREATE INDEX `cache_shared_entry_owner_idx` ON `cache_shared_entry` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE TABLE `cache_team_keys` (
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `teamId` text NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `role` text,
  `encryptedTek` text NOT NULL,
  `tekNonce` text NOT NULL,
  `tekVersion` integer DEFAULT 1 NOT NULL,
  `encryptedPayload` text,
  `payloadNonce` text,
  `inviteStatus` text DEFAULT 'accepted' NOT NULL,
  `updatedAt` integer NOT NULL,
  PRIMARY KEY(`cacheOwnerUserId`, `teamId`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_team_keys_owner_idx` ON `cache_team_keys` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `cache_team_keys_updatedAt_idx` ON `cache_team_keys` (`updatedAt`);
--> statement-breakpoint
CREATE TABLE `cache_user_folder_favorites` (
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `folderId` text NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `createdAt` integer NOT NULL,
  PRIMARY KEY(`cacheOwnerUserId`, `folderId`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_user_folder_favorites_owner_idx` ON `cache_user_folder_favorites` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE TABLE `cache_user_host_auth_overrides` (
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `hostId` text NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `identityId` text NOT NULL,
  `updatedAt` integer NOT NULL,
  `addressHash` text,
  `beforeStored` integer DEFAULT false NOT NULL,
  PRIMARY KEY(`cacheOwnerUserId`, `hostId`, `source`)
);
--> statement-breakpoint
CREATE INDEX `cache_user_host_auth_overrides_owner_idx` ON `cache_user_host_auth_overrides` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE TABLE `dead_letter_queue` (
  `id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  `originalQueueId` integer,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `operation` text NOT NULL,
  `entityType` text NOT NULL,
  `entityId` text NOT NULL,
  `payload` text,
  `retryCount` integer DEFAULT 0 NOT NULL,
  `lastError` text,
  `reason` text,
  `createdAt` integer NOT NULL,
  `failedAt` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `dead_letter_queue_owner_idx` ON `dead_letter_queue` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `dead_letter_queue_failedAt_idx` ON `dead_letter_queue` (`failedAt`);
--> statement-breakpoint
CREATE INDEX `dead_letter_queue_entityId_idx` ON `dead_letter_queue` (`entityId`);
--> statement-breakpoint
CREATE INDEX `dead_letter_queue_userId_idx` ON `dead_letter_queue` (`userId`);
--> statement-breakpoint
CREATE TABLE `device_state` (
  `singletonId` integer PRIMARY KEY NOT NULL,
  `activeUserId` text,
  `updatedAt` integer NOT NULL,
  `revision` integer NOT NULL,
  `mac` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `local_accounts` (
  `userId` text PRIMARY KEY NOT NULL,
  `emailLookupHash` text NOT NULL,
  `displayNameCiphertext` text,
  `displayNameNonce` text,
  `lastUsedAt` integer NOT NULL,
  `offlineExpiresAt` integer,
  `remembered` integer DEFAULT false NOT NULL,
  `status` text DEFAULT 'active' NOT NULL,
  `mac` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `local_user_state` (
  `userId` text PRIMARY KEY NOT NULL,
  `selectedTeamIdsJson` text,
  `lastTeamId` text,
  `updatedAt` integer NOT NULL
);
--> statement-breakpoint
CREATE TABLE `local_vault` (
  `userId` text PRIMARY KEY NOT NULL,
  `displayNameCiphertext` text,
  `displayNameNonce` text,
  `encryptedDek` text NOT NULL,
  `dekNonce` text NOT NULL,
  `kdfSalt` text NOT NULL,
  `kdfMemoryKib` integer NOT NULL,
  `kdfIterations` integer NOT NULL,
  `kdfParallelism` integer NOT NULL,
  `dekVersion` integer NOT NULL,
  `recoveryBlob` text NOT NULL,
  `recoveryNonce` text NOT NULL,
  `recoveryConfirmed` integer DEFAULT false NOT NULL,
  `signingPublicKey` text NOT NULL,
  `encryptedSigningKey` text NOT NULL,
  `signingKeyNonce` text NOT NULL,
  `createdAt` integer NOT NULL,
  `updatedAt` integer NOT NULL,
  `mac` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `offline_sessions` (
  `userId` text PRIMARY KEY NOT NULL,
  `emailLookupHash` text NOT NULL,
  `snapshotCiphertext` text NOT NULL,
  `snapshotNonce` text NOT NULL,
  `expiresAt` integer NOT NULL,
  `lastRefreshedAt` integer NOT NULL,
  `createdAt` integer NOT NULL,
  `mac` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `remembered_sessions` (
  `userId` text PRIMARY KEY NOT NULL,
  `encryptedDekLocal` text NOT NULL,
  `sekNonce` text NOT NULL,
  `dekVersion` integer NOT NULL,
  `createdAt` integer NOT NULL,
  `mac` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `sync_quarantine` (
  `id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  `originalQueueId` integer,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `operation` text NOT NULL,
  `entityType` text NOT NULL,
  `entityId` text NOT NULL,
  `payload` text,
  `payloadChecksum` text,
  `retryCount` integer DEFAULT 0 NOT NULL,
  `lastError` text,
  `reason` text NOT NULL,
  `status` text DEFAULT 'pending_manual_review' NOT NULL,
  `recoveryAction` text,
  `createdAt` integer NOT NULL,
  `quarantinedAt` integer NOT NULL,
  `updatedAt` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `sync_quarantine_owner_idx` ON `sync_quarantine` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `sync_quarantine_userId_status_idx` ON `sync_quarantine` (`userId`, `status`);
--> statement-breakpoint
CREATE INDEX `sync_quarantine_entityId_idx` ON `sync_quarantine` (`entityId`);
--> statement-breakpoint
CREATE INDEX `sync_quarantine_originalQueueId_idx` ON `sync_quarantine` (`originalQueueId`);
--> statement-breakpoint
CREATE INDEX `sync_quarantine_quarantinedAt_idx` ON `sync_quarantine` (`quarantinedAt`);
--> statement-breakpoint
CREATE TABLE `sync_queue` (
  `id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `userId` text,
  `operation` text NOT NULL,
  `entityType` text NOT NULL,
  `entityId` text NOT NULL,
  `payload` text,
  `retryCount` integer DEFAULT 0 NOT NULL,
  `lastError` text,
  `createdAt` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `sync_queue_owner_idx` ON `sync_queue` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `sync_queue_createdAt_idx` ON `sync_queue` (`createdAt`);
--> statement-breakpoint
CREATE INDEX `sync_queue_entityId_idx` ON `sync_queue` (`entityId`);
--> statement-breakpoint
CREATE INDEX `sync_queue_userId_idx` ON `sync_queue` (`userId`);
--> statement-breakpoint
CREATE INDEX `sync_queue_owner_createdAt_idx` ON `sync_queue` (`cacheOwnerUserId`, `createdAt`);
--> statement-breakpoint
CREATE INDEX `sync_queue_entityId_owner_idx` ON `sync_queue` (`entityId`, `cacheOwnerUserId`);
--> statement-breakpoint
CREATE TABLE `sync_state` (
  `cacheOwnerUserId` text DEFAULT '' NOT NULL,
  `id` text NOT NULL,
  `type` text NOT NULL,
  `source` text DEFAULT 'cloud' NOT NULL,
  `lastFullSync` integer,
  `lastIncrementalSync` integer,
  `lastAppliedCursor` integer,
  `lastVerifiedCursor` integer,
  `lastFullSyncCursor` integer,
  `syncVersion` integer DEFAULT 0 NOT NULL,
  `websocketConnected` integer DEFAULT false NOT NULL,
  `syncHealth` text DEFAULT 'idle' NOT NULL,
  `recoveryReason` text,
  PRIMARY KEY(`cacheOwnerUserId`, `id`, `type`, `source`)
);
--> statement-breakpoint
CREATE INDEX `sync_state_owner_idx` ON `sync_state` (`cacheOwnerUserId`);
--> statement-breakpoint
CREATE INDEX `sync_state_type_idx` ON `sync_state` (`type`);
--> statement-breakpoint
CREATE INDEX `sync_state_syncHealth_idx` ON `sync_state` (`syncHealth`);
