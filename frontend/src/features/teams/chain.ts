// What the page reads of a team's key chain. The back end verifies it.
import type { LinkStub, TeamKeyLink } from '@/bridge/commands.gen'

export type KeyChain = (TeamKeyLink | LinkStub)[]

export const headOf = (chain: KeyChain) => chain.at(-1) as TeamKeyLink

export const lists = ({ members }: TeamKeyLink, userId: string) =>
  members.some(member => member.userId === userId)

/**
 * Whether somebody who isn't in the team any more has had its present key. People who declined had it in their
 * invitation.
 */
export function isRotationDue(chain: KeyChain): boolean {
  const head = headOf(chain)
  return chain.some(
    link =>
      'members' in link &&
      link.tekVersion === head.tekVersion &&
      link.members.some(({ userId }) => !lists(head, userId)),
  )
}
