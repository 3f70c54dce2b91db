/** Tells an agent program on this machine how to reach the artifact tools. */
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord } from '../chat-core/values.ts'
import { CONNECTION_VARIABLE } from './connection.ts'
import type { Grant } from './service.ts'

type Setup = {
  /** The person's home folder, and the app's own. */
  home: string
  userData: string
  /** Of the agent, as the person chooses it there. */
  name: string
  /** Ends the key of another account, so it is asked only when nothing stands in the way. */
  server: () => Grant
  /** What else the program needs in its environment. */
  environment?: Readonly<Record<string, string>>
  /** Writes a file whole, readable by the person alone. */
  writeFile: (path: string, content: string) => Promise<void>
}

/**
 * Adds an agent to Kiro. The key stays in a file of our own, and the configuration only names that file: configurations
 * are shared, shown and backed up.
 */
export async function connectKiro({ home, userData, name, server, environment, writeFile }: Setup): Promise<{ name: string }> {
  const path = join(home, '.kiro', 'agents', `${name}.json`)
  const configuration = await readConfiguration(path)
  const { command, args, connection } = server()
  const connectionFile = join(userData, 'artifact-agent.json')
  await writeFile(connectionFile, JSON.stringify(connection))
  const tool = `@${name}`
  const tools = Array.isArray(configuration['tools']) ? configuration['tools'] : []
  const servers = isRecord(configuration['mcpServers']) ? configuration['mcpServers'] : {}
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, `${JSON.stringify(
    {
      description: 'Finner, leser og skriver planer, design og dokumenter i Zelto sammen med teamet.',
      ...configuration,
      name,
      tools: tools.includes(tool) ? tools : [...tools, tool],
      mcpServers: {
        ...servers,
        [name]: {
          ...(isRecord(servers[name]) && servers[name]),
          command,
          args,
          env: { ...environment, [CONNECTION_VARIABLE]: connectionFile },
        },
      },
    },
    null,
    2,
  )}\n`)
  return { name }
}

/** What stands there may be somebody's work, so a file that can't be understood is left alone. */
async function readConfiguration(path: string): Promise<Record<string, unknown>> {
  let text: string
  try {
    text = await readFile(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw unreadable(path, error)
  }
  try {
    const configuration: unknown = JSON.parse(text)
    if (isRecord(configuration)) return configuration
  } catch (error) {
    throw unreadable(path, error)
  }
  throw unreadable(path)
}

const unreadable = (path: string, cause?: unknown) =>
  new Error(`Kiro-oppsettet i ${path} kan ikke leses. Rett eller slett filen, og koble til på nytt.`, { cause })
