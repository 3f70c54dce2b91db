import { afterEach, vi } from 'vitest'
import { createWorkspace, type Workspace } from '../../../workspace-server/workspace.ts'
import { parseRef } from '../../api/refs.ts'
import type { ConversationRef, Session } from '../../api/types.ts'
import type { ChatStore, ChatWorld } from '../chatStore.ts'
import { signIn } from './client.ts'

export type Office = ReturnType<typeof withWorkspace>

/** A fresh workspace for each test that asks for one, and clients that end with it. */
export function withWorkspace() {
  let workspace: Workspace | null = null
  const clients = new Set<ChatStore>()
  afterEach(() => {
    for (const chat of clients) chat.getState().close()
    clients.clear()
    workspace?.close()
    workspace = null
  })
  return {
    get workspace(): Workspace {
      return (workspace ??= createWorkspace())
    },
    async signIn(email: string, world: ChatWorld = {}, session?: Session): Promise<ChatStore> {
      const chat = await signIn(this.workspace, email, world, session)
      clients.add(chat)
      return chat
    },
    /** Somebody writes without a client of their own. */
    write(email: string, ref: ConversationRef, ...texts: string[]): void {
      const { company, id } = parseRef(ref)
      for (const body of texts) this.workspace.core.messages.post(email, company, id, { body })
    },
  }
}

/** Waits, not long, until the check passes. */
export const eventually = (check: () => void) => vi.waitFor(check, { timeout: 30_000, interval: 5 })
