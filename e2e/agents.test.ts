import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport, type StdioServerParameters } from '@modelcontextprotocol/sdk/client/stdio.js'
import { expect, onTestFinished } from 'vitest'
import { fault, people, signIn, test } from './support/app.ts'
import { press } from './support/page.ts'

/** Starts what the app has written for Kiro, and answers how to call its tools. */
async function startAgent(home: string) {
  const file = join(home, '.kiro/agents/zelto-artifacts-chat.json')
  const { mcpServers } = JSON.parse(readFileSync(file, 'utf8')) as { mcpServers: Record<string, StdioServerParameters> }
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StdioClientTransport(mcpServers['zelto-artifacts-chat']!))
  onTestFinished(() => client.close())
  return async (name: string, given: object, timeout = 60_000) => {
    const { content } = await client.callTool({ name, arguments: { ...given } }, undefined, { timeout })
    return (content as { text: string }[]).map(({ text }) => text)
  }
}

test('an agent outside works on a plan while the person watches, until the company changes', async ({ openApp }) => {
  const home = mkdtempSync(join(tmpdir(), 'zelto-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const { page } = await openApp({ home })
  await signIn(page, people()[0]!)
  await page.getByLabel('Artifacts', { exact: true }).first().click()
  await press(page, 'Koble til Kiro')
  await page.getByText('Kiro er konfigurert. Velg agenten «zelto-artifacts-chat» i Kiro.').waitFor()

  const call = await startAgent(home)
  const tasks = [{ id: 'pakk', title: 'Pakke' }]
  const [saved] = await call('artifacts_save', { document: { title: 'Flytting', format: 'plan', tasks }, idempotency_key: 'flytting-1' })
  const { file: { file_id } } = JSON.parse(saved!) as { file: { file_id: string } }
  await page.getByRole('button', { name: /^Åpne Flytting/ }).waitFor()
  await call('artifacts_claim', { file_id, agent: 'a1' })
  expect(await call('artifacts_claim', { file_id, agent: 'a2' }))
    .toEqual(['Ingen ledige steg på denne siden.', '{"code":"none_free"}'])
  // An agent that gives up on a call tells us, and may make it again.
  await fault({ path: `/files/${file_id}`, method: 'GET', delay: 800, times: 1 })
  await expect(call('artifacts_progress', { file_id, agent: 'a1', step: 'pakk', note: 'Glemt' }, 200)).rejects.toThrow()
  await page.waitForTimeout(1500)
  expect((await call('artifacts_read', { file_id })).join()).not.toContain('Glemt')
  await call('artifacts_open', { file_id })
  await page.frameLocator('iframe').getByText('a1').first().waitFor()

  await page.getByLabel(/konto og innstillinger$/).first().click()
  await press(page, /^Selskap: Solbakken Bakeri/)
  await press(page.getByRole('dialog'), /^Fjordfrakt Transport/)
  await expect.poll(() => call('artifacts_list', {})).toEqual([expect.stringMatching(/^Kontoen er endret\. Trykk «Koble til Kiro»/)])
})
