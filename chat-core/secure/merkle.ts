/** Proofs of a Merkle tree in the form of RFC 9162: an append-only list that can't be rewritten unnoticed. */
import { concatBytes, sha256 } from './primitives.ts'

export const leafHash = (leaf: Uint8Array): Uint8Array => sha256(concatBytes(Uint8Array.of(0), leaf))

const nodeHash = (left: Uint8Array, right: Uint8Array) => sha256(concatBytes(Uint8Array.of(1), left, right))

/** Whether the leaf stands at this index of the tree with this root (RFC 9162, 2.1.3.2). */
export function verifyInclusionProof(
  leaf: Uint8Array,
  index: number,
  treeSize: number,
  auditPath: Uint8Array[],
  root: Uint8Array,
): boolean {
  if (index < 0 || index >= treeSize) return false
  const way = climb(index, treeSize - 1)
  let hash = leaf
  for (const sibling of auditPath) {
    if (way.atTop()) return false
    hash = way.step() === 'right' ? nodeHash(sibling, hash) : nodeHash(hash, sibling)
  }
  return way.atTop() && sameBytes(hash, root)
}

/** Whether the second tree begins with the whole first one (RFC 9162, 2.1.4.2). */
export function verifyConsistencyProof(
  first: number,
  second: number,
  firstRoot: Uint8Array,
  secondRoot: Uint8Array,
  proof: Uint8Array[],
): boolean {
  if (first === second) return proof.length === 0 && sameBytes(firstRoot, secondRoot)
  if (first === 0) return proof.length === 0
  if (first < 0 || first > second || proof.length === 0) return false

  // A first tree of full width is itself a node of the second, so the proof leaves it out.
  const [start, ...path] = isPowerOfTwo(first) ? [firstRoot, ...proof] : proof
  if (!start) return false
  const way = climb(first - 1, second - 1)
  way.skipRightTurns()
  let older = start
  let newer = start
  for (const sibling of path) {
    if (way.atTop()) return false
    if (way.step() === 'right') {
      older = nodeHash(sibling, older)
      newer = nodeHash(sibling, newer)
    } else {
      newer = nodeHash(newer, sibling)
    }
  }
  return way.atTop() && sameBytes(older, firstRoot) && sameBytes(newer, secondRoot)
}

/** The way from a node up to the root, told by its own index and the last one of its row. */
function climb(index: number, last: number) {
  const up = () => {
    index = Math.floor(index / 2)
    last = Math.floor(last / 2)
  }
  return {
    atTop: () => last === 0,
    /** Which child the node is of the next parent with two. */
    step(): 'left' | 'right' {
      if (index % 2 === 0 && index !== last) {
        up()
        return 'left'
      }
      // A last node without a sibling stands in for its parent.
      while (index % 2 === 0 && index !== 0) up()
      up()
      return 'right'
    },
    skipRightTurns() {
      while (index % 2 === 1) up()
    },
  }
}

const isPowerOfTwo = (size: number) => Number.isInteger(Math.log2(size))

const sameBytes = (a: Uint8Array, b: Uint8Array) => a.length === b.length && a.every((byte, at) => byte === b[at])
