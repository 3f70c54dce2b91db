/**
 * Plays one exchange between two devices with nothing but Node's own `crypto`, and writes down every key and byte.
 * `exchange.test.ts` replays it: the engine has to answer the very same bytes, so that it still understands
 * what was written years ago, and so does every other client.
 *
 *     node chat-core/secure/testing/recordExchange.mjs > chat-core/secure/testing/exchange.json
 */
import {
  createCipheriv,
  createHmac,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  randomBytes,
  sign,
} from 'node:crypto'

const b64 = bytes => Buffer.from(bytes).toString('base64')
const bytes = text => Buffer.from(text, 'base64')

const DER = {
  x25519: { secret: '302e020100300506032b656e04220420', public: '302a300506032b656e032100' },
  ed25519: { secret: '302e020100300506032b657004220420', public: '302a300506032b6570032100' },
}
const secretKey = (curve, raw) =>
  createPrivateKey({ key: Buffer.concat([Buffer.from(DER[curve].secret, 'hex'), raw]), format: 'der', type: 'pkcs8' })
const publicKey = (curve, raw) =>
  createPublicKey({ key: Buffer.concat([Buffer.from(DER[curve].public, 'hex'), raw]), format: 'der', type: 'spki' })

function newPair(curve = 'x25519') {
  const raw = randomBytes(32)
  const spki = createPublicKey(secretKey(curve, raw)).export({ format: 'der', type: 'spki' })
  return { publicKey: b64(spki.subarray(-32)), secretKey: b64(raw) }
}

const agree = (own, peer) =>
  diffieHellman({ privateKey: secretKey('x25519', bytes(own)), publicKey: publicKey('x25519', bytes(peer)) })
const hkdf = (input, salt, info, length) => Buffer.from(hkdfSync('sha256', input, salt, info, length))
const hmac = (key, byte) => createHmac('sha256', key).update(Buffer.of(byte)).digest()

function seal(messageKey, plaintext, associated) {
  const nonce = hkdf(messageKey, Buffer.alloc(0), 'zelto/e2ee/msg-nonce/1', 12)
  const cipher = createCipheriv('aes-256-gcm', messageKey, nonce).setAAD(associated)
  return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()])
}

function rootStep(rootKey, ownSecret, peerKey) {
  const derived = hkdf(agree(ownSecret, peerKey), rootKey, 'zelto/ratchet/root/1', 64)
  return [derived.subarray(0, 32), derived.subarray(32)]
}

/** The messages of one chain, as their sender writes them. */
function writeChain(chainKey, pair, previousCount, texts, ad) {
  return texts.map((text, n) => {
    const messageKey = hmac(chainKey, 1)
    chainKey = hmac(chainKey, 2)
    const header = { dh: pair.publicKey, pn: previousCount, n }
    const associated = Buffer.concat([ad, Buffer.from(`${header.dh}|${header.pn}|${header.n}`)])
    return { text, header, ciphertext: b64(seal(messageKey, Buffer.from(text), associated)) }
  })
}

const device = deviceId => ({ deviceId, identity: newPair(), signing: newPair('ed25519') })
const kari = device('a1a1a1a1a1a1a1a1a1a1a1a1')
const ola = { ...device('b2b2b2b2b2b2b2b2b2b2b2b2'), signedPrekey: newPair(), oneTimePrekey: newPair() }
const signature = sign(null, bytes(ola.signedPrekey.publicKey), secretKey('ed25519', bytes(ola.signing.secretKey)))

// Kari starts the session and writes three messages.
const ephemeral = newPair()
const startSecret = hkdf(
  Buffer.concat([
    Buffer.alloc(32, 0xff),
    agree(kari.identity.secretKey, ola.signedPrekey.publicKey),
    agree(ephemeral.secretKey, ola.identity.publicKey),
    agree(ephemeral.secretKey, ola.signedPrekey.publicKey),
    agree(ephemeral.secretKey, ola.oneTimePrekey.publicKey),
  ]),
  Buffer.alloc(32),
  'zelto/x3dh/sk/v01',
  32,
)
const ad = Buffer.concat([
  bytes(kari.identity.publicKey),
  bytes(ola.identity.publicKey),
  Buffer.from(`${kari.deviceId}\0${ola.deviceId}`),
])
const kariFirst = newPair()
const [root1, chain1] = rootStep(startSecret, kariFirst.secretKey, ola.signedPrekey.publicKey)
const first = writeChain(chain1, kariFirst, 0, ['Hei', 'Har du fått nøkkelen?', 'Møte kl. 14 ☕'], ad)

// Ola answers with two, and Kari writes once more: each turn starts both chains anew.
const olaFirst = newPair()
const [root2, chain2] = rootStep(root1, olaFirst.secretKey, kariFirst.publicKey)
const answers = writeChain(chain2, olaFirst, 0, ['Ja', 'Vi ses'], ad)
const kariSecond = newPair()
const [, chain3] = rootStep(root2, kariSecond.secretKey, olaFirst.publicKey)
const last = writeChain(chain3, kariSecond, first.length, ['Fint'], ad)

console.log(JSON.stringify({
  kari: { ...kari, drawn: [ephemeral.secretKey, kariFirst.secretKey, kariSecond.secretKey] },
  ola: { ...ola, signature: b64(signature), drawn: [olaFirst.secretKey] },
  first,
  answers,
  last,
}, null, 2))
