// The key transparency log: each signed key list is a revision of its account's label.
import { randomBytes } from 'node:crypto'

import { bigEndian, concat, sha256 } from '../signatures.mjs'
import { state } from '../state.mjs'
import { issue, newAuthority, trustIn } from './certificates.mjs'
import { coPathTo, rootOf } from './tree.mjs'
import { prove, vrfPublicKey } from './vrf.mjs'

const domain = 'kt.example'
const keyListKind = 1

let log

const seconds = () => Math.floor(Date.now() / 1000)
const seed = () => Buffer.from(log.seed, 'hex')
const labelOf = userId => `uid:${userId}`

const proofs = new Map()

function proofOf(userId) {
  if (!proofs.has(userId)) proofs.set(userId, prove(seed(), labelOf(userId)))
  return proofs.get(userId)
}

const indexOf = (userId, revision) => concat(proofOf(userId).output.subarray(0, 28), bigEndian(revision, 4))

const leaves = () =>
  log.revisions.map(({ userId, revision, kind, value, minEpochId }) => {
    const index = indexOf(userId, revision)
    return { index, hash: sha256([0], index, [kind], sha256(value), bigEndian(minEpochId, 8)) }
  })

function commitEpoch() {
  const id = (log.epoch?.id ?? 0) + 1
  const previousChainHash = log.epoch?.chainHash ?? '0'.repeat(64)
  const root = rootOf(leaves())
  const chainHash = sha256(Buffer.from(previousChainHash, 'hex'), root).toString('hex')
  const now = seconds()
  const base = `${id}.1.${domain}`
  const names = [`${chainHash.slice(0, 32)}.${chainHash.slice(32)}.${now}.${base}`, `epoch.${base}`]
  log.epoch = {
    id,
    rootHash: root.toString('hex'),
    chainHash,
    previousChainHash,
    issuanceTime: new Date(now * 1000).toISOString(),
    certificate: issue(log.authority, names, now),
  }
}

/** Without this call there is no log, and the functions below give nothing. */
export function startLog() {
  log = state.log ??= {
    seed: randomBytes(32).toString('hex'),
    authority: newAuthority(seconds()),
    revisions: [],
  }
  if (!log.epoch) commitEpoch()
  for (const { id, keys } of Object.values(state.accounts))
    if (keys?.signedKeyList && revisionsOf(id).length === 0) publish(id, keys.signedKeyList)
}

export const announcedLog = () => log && { domain, vrfPublicKey: vrfPublicKey(seed()).toString('hex') }

export const trust = () => log && trustIn(log.authority)

const revisionsOf = userId => log.revisions.filter(revision => revision.userId === userId)

export function publish(userId, { data, signature }) {
  if (!log) return
  const revision = revisionsOf(userId).length
  log.revisions.push({
    userId,
    revision,
    kind: keyListKind,
    value: data,
    signature,
    minEpochId: log.epoch.id + 1,
  })
  commitEpoch()
}

export function history(userId, fromRevision) {
  if (!log) return
  if (Date.now() - Date.parse(log.epoch.issuanceTime) >= 3_600_000) commitEpoch()
  const tree = leaves()
  const revisions = revisionsOf(userId)
  const pathTo = revision => coPathTo(tree, indexOf(userId, revision))
  return {
    formatVersion: 1,
    vrfPublicKey: announcedLog().vrfPublicKey,
    epoch: log.epoch,
    label: labelOf(userId),
    vrfProof: proofOf(userId).proof.toString('hex'),
    revisions: revisions
      .slice(fromRevision)
      .map(({ userId, ...shown }) => ({ ...shown, coPath: pathTo(shown.revision) })),
    nextAbsence: pathTo(revisions.length),
    pending: false,
  }
}

export function lookUp(userId, pending) {
  if (!log) return null
  const { formatVersion, epoch, vrfProof, revisions, nextAbsence } = history(userId, 0)
  return { formatVersion, epoch, vrfProof, newest: revisions.at(-1) ?? null, nextAbsence, pending }
}
