/** What carries a call to the server. The page's `fetch` is one; tests and uploads bring others. */
export type Transport = (url: string, init: RequestInit) => Promise<Response>

export type UploadProgress = (sentBytes: number, totalBytes: number) => void

/** The engine keeps no answer: it would write each one to the disk, to delete it at once. */
export const defaultTransport: Transport = (url, init) => fetch(url, { cache: 'no-store', ...init })

/** `fetch` can't tell how far an upload has come, so uploads that show it take the older request object. */
export function progressFetcher(onProgress: UploadProgress, fallback: Transport = defaultTransport): Transport {
  return typeof XMLHttpRequest === 'undefined' ? fallback : (url, init) => xhrFetch(url, init, onProgress)
}

export function xhrFetch(url: string, init: RequestInit, onProgress: UploadProgress): Promise<Response> {
  return new Promise((resolve, reject) => {
    const { signal } = init
    const cancelled = () => new DOMException('The upload was cancelled', 'AbortError')
    if (signal?.aborted) return reject(cancelled())

    const request = new XMLHttpRequest()
    request.open(init.method ?? 'GET', url)
    request.withCredentials = init.credentials === 'include'
    request.responseType = 'text'
    for (const [name, value] of new Headers(init.headers)) setHeader(request, name, value)

    const abort = () => request.abort()
    signal?.addEventListener('abort', abort)
    request.addEventListener('loadend', () => signal?.removeEventListener('abort', abort))
    request.addEventListener('abort', () => reject(cancelled()))
    request.addEventListener('error', () => reject(new TypeError('network error')))
    request.addEventListener('load', () => {
      if (request.status === 0) return reject(new TypeError('network error'))
      const hasBody = ![204, 205, 304].includes(request.status)
      resolve(new Response(hasBody ? request.responseText : null, {
        status: request.status,
        statusText: request.statusText,
        headers: parseHeaders(request.getAllResponseHeaders()),
      }))
    })
    request.upload.addEventListener('progress', event => {
      if (event.lengthComputable) onProgress(event.loaded, event.total)
    })
    request.send(init.body as XMLHttpRequestBodyInit | null | undefined)
  })
}

function setHeader(request: XMLHttpRequest, name: string, value: string): void {
  try {
    request.setRequestHeader(name, value)
  } catch {
    // Some platforms refuse headers that they set themselves; the call goes without them.
  }
}

function parseHeaders(block: string): Headers {
  const headers = new Headers()
  for (const line of block.split('\n')) {
    const colon = line.indexOf(':')
    const name = line.slice(0, Math.max(0, colon)).trim()
    if (name) headers.append(name, line.slice(colon + 1).trim())
  }
  return headers
}
