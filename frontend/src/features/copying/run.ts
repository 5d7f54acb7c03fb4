// Carries a plan out: all of it is sealed and stored in one batch, or nothing.
import type { Plan } from './plan'

/** Plans again with what is true by now, and refuses when that is less than what the person has agreed to. */
export function runCopy(_agreed: Plan): Promise<Plan> {
  throw new Error('to come')
}
