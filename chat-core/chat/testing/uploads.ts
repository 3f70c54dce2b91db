import { vi } from 'vitest'
import type { Transport } from '../../api/transport.ts'

/**
 * Uploads as a browser makes them: their last byte has left before the server answers, and `lag` milliseconds before the
 * page hears of that. Ends with `vi.unstubAllGlobals`. Answers how to hold all answers back, and that, how to let them go.
 */
export function stubUploads(transport: Transport, { lag = 0 } = {}): () => () => void {
  let heard = Promise.resolve()
  vi.stubGlobal('XMLHttpRequest', class extends EventTarget {
    readonly upload = new EventTarget()
    readonly cancel = new AbortController()
    status = 0
    responseText = ''
    headers = new Headers()
    method = ''
    url = ''
    open(method: string, url: string): void {
      Object.assign(this, { method, url })
    }
    setRequestHeader(name: string, value: string): void {
      this.headers.set(name, value)
    }
    getAllResponseHeaders(): string {
      return 'content-type: application/json'
    }
    abort(): void {
      this.cancel.abort()
      this.dispatchEvent(new Event('abort'))
    }
    send(body: BodyInit): void {
      const { cancel: { signal }, headers, method, url } = this
      void transport(url, { method, headers, body, signal }).finally(() => heard).then(async answer => {
        this.status = answer.status
        this.responseText = await answer.text()
        this.dispatchEvent(new Event('load'))
      }).catch(() => signal.aborted || this.dispatchEvent(new Event('error')))
      const tell = () =>
        void this.upload.dispatchEvent(Object.assign(new Event('progress'), { lengthComputable: true, loaded: 1, total: 1 }))
      if (lag) setTimeout(tell, lag)
      else tell()
    }
  })
  return () => {
    let letGo = () => {}
    heard = new Promise(resolve => (letGo = resolve))
    return letGo
  }
}
