/*
 * Checks the cryptographic primitives and the base64 functions, first against published test
 * vectors and then for properties that no vector covers. Keys, messages and results are written as
 * hex and turned into bytes just before each call. The later tests pin down how bad input is
 * answered: opening gives null, verifying gives false, and neither throws. Argon2id and one HKDF
 * case call the hash library directly.
 */
import { argon2id } from '@noble/hashes/argon2.js'
import { hkdf as hkdfBytes } from '@noble/hashes/hkdf.js'
import { expect, test } from 'vitest'
import { base64Decode, base64Encode, hexDecode as hex, hexEncode } from './encoding.ts'
import {
  agree,
  hkdf,
  hmac,
  openDerivedNonce,
  openRandomNonce,
  sealDerivedNonce,
  sealRandomNonce,
  sha256,
  sign,
  verifySignature,
} from './primitives.ts'

const text = (value: string) => new TextEncoder().encode(value)
/**
 * `byte` is a pair of hex digits, so `repeat('0b', 20)` gives 20 bytes, not 20 characters.
 */
const repeat = (byte: string, times: number) => hex(byte.repeat(times))

// The last two rows share one secret and differ in the peer's key, so a result that ignored the
// peer would fail.
test.each([
  [
    'a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4',
    'e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c',
    'c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552',
  ],
  [
    '5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb',
    `09${'00'.repeat(31)}`,
    'de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f',
  ],
  [
    '5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb',
    '8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a',
    '4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742',
  ],
])('X25519 agrees as in RFC 7748 (%s, %s)', (secret, peer, shared) => {
  expect(hexEncode(agree(hex(secret), hex(peer)))).toBe(shared)
})

test.each([
  [
    '9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60',
    'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a',
    '',
    'e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b',
  ],
  [
    '4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb',
    '3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c',
    '72',
    '92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00',
  ],
])('Ed25519 signs as in RFC 8032 (%s)', (secret, publicKey, message, signature) => {
  // Ed25519 derives its nonce from the key and the message, so signing gives the same bytes each
  // time and can be compared with a fixed value.
  expect(hexEncode(sign(hex(secret), hex(message)))).toBe(signature)
  expect(verifySignature(hex(publicKey), hex(signature), hex(message))).toBe(true)
  expect(verifySignature(hex(publicKey), hex(signature), text('another'))).toBe(false)
})

test('HMAC-SHA-256 as in RFC 4231', () => {
  expect(hexEncode(hmac(repeat('0b', 20), text('Hi There')))).toBe(
    'b0344c61d8db38535ca8afceaf0bf12b881dc200c9833da726e9376c2e32cff7',
  )
  expect(hexEncode(hmac(text('Jefe'), text('what do ya want for nothing?')))).toBe(
    '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843',
  )
})

test('HKDF-SHA-256 as in RFC 5869', () => {
  const input = repeat('0b', 22)
  // The info bytes f0 to f9 aren't valid UTF-8, so no text could stand for them. This case
  // therefore passes raw bytes to the library, together with the `sha256` of `primitives.ts`.
  const withSalt = hkdfBytes(sha256, input, hex('000102030405060708090a0b0c'), hex('f0f1f2f3f4f5f6f7f8f9'), 42)
  expect(hexEncode(withSalt)).toBe(
    '3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865',
  )
  // 42 bytes are more than the 32 that one round of SHA-256 yields, so the last 10 come from a
  // second round of expansion.
  expect(hexEncode(hkdf(input, null, '', 42))).toBe(
    '8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8',
  )
})

const gcmKey = 'feffe9928665731c6d6a8f9467308308'.repeat(2)
const gcmText =
  'd9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b391aafd255'
const gcmSealed =
  '522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662898015ad'

// Each row holds name, key, nonce, plaintext, ciphertext, tag and associated data. Only opening is
// compared, because `sealRandomNonce` draws its own nonce and can't be made to repeat a published
// result. Case 16 cuts the text to 120 hex digits, which are 60 bytes, so the last block has only
// 12 of its 16. The ciphertext can be cut alike, since GCM encrypts byte by byte with a key
// stream, but the tag is another.
test.each([
  ['13', '00'.repeat(32), '00'.repeat(12), '', '', '530f8afbc74536b9a963b4f1c4cb738b', undefined],
  [
    '14',
    '00'.repeat(32),
    '00'.repeat(12),
    '00'.repeat(16),
    'cea7403d4d606b6e074ec5d3baf39d18',
    'd0d1c8a799996bf0265b98b5d48ab919',
    undefined,
  ],
  ['15', gcmKey, 'cafebabefacedbaddecaf888', gcmText, gcmSealed, 'b094dac5d93471bdec1a502270e3cc6c', undefined],
  [
    '16',
    gcmKey,
    'cafebabefacedbaddecaf888',
    gcmText.slice(0, 120),
    gcmSealed.slice(0, 120),
    '76fc6ece0f4e1768cddf8853bb2d551b',
    'feedfacedeadbeeffeedfacedeadbeefabaddad2',
  ],
])('AES-256-GCM opens the published case %s', (_name, key, nonce, plaintext, sealed, tag, associated) => {
  // The sealed form is one run of bytes: 12 of nonce, the ciphertext, then 16 of tag.
  const opened = openRandomNonce(hex(key), hex(nonce + sealed + tag), associated === undefined ? undefined : hex(associated))
  // An empty plaintext passes as well, since an empty byte array is truthy; only null skips the
  // encoding and fails the comparison.
  expect(opened && hexEncode(opened)).toBe(plaintext)
})

test('Argon2id as in RFC 9106', () => {
  // `m` counts KiB, and 32 is the least that Argon2 allows for 4 lanes, at 8 for each.
  const options = { t: 3, m: 32, p: 4, dkLen: 32, key: repeat('03', 8), personalization: repeat('04', 12) }
  expect(hexEncode(argon2id(repeat('01', 32), repeat('02', 16), options))).toBe(
    '0d640df58d78766c08c037a34a8b53c9d01ef0452d75b65eb52520e96b01e659',
  )
})

test('sealed bytes open only whole, under their key and what they were bound to', () => {
  const key = repeat('07', 32)
  // The number is what sealing adds to the text: 28 for a nonce of 12 and a tag of 16, or 16 where
  // the nonce is derived and isn't stored.
  const seals = [
    [sealRandomNonce, openRandomNonce, 28],
    [sealDerivedNonce, openDerivedNonce, 16],
  ] as const
  for (const [seal, open, overhead] of seals) {
    const sealed = seal(key, text('Hei'), text('a'))
    expect(open(key, sealed, text('a'))).toEqual(text('Hei'))
    expect(seal(key, text(''), text('a'))).toHaveLength(overhead)
    expect(open(key, sealed, text('b'))).toBeNull()
    expect(open(repeat('08', 32), sealed, text('a'))).toBeNull()
    // Flips one bit. With a random nonce the whole is 12 + 3 + 16 = 31 bytes, and index 14 is the
    // last byte of ciphertext. With a derived one it is 19 bytes, so the index still falls inside.
    expect(open(key, sealed.map((byte, index) => (index === 14 ? byte ^ 1 : byte)), text('a'))).toBeNull()
    // One byte less than the overhead can't hold even an empty text, and has to give null instead
    // of an exception.
    expect(open(key, sealed.subarray(0, overhead - 1), text('a'))).toBeNull()
  }
  // Two copies of one text must not be told apart by their order, nor seen to be the same.
  expect(sealRandomNonce(key, text('Hei'))).not.toEqual(sealRandomNonce(key, text('Hei')))
})

test('malformed keys and signatures verify nothing', () => {
  // The key is one byte short here, and the signature is far too short in the next check. Wrong
  // lengths have to end in false, so that callers needn't catch anything.
  expect(verifySignature(repeat('01', 31), repeat('02', 64), text('Hei'))).toBe(false)
  expect(verifySignature(repeat('00', 32), repeat('02', 3), text('Hei'))).toBe(false)
})

// Missing padding and white space are accepted. In the last row the fifth character carries only 6
// bits, too few for a byte, and is dropped.
test.each([
  ['AQ==', [1]],
  ['AQI=', [1, 2]],
  ['AQI', [1, 2]],
  ['A Q\nI', [1, 2]],
  ['+/+/', [251, 255, 191]],
  // The URL-safe alphabet is not read as the standard one.
  ['-_-_', []],
  ['AQIDB', [1, 2, 3]],
])('base64 %j is %j', (encoded, bytes) => expect([...base64Decode(encoded)]).toEqual(bytes))

test('base64 writes padding and takes any length', () => {
  expect(base64Encode(Uint8Array.of(1))).toBe('AQ==')
  // Values wrap at 256, and as 7 is odd every byte value occurs. The length leaves a remainder of
  // 1 when divided by 3, so the end needs padding too.
  const long = new Uint8Array(100_000).map((_, index) => index * 7)
  expect(base64Encode(long)).toBe(Buffer.from(long).toString('base64'))
  expect(base64Decode(base64Encode(long))).toEqual(long)
})
