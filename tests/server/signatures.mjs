import { createHash, createPublicKey, generateKeyPairSync, sign, verify } from 'node:crypto'

export const sha256 = (...parts) =>
  createHash('sha256')
    .update(concat(...parts))
    .digest()

export const concat = (...parts) => Buffer.concat(parts.map(part => Buffer.from(part)))

export function littleEndian(number, size) {
  const bytes = Buffer.alloc(8)
  bytes.writeBigInt64LE(BigInt(number))
  return bytes.subarray(0, size)
}

export const bigEndian = (number, size) => littleEndian(number, size).reverse()

/** Each field after its length; numbers as decimal text. */
export const lengthPrefixed = (...fields) =>
  concat(
    ...fields
      .map(field => (Buffer.isBuffer(field) ? field : Buffer.from(String(field))))
      .flatMap(bytes => [littleEndian(bytes.length, 8), bytes]),
  )

/** As PEM. */
export const newPrivateKey = (type = 'ed25519', options) =>
  generateKeyPairSync(type, options).privateKey.export({ type: 'pkcs8', format: 'pem' })

/** The 32 bytes of an Ed25519 or X25519 key, in Base64. */
export const publicKeyOf = privateKey =>
  Buffer.from(createPublicKey(privateKey).export({ format: 'jwk' }).x, 'base64url').toString('base64')

export const signed = (privateKey, message) => sign(null, Buffer.from(message), privateKey).toString('base64')

/**
 * The bytes of a text in Base64. Node also reads other spellings of them, which devices refuse: with a link spelled like
 * that, whoever leaves a team would shut it for all who stay.
 */
export function bytesOf(text) {
  const bytes = Buffer.from(text, 'base64')
  if (bytes.toString('base64') !== text) throw new Error('This is not standard Base64')
  return bytes
}

/** The points of small order, in hex and without the bit for their sign. */
const smallPoints = new Set([
  '0000000000000000000000000000000000000000000000000000000000000000',
  '0100000000000000000000000000000000000000000000000000000000000000',
  '26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05',
  'c7176a703d4dd84fba3c0b760d10670f2a2053fa2c39ccc64ec7fd7792ac037a',
  'ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f',
])

function beginsWithSmallPoint(bytes) {
  const point = Buffer.from(bytes.subarray(0, 32))
  point[31] &= 127
  return smallPoints.has(point.toString('hex'))
}

/** In the strict form, as devices verify: Node alone also takes points of small order. */
export function verifies(publicKey, message, signature) {
  try {
    const [keyBytes, bytes] = [bytesOf(publicKey), bytesOf(signature)]
    const key = { kty: 'OKP', crv: 'Ed25519', x: keyBytes.toString('base64url') }
    return (
      ![keyBytes, bytes].some(beginsWithSmallPoint) &&
      verify(null, Buffer.from(message), { key, format: 'jwk' }, bytes)
    )
  } catch {
    return false
  }
}

/** What the writer of a record signs. */
export const recordMessage = (record, writerId) =>
  lengthPrefixed(
    record.id,
    writerId,
    record.cekVersion,
    record.encryptedCek,
    record.cekNonce,
    record.encryptedPayload,
    record.payloadNonce,
    record.payloadAad,
  )

export const keyListMessage = data => `velith-skl-v1\n${data}`

export const keyListData = (userId, { signingPublicKey, x25519PublicKey }, createdAt) =>
  JSON.stringify({ v: 1, userId, signingPublicKey, x25519PublicKey, flags: 0, createdAt })
