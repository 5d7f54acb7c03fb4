/*
 * The page knows a failure by its text only in `bridge/failure-texts.ts`.
 *
 * The texts are the back end's, to the letter: `tests/structure` looks each of them up in `src`, so that nobody rewords
 * one there and has the page take another way unnoticed. Those of the page itself come last, exported as texts.
 */

/** A call whose argument has another type than it should. That is for the log. */
export const meansMalformed = (text: string) => text.startsWith('invalid args `')

/** The back end begins with a phrase that repeats the title of a notice, and with the kind of its error. */
export const withoutKind = (text: string) =>
  text.replace(
    /^(?:Failed to connect: |(?:Failed to [^:]+: )?(?:IO error|SSH error|Invalid input): (?:Connection failed: )?(?:Failed to (?:create SFTP session|request SFTP subsystem): )?)/,
    '',
  )

// Connecting

/**
 * The number of the jump host that a failure is about. Only the text before the first name counts: behind it can stand
 * words of a host, which would have somebody asked for another host's password.
 */
export const failedJumpHost = (text: string): number | undefined =>
  Number(/^(?:[^"]*: )?Jump host (\d+)\/\d+ "/.exec(text)?.[1]) || undefined

/** Whether the failure came with a sign-in. Another try with the same one could lock the account. */
export const isAboutLogin = (text: string) => text.includes('Authentication failed')

/** Whether the target or a jump host has refused the login. A terminal is told no cause, a file session is. */
export const wasRefused = (text: string) =>
  /Authentication failed($|: (Password authentication failed|Public key authentication failed|Too many authentication failures)$|: (Password authentication failed. The host said: |The server takes none of|The host accepted the key))/.test(
    text,
  )

/** What the host has said when it refused a password, such as that the account is locked. */
export const saidWithRefusal = (text: string): string | undefined =>
  /Password authentication failed. The host said: "(.*)"$/.exec(text)?.[1]

/** Whether the host has hung up on the login, or wants something else. */
export const wasTurnedAway = (text: string) =>
  /Authentication failed: (Received SSH_MSG_DISCONNECT: |This host wants )/.test(text)

/** Whether the host takes no password without a key that it knows. */
export const wantsKey = (text: string) =>
  /Authentication failed: This host wants (an|another) SSH key/.test(text)

/** Whether the host has accepted the key and wants a password as well. */
export const hasAcceptedKey = (text: string) => /Authentication failed: The host accepted the key/.test(text)

/**
 * Whether nobody was asked for a login, and the host has none of its own that serves: it names none, or a key or identity
 * that was deleted, wasn't shared, or lies in another vault.
 */
export const lacksLogin = (text: string) =>
  /Authentication failed: (This host has no default credentials|Password required)|Load it first\.( not found\.)?$|This team host uses a key or identity that is not in this team\./.test(
    text,
  )

/** A file session can't sign in with a security key. */
export const needsOtherIdentity = (text: string) => /FIDO2 .* is not supported for SFTP/.test(text)

/** Somebody has cancelled, or locked the vault: they need not be told. */
export const wasGivenUp = (text: string) =>
  /(^|Invalid input: )Connection cancelled\.?$|User rejected the new fingerprint$|^The tunnel was stopped\.$|The signed-in account changed while/.test(
    text,
  )

export const wouldMoveForwards = (text: string) =>
  text === "The host's running port forwards lead to another address."

// Files. Only the end of such a text counts: before it stand names of files, which can be anything.

export const meansLost = (text: string) =>
  text.endsWith('The connection to the server was lost') || /Not found: SFTP session [\w-]+$/.test(text)

/** Whether the server has given no answer, and may do what was asked once it is connected again. */
export const meansUnanswered = (text: string) =>
  meansLost(text) || text.endsWith('The host stopped responding')

export const meansNoRight = (text: string) => text.endsWith('Permission denied')

/** What a server says of a path that isn't there, and of a file that it is to list. */
export const meansNoSuchFile = (text: string) => text.endsWith('No such file')

/** The reason why a file isn't for the editor: it is too large or no text, and asking again wouldn't help. */
export const whyNotEditable = (text: string): string | undefined =>
  [
    'File exceeds the 5 MB size limit for the built-in editor.',
    'File appears to be binary and cannot be edited as text.',
    'File is not valid UTF-8 text.',
  ].find(reason => text.endsWith(reason)) ??
  (/^(File too large|File contains invalid UTF-8 data):/.test(text) ? text : undefined)

/** What somebody else has done to a file since the text was read that is to replace it. */
export function changeMeanwhile(text: string): 'changed' | 'gone' | undefined {
  if (text.endsWith('somebody has changed it meanwhile')) return 'changed'
  return text.endsWith('somebody has deleted or moved it meanwhile') ? 'gone' : undefined
}

/** Whether a save has left the old file half written. */
export const hasWrittenPart = (text: string) => text.includes('Failed to write the whole file')

/** Whether a program has saved its copy once more while that was sent. */
export const wasSavedMeanwhile = (text: string) =>
  text.endsWith('The file was changed while it was sent. Try again')

/** What the back end says of a new archive that lacks something. */
export const whatArchiveLacks = (text: string): string | undefined =>
  /The archive was made, but.*/s.exec(text)?.[0]

export const meansNoSuchJob = (text: string) => text.includes('Job not found')

/** Whether a link was refused because it leads to a folder. Listings show such a link as a file. */
export const isFolderAfterAll = (text: string) =>
  text.endsWith('Use enqueue_directory_download for directories.') ||
  text.endsWith('Directory transfer not supported yet.')

// Accounts, the vault and this device

export const meansWrongPassword = (text: string) => text.includes('Wrong password')

/** Whether words aren't a recovery key at all. Part of each key is a checksum, so one wrong word is enough. */
export const isNoRecoveryKey = (text: string) => text === 'Recovery key operation failed.'

/** Whether the password of the account was refused that protects something else, such as an export. */
export const isAboutAccountPassword = (text: string) =>
  [
    'Wrong password',
    'Your password could not be confirmed',
    'This vault is protected by a password',
  ].includes(text)

export const asksForPassword = (text: string) => text.startsWith('Confirm your password')

export const meansFullOfAccounts = (text: string) => text.includes('account_limit_reached')

export const meansNoKeyring = (text: string) => text === 'Failed to encrypt/decrypt cache database.'

export const meansMissingCache = (text: string) => text === "velith's data is missing from this device."

export const meansDamagedCache = (text: string) => text.includes('the database is damaged: ')

export const meansFullDisk = (text: string) => text === 'Cache operation failed. The disk is full.'

/** Whether velith couldn't store something on this device. */
export const isAboutCache = (text: string) =>
  /^(Cache operation failed|velith's data on this device is damaged)\./.test(text)

export const meansNotLoaded = (text: string) => text.includes('not loaded')

export const meansWrongPin = (text: string) => text.startsWith('Incorrect PIN')

/** Whether a security key can't make keys of the type that was chosen. */
export const lacksAlgorithm = (text: string) => text.startsWith('Algorithm ')

// Servers, teams, agents and updates

/** Why a server couldn't be asked, if that is what has failed. */
export const whyUnanswered = (text: string): string | undefined =>
  /^(?:Request failed|Failed to read response): (.*)/s.exec(text)?.[1]

/** Whether a team's record is damaged. What exactly is wrong with it is for the log. */
export const isAboutDamage = (text: string) =>
  /^(Base64 decoding failed|Decryption failed|Payload decryption failed|Decrypted data )|^Invalid .*(length|format)/.test(
    text,
  )

/**
 * Whether a team was refused only because the server no longer keeps the links that join its key chain to what this
 * device saw of the team. The person may then have the device forget that.
 */
export const meansStalePin = (text: string) =>
  text.includes('this device saw this team before the links the server no longer keeps')

/** Whether the server's list of an entry's recipients is older than one that this device has seen. */
export const meansOlderShareList = (text: string) =>
  text.startsWith('An older share list than this account saw')

export const isAboutRule = (text: string, rule: string) => text.startsWith(`"${rule}": `)

export const meansForgedUpdate = (text: string) => text.startsWith('signature_invalid:')

export const meansDamagedUpdate = (text: string) => text.startsWith('checksum_mismatch:')

export const meansNoReleaseService = (text: string) => text.startsWith('Failed to check updater endpoint:')

export const meansLostUpdate = (text: string) => text.startsWith('Failed to read downloaded update:')

// What the page itself says

/** With this begins what a terminal says whose shell has ended by itself. Its connection wasn't lost. */
export const ownEnd = 'Session ended'

/** The reason why a tab isn't connected that came back with its vault, though nothing has failed. */
export const vaultWasLocked = 'The vault was locked meanwhile.'

/** The failure when the cache's file can't be opened now. */
export const notOpened = "velith can't open its data on this device."
