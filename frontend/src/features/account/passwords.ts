const shortestPassword = 8

/** Characters as people count them. */
export const lengthOf = (text: string) => [...text].length

export const passwordFault = (password: string): string =>
  lengthOf(password) < shortestPassword ? `A password needs at least ${shortestPassword} characters.` : ''

export const repeatFault = (password: string, repeated: string): string =>
  password === repeated ? '' : 'Passwords do not match'

/** The words of a recovery key that somebody has typed, whatever the spaces and capitals. */
export const recoveryWords = (text: string) => text.toLowerCase().split(/\s+/).filter(Boolean)

export function isRecoveryKey(text: string): boolean {
  const words = recoveryWords(text)
  return words.length === 24 && words.every(word => /^[a-z]+$/.test(word))
}
