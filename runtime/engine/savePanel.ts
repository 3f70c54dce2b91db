import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import type { SaveDialogOptions } from '../../desktop/platform.ts'
import type { BlankPage, Engine } from './chromium.ts'

type Request = { name: 'open' | 'create' | 'save'; folder: string; file: string; replace: boolean } | { name: 'cancel' }
type Contents = { folder: string; folders: string[]; file: string; problem: string; replaces: boolean }

/** Asks in a window of its own where a file goes. The engine has such a panel too, but keeps the answer to itself. */
export async function askWhereToSave(
  engine: Engine,
  { defaultPath }: SaveDialogOptions,
): Promise<{ canceled: boolean; filePath: string }> {
  const page = await engine.openPage()
  const { session, windowId } = page
  return new Promise(resolve => {
    const cancelled = { canceled: true, filePath: '' }
    void session.ended.then(() => resolve(cancelled))
    const finish = (answer: typeof cancelled) => {
      resolve(answer)
      void page.close().catch(() => {})
    }
    const show = (contents: Contents) =>
      session.send('Runtime.evaluate', { expression: `show(${JSON.stringify(contents)})` }).catch(() => finish(cancelled))

    session.on('Runtime.bindingCalled', ({ payload }: { payload: string }) => {
      const request = JSON.parse(payload) as Request
      if (request.name === 'cancel') return finish(cancelled)
      const { contents, path } = answerPanel(request)
      if (path) finish({ canceled: false, filePath: path })
      else void show(contents)
    })
    session.on('Page.loadEventFired', () => {
      // A machine without a desktop has no folder for downloads yet.
      const start = { name: 'create', folder: dirname(defaultPath), file: basename(defaultPath), replace: false } as const
      void show(answerPanel(start).contents)
    })
    openPanel(page, windowId).catch(() => finish(cancelled))
  })
}

async function openPanel({ session }: BlankPage, windowId: number): Promise<void> {
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'ask' }),
    session.send('Browser.setWindowBounds', { windowId, bounds: { width: 560, height: 440 } }),
  ])
  const page = `<!doctype html><title>Lagre som</title>${MARKUP}<script>(${runPanel})()</script>`
  await session.send('Page.navigate', { url: `data:text/html;charset=utf-8,${encodeURIComponent(page)}` })
}

/** Either the chosen path, or what the panel shows next. */
function answerPanel(request: Exclude<Request, { name: 'cancel' }>): { path?: string; contents: Contents } {
  const { name, folder, file, replace } = request
  const path = resolve(folder, file)
  if (name === 'create') {
    try {
      mkdirSync(folder, { recursive: true })
    } catch (error) {
      return { contents: { ...look(dirname(folder), file), problem: (error as Error).message } }
    }
  }
  const contents = look(folder, file)
  if (name !== 'save' || contents.problem) return { contents }
  if (!file || basename(path) !== file) return { contents: { ...contents, problem: 'Skriv et filnavn.' } }
  if (existsSync(path) && !replace) return { contents: { ...contents, replaces: true } }
  return { path, contents }
}

function look(folder: string, file: string): Contents {
  const place = resolve(folder)
  try {
    const folders = readdirSync(place, { withFileTypes: true })
      .filter(entry => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(entry => entry.name)
      .toSorted((a, b) => a.localeCompare(b, 'nb'))
    return { folder: place, folders, file, problem: '', replaces: false }
  } catch {
    return { folder: place, folders: [], file, problem: 'Mappen finnes ikke.', replaces: false }
  }
}

const MARKUP = `<meta name="color-scheme" content="light dark">
<style>
  body { font: 14px/1.4 system-ui, sans-serif; margin: 0; padding: 16px; height: 100vh; box-sizing: border-box }
  form { display: flex; flex-direction: column; gap: 10px; height: 100% }
  label { display: flex; gap: 10px; align-items: center } label input { flex: 1 }
  input, button { font: inherit; padding: 5px 10px }
  ul { flex: 1; overflow: auto; margin: 0; padding: 4px; list-style: none; border: 1px solid #8886; border-radius: 6px }
  li button { width: 100%; border: 0; background: none; text-align: start } li button:hover { background: #8883 }
  footer { display: flex; gap: 10px; justify-content: end } p { margin: 0; margin-inline-end: auto }
</style>
<form>
  <label>Navn <input id="file" autofocus></label>
  <label>Mappe <input id="folder"></label>
  <ul id="folders" aria-label="Mapper"></ul>
  <footer><p id="problem" role="alert"></p><button type="button" id="create">Ny mappe</button>
    <button type="button" id="cancel">Avbryt</button><button id="save">Lagre</button></footer>
</form>`

/** Runs in the panel's page. */
function runPanel() {
  const part = <T extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as T
  const [file, folder] = [part('file'), part('folder')]
  let replaces = false
  const ask = (name: string, where = folder.value) =>
    (window as unknown as { ask(text: string): void }).ask(
      JSON.stringify({ name, folder: where, file: file.value, replace: replaces }),
    )
  file.oninput = folder.oninput = () => {
    replaces = false
    part('save').textContent = 'Lagre'
    part('problem').textContent = ''
  }
  folder.onchange = () => ask('open')
  document.forms[0]!.onsubmit = event => {
    event.preventDefault()
    ask('save')
  }
  part('cancel').onclick = () => ask('cancel')
  onkeydown = event => event.key === 'Escape' && ask('cancel')
  part('create').onclick = () => ask('create', `${folder.value}/Ny mappe`)

  Object.assign(window, {
    show(contents: Contents) {
      file.value = contents.file
      folder.value = contents.folder
      replaces = contents.replaces
      part('save').textContent = replaces ? 'Erstatt' : 'Lagre'
      part('problem').textContent = replaces ? 'Filen finnes allerede.' : contents.problem
      part('folders').replaceChildren(
        ...['..', ...contents.folders].map(name => {
          const [row, button] = [document.createElement('li'), document.createElement('button')]
          button.type = 'button'
          button.textContent = name === '..' ? 'En mappe opp' : name
          button.onclick = () => ask('open', `${contents.folder}/${name}`)
          row.append(button)
          return row
        }),
      )
    },
  })
}
