// The prover of ECVRF-EDWARDS25519-SHA512-TAI (RFC 9381).
import { createHash } from 'node:crypto'

import { ed25519 } from '@noble/curves/ed25519.js'
import { bytesToNumberLE, numberToBytesLE } from '@noble/curves/utils.js'

import { concat } from '../signatures.mjs'

const { Point } = ed25519
const order = Point.Fn.ORDER

const sha512 = (...parts) =>
  createHash('sha512')
    .update(concat(...parts))
    .digest()
const suiteHash = (step, ...parts) => sha512([3, step], ...parts, [0])

function encodeToCurve(publicKey, input) {
  for (let counter = 0; ; ++counter) {
    try {
      return Point.fromBytes(suiteHash(1, publicKey, input, [counter]).subarray(0, 32)).clearCofactor()
    } catch {
      // About every second candidate is no point.
    }
  }
}

export const vrfPublicKey = seed => Buffer.from(ed25519.getPublicKey(seed))

export function prove(seed, input) {
  const { scalar, prefix, pointBytes } = ed25519.utils.getExtendedPublicKey(seed)
  const h = encodeToCurve(pointBytes, input)
  const gamma = h.multiply(scalar)
  const nonce = bytesToNumberLE(sha512(prefix, h.toBytes())) % order
  const points = [h, gamma, Point.BASE.multiply(nonce), h.multiply(nonce)].map(point => point.toBytes())
  const challenge = suiteHash(2, pointBytes, ...points).subarray(0, 16)
  const s = (nonce + bytesToNumberLE(challenge) * scalar) % order
  return {
    proof: concat(gamma.toBytes(), challenge, numberToBytesLE(s, 32)),
    output: suiteHash(3, gamma.clearCofactor().toBytes()),
  }
}
