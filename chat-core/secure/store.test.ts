import { afterEach, beforeEach, expect, test } from 'vitest'
import { createWorkspace, type Workspace } from '../../workspace-server/workspace.ts'
import { INGRID, JONAS } from '../chat/testing/client.ts'
import { openDevice, secureConversation } from './testing/device.ts'

let workspace: Workspace
beforeEach(() => void (workspace = createWorkspace()))
afterEach(() => workspace.close())

test('people with several devices read each other everywhere, also after a restart', async () => {
  const ingrid = await openDevice(workspace, INGRID)
  const ingridsOther = await openDevice(workspace, INGRID)
  const jonas = await openDevice(workspace, JONAS)
  const ref = await secureConversation(ingrid, JONAS)
  await ingrid.say(ref, 'Hei Jonas')
  await jonas.say(ref, 'Hei Ingrid')
  await ingridsOther.say(ref, 'Jeg sitter på toget')
  const said = ['Hei Jonas', 'Hei Ingrid', 'Jeg sitter på toget']
  for (const device of [ingrid, ingridsOther, jonas]) expect(await device.read(ref)).toEqual(said)

  await jonas.store.getState().detach()
  const restarted = await openDevice(workspace, JONAS, { storage: jonas.storage })
  await ingrid.say(ref, 'God tur')
  expect(await restarted.read(ref)).toEqual([...said, 'God tur'])
})
