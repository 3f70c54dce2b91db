import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { SavedAccount } from '../common/records.ts'
import { createArtifactTools } from './artifactTools.ts'
import { createFakePlatform } from './testing/fakePlatform.ts'

const program = join(tmpdir(), 'build', 'electron.js')
const beside = (name: string) => join(dirname(program), name)

test.each<[NodeJS.Platform, boolean, string[], object]>([
  ['linux', false, [program], {}],
  ['darwin', true, [], {}],
  // Electron hears nothing on its standard input there, unless it runs as Node.
  ['win32', false, [beside('agentTools.js')], { ELECTRON_RUN_AS_NODE: '1' }],
  ['win32', true, [beside('agentTools.js')], { ELECTRON_RUN_AS_NODE: '1' }],
])('how an agent starts the tools on %s, packaged: %s', async (os, isPackaged, scripts, environment) => {
  const home = mkdtempSync(join(tmpdir(), 'zelto-agent-'))
  const { platform } = createFakePlatform({ os, isPackaged })
  platform.app.getPath = () => home
  const account = { baseUrl: 'https://stage.zelto.localhost', me: 'kari@fjord.no', company: 'fjord' } as SavedAccount
  const tools = createArtifactTools({
    platform,
    accounts: () => ({ jars: null!, state: { session: { version: 2, active: 0, accounts: [account] } } as never }),
    chat: () => ({ send() {} }) as never,
    profile: home,
    program,
    startThread: () => null!,
    log: () => '',
  })
  await tools.install()
  const { name } = await tools.connectKiro()
  tools.close()
  const { mcpServers } = JSON.parse(readFileSync(join(home, '.kiro', 'agents', `${name}.json`), 'utf8'))
  rmSync(home, { recursive: true })
  const { args, env } = mcpServers[name]
  expect(args).toEqual([...scripts, '--zelto-artifacts-mcp'])
  expect(env).toMatchObject(environment)
  expect('ELECTRON_RUN_AS_NODE' in env).toBe(os === 'win32')
})
