// A team's key chain, as far as a server checks it: one new link at a time.
import { isDeepStrictEqual } from 'node:util'

import { bytesOf, lengthPrefixed, sha256, verifies } from './signatures.mjs'

const hash = (...fields) => sha256(lengthPrefixed(...fields)).toString('base64')

export const signingEncoding = (teamId, link) =>
  lengthPrefixed(
    'velith-team-key-link-v1',
    teamId,
    link.seq,
    link.prevHash,
    link.tekVersion,
    link.tekCommitment,
    link.signerUserId,
    link.members.length,
    ...link.members.flatMap(({ userId, signingPublicKey, admin }) => [
      userId,
      signingPublicKey,
      admin ? 1 : 0,
    ]),
  )

export function linkHash(teamId, link) {
  const digest = hash('velith-team-key-digest-v1', signingEncoding(teamId, link), link.signature)
  return hash('velith-team-key-chain-v1', teamId, link.seq, link.prevHash, digest)
}

export function membersAfter(members, { kind, userId, signingPublicKey, admin }) {
  const others = members.filter(member => member.userId !== userId)
  if (kind === 'revoke') return others
  return [...others, { userId, signingPublicKey, admin }].sort((a, b) => (a.userId < b.userId ? -1 : 1))
}

function isDigest(text) {
  try {
    return bytesOf(text).length === 32
  } catch {
    return false
  }
}

/** Whether this account signed the link, and it follows the chain with these members and the same key or the next. */
export function follows(teamId, chain, link, { signer, members, hasNewKey }) {
  const head = chain.at(-1)
  const expected = {
    seq: chain.length + 1,
    prevHash: head ? linkHash(teamId, head) : '',
    tekVersion: (head?.tekVersion ?? 0) + (hasNewKey ? 1 : 0),
    tekCommitment: hasNewKey ? link?.tekCommitment : head.tekCommitment,
    members,
    signerUserId: signer.id,
    signature: link?.signature,
  }
  return (
    isDeepStrictEqual(link, expected) &&
    verifies(signer.keys?.signingPublicKey, signingEncoding(teamId, link), link.signature) &&
    isDigest(link.tekCommitment)
  )
}
