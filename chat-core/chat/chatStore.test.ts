import { afterEach, expect, test } from 'vitest'
import { createWorkspace } from '../../workspace-server/workspace.ts'
import { bodies, directWith, eventually, INGRID, JONAS, signIn } from './testing/client.ts'

const opened: { close(): void }[] = []
afterEach(() => opened.splice(0).reverse().forEach(one => one.close()))

function open() {
  const workspace = createWorkspace()
  opened.push(workspace)
  const client = async (...[email, world]: [string, Parameters<typeof signIn>[2]?]) => {
    const chat = await signIn(workspace, email, world)
    opened.push({ close: () => chat.getState().close() })
    return chat
  }
  return { workspace, client }
}

test('two people chat live', async () => {
  const { client } = open()
  const [ingrid, jonas] = await Promise.all([client(INGRID), client(JONAS)])
  const ref = directWith(ingrid, JONAS)
  await ingrid.getState().openConversation(ref)
  await jonas.getState().openConversation(ref)
  await eventually(() => expect(jonas.getState().connected).toBe(true))

  await ingrid.getState().send('Hei Jonas')
  await eventually(() => expect(bodies(jonas).at(-1)).toBe('Hei Jonas'))
  await jonas.getState().send('Hei Ingrid')
  await eventually(() => expect(bodies(ingrid).slice(-2)).toEqual(['Hei Jonas', 'Hei Ingrid']))
  expect(ingrid.getState().pending).toEqual([])
})
