// A certificate authority (RFC 5280) whose leaves carry signed certificate timestamps (RFC 6962).
import { createPublicKey, randomBytes, sign, X509Certificate } from 'node:crypto'

import { bigEndian, concat, newPrivateKey, sha256 } from '../signatures.mjs'

const day = 86_400

function der(tag, ...parts) {
  const content = concat(...parts)
  const size = content.length
  return concat(
    [tag],
    size < 128 ? [size] : size < 256 ? [0x81, size] : [0x82, ...bigEndian(size, 2)],
    content,
  )
}

const sequence = (...parts) => der(0x30, ...parts)
const oid = hex => der(6, Buffer.from(hex, 'hex'))
const yes = der(1, [0xff])
const extension = (id, value, isCritical) => sequence(oid(id), isCritical ? yes : [], der(4, value))
const commonName = name => sequence(der(0x31, sequence(oid('550403'), der(0x0c, name))))
const utcTime = seconds => der(0x17, new Date(seconds * 1000).toISOString().replace(/^..|[-T:]|\.\d+/g, ''))
const withLength = (size, bytes) => concat(bigEndian(bytes.length, size), bytes)

const ecdsaWithSha256 = sequence(oid('2a8648ce3d040302'))
const basicConstraints = extension('551d13', sequence(yes), true)
const signsCertificates = extension('551d0f', der(3, [1, 6]), true)
const forServers = extension('551d25', sequence(oid('2b06010505070301')))
const alternativeNames = names => extension('551d11', sequence(...names.map(name => der(0x82, name))))
const timestampList = list => extension('2b06010401d679020402', der(4, withLength(2, concat(...list))))

const newParty = name => ({ name, key: newPrivateKey('ec', { namedCurve: 'P-256' }) })
const publicKeyInfo = ({ key }) => createPublicKey(key).export({ type: 'spki', format: 'der' })

/** Gives what is to be signed, for any extensions. */
function draft(subject, issuer, from, days) {
  const serial = der(2, [1], randomBytes(8))
  const validity = sequence(utcTime(from - 3600), utcTime(from + days * day))
  const names = [commonName(issuer.name), validity, commonName(subject.name), publicKeyInfo(subject)]
  return (...extensions) =>
    sequence(der(0xa0, der(2, [2])), serial, ecdsaWithSha256, ...names, der(0xa3, sequence(...extensions)))
}

const toPem = (toBeSigned, issuer) =>
  new X509Certificate(
    sequence(toBeSigned, ecdsaWithSha256, der(3, [0], sign('sha256', toBeSigned, issuer.key))),
  ).toString()

export function newAuthority(now) {
  const [root, issuer] = ['Stand-in Root', 'Stand-in Issuer'].map(newParty)
  for (const party of [root, issuer])
    party.certificate = toPem(draft(party, root, now, 3650)(basicConstraints, signsCertificates), root)
  return { root, issuer, operators: ['First Operator', 'Second Operator'].map(newParty) }
}

function timestamp(operator, issuer, toBeSigned, now) {
  const time = bigEndian(now * 1000, 8)
  const entry = concat([0, 0], time, [0, 1], sha256(publicKeyInfo(issuer)), withLength(3, toBeSigned), [0, 0])
  const signature = withLength(2, sign('sha256', entry, operator.key))
  return withLength(2, concat([0], sha256(publicKeyInfo(operator)), time, [0, 0], [4, 3], signature))
}

/** A leaf for these DNS names and its issuer, as PEM. */
export function issue({ issuer, operators }, names, now) {
  const leaf = draft(newParty('Epoch'), issuer, now, 90)
  const extensions = [forServers, alternativeNames(names)]
  const timestamps = operators.map(operator => timestamp(operator, issuer, leaf(...extensions), now))
  return toPem(leaf(...extensions, timestampList(timestamps)), issuer) + issuer.certificate
}

/** What a client has to trust for this authority's leaves to pass. */
export const trustIn = ({ root, operators }) => ({
  roots: root.certificate,
  ctLogs: operators.map(operator => ({
    operator: operator.name,
    description: `The log of ${operator.name}`,
    key: publicKeyInfo(operator).toString('base64'),
    retiredAt: null,
  })),
  distrustedKeys: [],
  cloudLogs: [],
})
