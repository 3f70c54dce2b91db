/** What end-to-end encryption costs the page: sending to many devices, and opening a long thread. */
import { ApiClient } from '../chat-core/api/client.ts'
import type { Conversation, Message } from '../chat-core/api/types.ts'
import { base64Decode } from '../chat-core/secure/encoding.ts'
import { createDeviceIdentity, publicKeysOf } from '../chat-core/secure/identity.ts'
import { memoryKeyStorage } from '../chat-core/secure/keyFile.ts'
import {
  agree,
  hmac,
  newAgreementKeyPair,
  newSigningKeyPair,
  randomBytes,
  sealDerivedNonce,
  sign,
  verifySignature,
} from '../chat-core/secure/primitives.ts'
import { createSecureStore } from '../chat-core/secure/store.ts'
import { accountId } from '../common/account.ts'
import { ENVIRONMENTS } from '../common/settings.ts'
import type { Measurement } from './measurement.ts'

const FRAME_MS = 1000 / 60
const REF = 'acme:1'

export default async function measureSecure(): Promise<Measurement[]> {
  return [...(await sending()), ...(await reading())]
}

/** A message to 50 devices, once as strangers and then with sessions. */
async function sending(): Promise<Measurement[]> {
  const directory = createDirectory()
  const emails = Array.from({ length: 51 }, (_, index) => `person${index}@acme.example`)
  // Sending takes only the public half, so the private keys are dropped at once; nobody opens what
  // goes to these devices.
  for (const email of emails) directory.publish(email, publicKeysOf(createDeviceIdentity('PC', 'windows')))
  const { me, client, secure } = await openAccount(directory, 'ingrid@acme.example')
  const sendTo = (people: string[]) => () =>
    secure.encryptForConversation(client, conversationOf([me, ...people]), 'Hei alle sammen')
  // The curves' tables are made once, for the first message of all.
  await sendTo(emails.slice(50))()

  const startFloor = median(times(20, startPrimitives))
  const first = await watched(sendTo(emails.slice(0, 50)))
  // The floor is for one device, so it counts fifty times: with a floor of 2 ms, a message that
  // takes 150 ms has a ratio of 1.5.
  const startRatio = first.total / (50 * startFloor)

  const sealFloor = median(times(200, sealPrimitives))
  const usual: number[] = []
  for (let round = 0; round < 20; round++) {
    // Clears what the directory has spent so far, so that the subtraction below takes away just
    // this round's answers.
    directory.takeTime()
    usual.push((await watched(sendTo(emails.slice(0, 50)))).total - directory.takeTime())
  }
  const sealRatio = median(usual) / (50 * sealFloor)
  return [
    {
      what: 'a secure message to 50 new devices',
      value: `${first.total.toFixed(0)} ms, ${startRatio.toFixed(1)} times its primitives; held the page for ${first.longest.toFixed(0)} ms at most`,
      aim: 'at most 2 times, in slices under 50 ms',
      reached: startRatio <= 2 && first.longest < 50,
    },
    {
      what: 'a secure message to 50 devices with sessions',
      value: `${median(usual).toFixed(1)} ms, ${sealRatio.toFixed(1)} times its primitives`,
      aim: 'at most 7 times',
      reached: sealRatio <= 7,
    },
  ]
}

/**
 * One set of inputs for all rounds. The same 32 bytes serve as key and as content, since only the
 * time matters.
 */
const message = randomBytes(32)
const signing = newSigningKeyPair()
const signature = sign(base64Decode(signing.secretKey), message)
const peer = newAgreementKeyPair()

/** The least that starting one session takes. */
function startPrimitives(): void {
  verifySignature(base64Decode(signing.publicKey), signature, message)
  const own = [newAgreementKeyPair(), newAgreementKeyPair()]
  for (let count = 0; count < 5; count++) agree(base64Decode(own[0]!.secretKey), base64Decode(peer.publicKey))
}

/** The least that sealing a message for one device takes. */
function sealPrimitives(): void {
  hmac(message, message)
  hmac(message, message)
  sealDerivedNonce(message, message, message)
}

/**
 * work must be synchronous: of a promise, only the time until it is returned would count.
 */
function times(rounds: number, work: () => void): number[] {
  return Array.from({ length: rounds }, () => {
    const began = performance.now()
    work()
    return performance.now() - began
  })
}

/**
 * With an even count this is the upper of the two in the middle: of 20 values, the one at index
 * 10.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

/** Two people have written 1,000 messages, three at a time; one of them opens the thread on a device that knows none. */
async function reading(): Promise<Measurement[]> {
  const directory = createDirectory()
  const people = [await openAccount(directory, 'ingrid@acme.example'), await openAccount(directory, 'jonas@acme.example')]
  // A second device of the same person. It publishes its keys before the first message is written,
  // so that the writers find it in the directory and can seal for it too.
  const reader = await openAccount(directory, 'jonas@acme.example')
  const conversation = conversationOf(people.map(person => person.me))
  const messages: Message[] = []
  while (messages.length < 1000) {
    // The writer changes after three messages: 0 to 2 come from the first person, 3 to 5 from the
    // second, 6 to 8 from the first again.
    const writer = people[Math.floor(messages.length / 3) % 2]!
    const { ciphertext } = await writer.secure.encryptForConversation(writer.client, conversation, `Melding ${messages.length}`)
    const message_seq = messages.length + 1
    const message: Message = { message_seq, conversation_id: REF, sender_email: writer.me, created_at: '', body: '', ciphertext }
    messages.push(message)
    // Both people open each message at once, the sender too, so neither falls behind in the
    // conversation. The reader is left out, so that all 1,000 are new to it in the pages below.
    for (const person of people) person.secure.decryptMessages(REF, [message])
  }

  const pages = Array.from({ length: 20 }, (_, page) => {
    const began = performance.now()
    // Page 0 is slice(-50, 1000), the messages 950 to 999; page 1 is slice(-100, 950), and page 19
    // ends with 0 to 49.
    const opened = reader.secure.decryptMessages(REF, messages.slice(-50 * (page + 1), messages.length - 50 * page))
    // A message that fails to open may cost next to nothing and would make the figures look good.
    if (opened.some(message => message.unreadable)) throw new Error('A message did not open')
    return performance.now() - began
  })
  const first = pages.reduce((sum, page) => sum + page)
  const ratio = first / (messages.length * median(times(200, sealPrimitives)))
  const began = performance.now()
  reader.secure.decryptMessages(REF, messages)
  const again = performance.now() - began
  return [
    {
      what: 'opening 1,000 secure messages for the first time, in pages of 50 from the end',
      value: `${first.toFixed(0)} ms, ${ratio.toFixed(1)} times the primitives; ${Math.max(...pages).toFixed(0)} ms for the slowest page`,
      aim: 'at most 7 times',
      reached: ratio <= 7,
    },
    {
      what: 'opening the same 1,000 secure messages again',
      value: `${again.toFixed(1)} ms`,
      aim: 'under a frame',
      reached: again < FRAME_MS,
    },
  ]
}

/**
 * Gives a new device with each call, since the key storage is fresh and in memory. The session is
 * set before accountId is asked about the client, and the storage is attached before the keys are
 * published.
 */
async function openAccount(directory: Directory, me: string) {
  const client = new ApiClient(directory.fetch(me))
  client.setSession({ baseUrl: ENVIRONMENTS.stage, me, cookie: '', company: 'acme', createdAt: '' })
  const { attach, publish, engine } = createSecureStore().getState()
  await attach(memoryKeyStorage(), { accountId: accountId(client), deviceName: 'PC', platform: 'windows' })
  await publish(client)
  return { me, client, secure: engine.forAccount(accountId(client)) }
}

const conversationOf = (emails: string[]): Conversation => ({
  conversation_id: REF,
  mode: 'secure',
  participants: emails.map(member_email => ({ member_email })),
})

type PublishedKeys = ReturnType<typeof publicKeysOf>
type Directory = ReturnType<typeof createDirectory>

/** The key directory without a server behind it, which would be most of what is measured. */
function createDirectory() {
  const devices = new Map<string, PublishedKeys[]>()
  let spent = 0
  const publish = (email: string, keys: PublishedKeys) => devices.set(email, [...(devices.get(email) ?? []), keys])
  const answer = (me: string, url: URL, body: any): unknown => {
    if (url.pathname.endsWith('/claim')) {
      // shift takes the key out of the stored list itself, so no claim gets an entry that an
      // earlier one has taken. An empty list gives undefined, and JSON then leaves the field out.
      const bundles = devices.get(body.email)?.map(({ one_time_prekeys, ...keys }) =>
        ({ ...keys, one_time_prekey: one_time_prekeys.shift() }))
      return { bundles }
    }
    // Any other body means that me publishes keys; without one, the address asks for somebody's
    // devices, or for one's own.
    if (body) publish(me, body)
    return { devices: devices.get(url.searchParams.get('email') ?? me) ?? [] }
  }
  return {
    publish,
    fetch: (me: string) => async (url: string, init: RequestInit) => {
      const began = performance.now()
      const response = Response.json(answer(me, new URL(url), init.body && JSON.parse(String(init.body))))
      spent += performance.now() - began
      return response
    },
    /** What the answers have taken since the last call. */
    takeTime() {
      const time = spent
      spent = 0
      return time
    },
  }
}

/** How long the work takes in all, and the longest time in which nothing else could run. */
async function watched(work: () => Promise<unknown>): Promise<{ total: number; longest: number }> {
  let longest = 0
  let last = performance.now()
  // Runs whenever the thread is free again. Ticks at 1, 2 and 40 ms mean that something held it
  // for about 38 ms.
  const tick = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    timer = setTimeout(tick)
  }
  let timer = setTimeout(tick)
  const began = performance.now()
  await work()
  const total = performance.now() - began
  clearTimeout(timer)
  // Work that held the thread to its very end has had no tick since, so the last gap is added by
  // hand.
  return { total, longest: Math.max(longest, performance.now() - last) }
}
