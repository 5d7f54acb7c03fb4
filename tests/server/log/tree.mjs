// A sparse Merkle tree of 256 levels, computed from its leaves ({index, hash}) whenever it is asked.
import { sha256 } from '../signatures.mjs'

const empty = Buffer.alloc(32)
const bitAt = (bytes, level) => (bytes[level >> 3] >> (7 - (level & 7))) & 1
const onSide = (leaves, level, side) => leaves.filter(({ index }) => bitAt(index, level) === side)

export function rootOf(leaves, level = 0) {
  if (leaves.length === 0) return empty
  if (level === 256) return leaves[0].hash
  return sha256([1], ...[0, 1].map(side => rootOf(onSide(leaves, level, side), level + 1)))
}

export function coPathTo(leaves, index) {
  const bitmap = Buffer.alloc(32)
  const siblings = []
  for (let level = 0; level < 256; ++level) {
    const side = bitAt(index, level)
    const beside = onSide(leaves, level, 1 - side)
    leaves = onSide(leaves, level, side)
    if (beside.length === 0) continue
    bitmap[level >> 3] |= 0x80 >> (level & 7)
    siblings.push(rootOf(beside, level + 1).toString('hex'))
  }
  return { bitmap: bitmap.toString('hex'), siblings }
}
