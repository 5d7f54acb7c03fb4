import { counted } from '@/ui/words'

/** By the rule of security keys: at least 4 characters, at most 63 bytes. */
export const pinFault = (pin: string) =>
  [...pin].length < 4 || new TextEncoder().encode(pin).length > 63
    ? 'A security key PIN is 4 to 63 characters long.'
    : ''

/** How many wrong PINs in a row a security key allows before it blocks its PIN. */
export const allTries = 8

/** How many tries are left, for the user to read. Gives no text before a try has been lost. */
export const triesLeft = (count: number) => count < allTries && `${counted(count, 'try', 'tries')} left`
