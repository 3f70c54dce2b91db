import { expect, test } from 'vitest'
import { hexDecode, hexEncode, utf8Decode } from './encoding.ts'
import { logLeaf } from './keyLog.ts'
import { leafHash, verifyConsistencyProof, verifyInclusionProof } from './merkle.ts'
import { concatBytes, sha256 } from './primitives.ts'

// The tree that implementations of these logs have long compared themselves by.
const leaves = ['', '00', '10', '2021', '3031', '40414243', '5051525354555657', '606162636465666768696a6b6c6d6e6f'].map(
  hexDecode,
)

const node = (left: Uint8Array, right: Uint8Array) => sha256(concatBytes(Uint8Array.of(1), left, right))
/** The widest full tree that leaves something over. */
const split = (size: number) => 2 ** Math.ceil(Math.log2(size) - 1)

function root(list: Uint8Array[]): Uint8Array {
  if (list.length === 1) return leafHash(list[0]!)
  const at = split(list.length)
  return node(root(list.slice(0, at)), root(list.slice(at)))
}

function inclusion(index: number, list: Uint8Array[]): Uint8Array[] {
  if (list.length === 1) return []
  const at = split(list.length)
  return index < at
    ? [...inclusion(index, list.slice(0, at)), root(list.slice(at))]
    : [...inclusion(index - at, list.slice(at)), root(list.slice(0, at))]
}

function consistency(first: number, list: Uint8Array[], isWhole = true): Uint8Array[] {
  if (first === list.length) return isWhole ? [] : [root(list)]
  const at = split(list.length)
  return first <= at
    ? [...consistency(first, list.slice(0, at), isWhole), root(list.slice(at))]
    : [...consistency(first - at, list.slice(at), false), root(list.slice(0, at))]
}

test('the well-known roots', () => {
  expect(hexEncode(root(leaves))).toBe('5dc9da79a70659a9ad559cb701ded9a2ab9d823aad2f4960cfe370eff4604328')
  expect(hexEncode(root(leaves.slice(0, 7)))).toBe('ddb89be403809e325750d3d263cd78929c2942b7942a34b77e122c9594a74c8c')
})

test('every leaf is proved at its own place of every tree, and nowhere else', () => {
  for (let size = 1; size <= leaves.length; size++) {
    const tree = leaves.slice(0, size)
    for (let index = 0; index < size; index++) {
      const proves = (at: number, leaf: Uint8Array) =>
        verifyInclusionProof(leafHash(leaf), at, size, inclusion(index, tree), root(tree))
      expect(proves(index, tree[index]!)).toBe(true)
      expect(proves(size, tree[index]!)).toBe(false)
      expect(proves(index, hexDecode('ff'))).toBe(false)
      if (size > 1) expect(proves((index + 1) % size, tree[index]!)).toBe(false)
    }
  }
})

test('every tree is proved to continue each shorter one, and no other', () => {
  const rewritten = [hexDecode('ff'), ...leaves.slice(1)]
  for (let second = 1; second <= leaves.length; second++) {
    for (let first = 1; first <= second; first++) {
      const proof = consistency(first, leaves.slice(0, second))
      const check = (before: Uint8Array[], after: Uint8Array[]) =>
        verifyConsistencyProof(first, second, root(before.slice(0, first)), root(after.slice(0, second)), proof)
      expect(check(leaves, leaves)).toBe(true)
      expect(check(rewritten, leaves)).toBe(false)
      expect(check(leaves, rewritten)).toBe(false)
    }
  }
  expect(verifyConsistencyProof(3, 2, root(leaves.slice(0, 3)), root(leaves.slice(0, 2)), [])).toBe(false)
})

test('a leaf is plain ASCII with sorted names, whatever the address holds', () => {
  const entry = { seq: 7, email: 'bjørn"😀\n@a.no', device_id: 'd', action: 'publish', identity_key: 'i', signing_key: 's' }
  expect(utf8Decode(logLeaf({ ...entry, at: 't\u007f' }))).toBe(
    String.raw`{"action":"publish","at":"t\u007f","device_id":"d","email":"bj\u00f8rn\"\ud83d\ude00\n@a.no","identity_key":"i","seq":7,"signing_key":"s"}`,
  )
})
