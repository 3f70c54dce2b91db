/** Addresses in answers. Where they lead is only known for those of the workspace itself. */
import { sameEnvironment } from '../api/environments.ts'

/** A web address or a path of the workspace; nothing for all else. */
export function safeAnswerUrl(value: unknown): string | undefined {
  const url = typeof value === 'string' ? value.trim() : ''
  return /^https?:\/\/\S+$/i.test(url) || /^\/(?![/\\])/.test(url) ? url : undefined
}

export const resolveAnswerUrl = (url: string, baseUrl: string): string =>
  url.startsWith('/') ? withoutEndSlash(baseUrl) + url : url

/** Whether an address leaves the workspace. */
export const isForeignUrl = (url: string, baseUrl: string): boolean =>
  !url.startsWith('/') && !sameEnvironment(url, baseUrl)

export const artifactDocumentLink = (baseUrl: string, id: string) =>
  `${withoutEndSlash(baseUrl)}/dokumenter?doc=${encodeURIComponent(id)}`

export const credentialLink = (baseUrl: string, requestId: string) =>
  `${withoutEndSlash(baseUrl)}/nuvra?credential=${encodeURIComponent(requestId)}`

export const assistantPage = (baseUrl: string) => `${withoutEndSlash(baseUrl)}/nuvra`

/** The host with its port, or the address itself when it can't be read. */
export function urlHost(url: string): string {
  try {
    return new URL(url).host || url
  } catch {
    return url
  }
}

const withoutEndSlash = (url: string) => url.replace(/\/+$/, '')
