const shortestPassword = 8

/** Characters as people count them. */
export const lengthOf = (text: string) => [...text].length

export const passwordFault = (password: string): string =>
  lengthOf(password) < shortestPassword ? `A password needs at least ${shortestPassword} characters.` : ''

export const repeatFault = (password: string, repeated: string): string =>
  password === repeated ? '' : 'Passwords do not match'

/** The words of a recovery key that somebody has typed, whatever stands between them, such as their numbers. */
export const recoveryWords = (text: string) => text.toLowerCase().match(/[a-z]+/g) ?? []

export const isRecoveryKey = (text: string) => recoveryWords(text).length === 24
