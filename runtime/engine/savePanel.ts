import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import type { FolderDialogOptions, SaveDialogOptions } from '../../desktop/platform.ts'
import type { Engine } from './chromium.ts'
import { openPanel } from './panel.ts'

/** `file` is null where a folder is chosen. */
type Request =
  | { name: 'open' | 'create' | 'save'; folder: string; file: string | null; replace: boolean }
  | { name: 'cancel' }
type Contents = { folder: string; folders: string[]; file: string | null; problem: string; replaces: boolean }

/** Asks in a window of its own where a file goes. The engine has such a panel too, but keeps the answer to itself. */
export async function askWhereToSave(
  engine: Engine,
  { defaultPath }: SaveDialogOptions,
): Promise<{ canceled: boolean; filePath: string }> {
  const path = await ask(engine, 'Lagre som', dirname(defaultPath), basename(defaultPath))
  return { canceled: path === null, filePath: path ?? '' }
}

/** The same panel, for a folder alone. */
export async function askForFolder(
  engine: Engine,
  { defaultPath }: FolderDialogOptions,
): Promise<{ canceled: boolean; filePaths: string[] }> {
  const path = await ask(engine, 'Velg mappe', defaultPath, null)
  return { canceled: path === null, filePaths: path === null ? [] : [path] }
}

/** The chosen path, or null. Without a `file` a folder is chosen. */
async function ask(engine: Engine, title: string, folder: string, file: string | null): Promise<string | null> {
  const page = await engine.openPage()
  const { session } = page
  return new Promise(resolve => {
    void session.ended.then(() => resolve(null))
    const finish = (path: string | null) => {
      resolve(path)
      void page.close().catch(() => {})
    }
    // The blank page may load first, and knows no `show`. Of a closed window `ended` tells.
    const show = (contents: Contents) =>
      session.send('Runtime.evaluate', { expression: `show(${JSON.stringify(contents)})` }).catch(() => undefined)

    session.on('Runtime.bindingCalled', ({ payload }: { payload: string }) => {
      const request = JSON.parse(payload) as Request
      if (request.name === 'cancel') return finish(null)
      const { contents, path } = answerPanel(request)
      if (path) finish(path)
      else void show(contents)
    })
    session.on('Page.loadEventFired', () => {
      // A machine without a desktop has no folder for downloads yet.
      void show(answerPanel({ name: 'create', folder, file, replace: false }).contents)
    })
    const panel = { title, width: 560, height: 440, markup: MARKUP, script: runPanel }
    openPanel(page, panel).catch(() => finish(null))
  })
}

/** Either the chosen path, or what the panel shows next. */
function answerPanel(request: Exclude<Request, { name: 'cancel' }>): { path?: string; contents: Contents } {
  const { name, folder, file, replace } = request
  const path = resolve(folder, file ?? '')
  if (name === 'create') {
    try {
      mkdirSync(folder, { recursive: true })
    } catch (error) {
      return { contents: { ...look(dirname(folder), file), problem: (error as Error).message } }
    }
  }
  const contents = look(folder, file)
  if (name !== 'save' || contents.problem) return { contents }
  if (file === null) return { path, contents }
  if (!file || basename(path) !== file) return { contents: { ...contents, problem: 'Skriv et filnavn.' } }
  if (existsSync(path) && !replace) return { contents: { ...contents, replaces: true } }
  return { path, contents }
}

function look(folder: string, file: string | null): Contents {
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

const MARKUP = `<style>
  label { display: flex; gap: 10px; align-items: center } label[hidden] { display: none } label input { flex: 1 }
  ul { flex: 1; overflow: auto; margin: 0; padding: 4px; list-style: none; border: 1px solid #8886; border-radius: 6px }
  li button { width: 100%; border: 0; background: none; text-align: start } li button:hover { background: #8883 }
  p { margin: 0; margin-inline-end: auto }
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
  let picksFolder = false
  const submitText = () => (picksFolder ? 'Velg' : replaces ? 'Erstatt' : 'Lagre')
  const ask = (name: string, where = folder.value) =>
    (window as unknown as { ask(text: string): void }).ask(
      JSON.stringify({ name, folder: where, file: picksFolder ? null : file.value, replace: replaces }),
    )
  file.oninput = folder.oninput = () => {
    replaces = false
    part('save').textContent = submitText()
    part('problem').textContent = ''
  }
  folder.onchange = () => ask('open')
  document.forms[0]!.onsubmit = event => {
    event.preventDefault()
    ask('save')
  }
  part('cancel').onclick = () => ask('cancel')
  onkeydown = event => event.key === 'Escape' && ask('cancel')
  part('create').onclick = ({ detail }) => {
    // The second click of a double click would make another one inside the first.
    if (detail < 2) ask('create', `${folder.value}/Ny mappe`)
  }

  Object.assign(window, {
    show(contents: Contents) {
      picksFolder = contents.file === null
      file.parentElement!.hidden = picksFolder
      file.value = contents.file ?? ''
      folder.value = contents.folder
      if (picksFolder && document.activeElement === document.body) folder.focus()
      replaces = contents.replaces
      part('save').textContent = submitText()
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
