/**
 * Live numbers: a page asks its host, which shows it in a frame, and the host answers. The script for that is put into the
 * page when it is shown; stored pages don't have it.
 */
import { normalizeBindings } from '../document/normalize.ts'

export const LIVE_DATA_CHANNEL = 'zelto.artifact.data'

/** The page with the script for these numbers in its head, before any of its own. */
export function injectLiveDataScript(page: string, names: readonly string[]): string {
  const script = liveDataScript(names)
  const head = /<head(?=[\s/>])/i.exec(page)
  const end = head ? page.indexOf('>', head.index) + 1 : 0
  return end > 0 ? page.slice(0, end) + script + page.slice(end) : page + script
}

export function liveDataScript(names: readonly string[]): string {
  const bindings = normalizeBindings(names)
  return bindings.length > 0 ? `<script>(${script})(${JSON.stringify(bindings)})</script>` : ''
}

const script = `names => {
  const channel = '${LIVE_DATA_CHANNEL}'
  const pending = new Map()
  let nextId = 1
  let hellos = 0
  let isSettled = false
  let answer, fail
  const ready = new Promise((resolve, reject) => { answer = resolve; fail = reject })
  // Whoever asks for a number hears of the failure; a page that asks for none has no use for it.
  ready.catch(() => {})
  const post = message => parent.postMessage({ __zelto: channel, ...message }, '*')
  const settle = act => { isSettled = true; act() }

  addEventListener('message', ({ source, data }) => {
    if (source !== parent || !data || data.__zelto !== channel) return
    if (data.type === 'ready' && !isSettled) settle(() => answer({ company: data.company ?? null, bindings: [...names] }))
    const request = data.type === 'data' && pending.get(data.id)
    if (!request) return
    pending.delete(data.id)
    if (data.ok === true) request.resolve({ rows: data.rows ?? [], as_of: data.as_of ?? null, name: data.name })
    else request.reject(new Error(data.error || 'Tallene kunne ikke hentes.'))
  })

  function greet() {
    if (isSettled) return
    post({ type: 'hello', bindings: names })
    hellos += 1
    if (hellos < 10) setTimeout(greet, 300)
    else settle(() => fail(new Error('Levende tall er ikke tilgjengelig her.')))
  }
  greet()

  window.zelto = {
    ready,
    bindings: [...names],
    async data(name) {
      if (!names.includes(name)) throw new Error('Siden har ikke bedt om «' + name + '». Legg navnet i data.bindings.')
      await ready
      return new Promise((resolve, reject) => {
        const id = nextId++
        pending.set(id, { resolve, reject })
        post({ type: 'data', id, name })
      })
    },
  }
}`
