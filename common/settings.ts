/**
 * Every value that a deployment of Zelto Chat decides, for the desktop process and the pages alike.
 * The values here are those of the local workspace (`npm run workspace`).
 */

export type EnvironmentKey = 'stage' | 'dev' | 'prod'

/** The HTTPS origin of each environment, without a trailing slash. It is part of every account's id. */
export const ENVIRONMENTS: Readonly<Record<EnvironmentKey, string>> = {
  stage: 'https://stage.zelto.localhost',
  dev: 'https://dev.zelto.localhost',
  prod: 'https://prod.zelto.localhost',
}

/** A second host name under which `stage` answers; links to it count as links to `stage`. */
export const STAGE_ALIAS = 'https://test.zelto.localhost'

/** The WebSocket origins of the meeting media servers that the app's own meeting room connects to. */
export const MEDIA_ORIGINS: readonly string[] = ['wss://media.zelto.localhost']

/** The page that a group invitation is shared as. */
export const GROUP_INVITE_PAGE = 'https://invite.zelto.localhost/app/invite/index.html'

/** Where somebody who was invited finds the app. */
export const APP_DOWNLOAD_LINK = 'https://zelto.localhost/last-ned'

/** The address from which the assistant writes. */
export const ASSISTANT_EMAIL = 'nuvra@zelto.localhost'

/** Where a shared place opens; it is also how clients recognise one, by its path and query. */
export const MAP_SEARCH_PAGE = 'https://maps.zelto.localhost/maps/search/'

/** Where buttons in cards may lead besides the workspace: a public code host, and the company's own. */
export const CODE_HOST_ORIGINS: readonly string[] = ['https://github.com', 'https://kode.zelto.localhost']

/** The hosts to whose films a report may lead. */
export const VIDEO_HOSTS: readonly string[] = [
  'instagram.com', 'www.instagram.com', 'linkedin.com', 'www.linkedin.com', 'facebook.com', 'www.facebook.com',
  'youtube.com', 'www.youtube.com', 'youtu.be', 'vimeo.com', 'www.vimeo.com',
]

/** From these domains, and what lies below them, come the pictures of shared posts. The last one is the local workspace. */
export const SOCIAL_PICTURE_DOMAINS: readonly string[] = [
  'cdninstagram.com', 'fbcdn.net', 'licdn.com', 'bilder.zelto.localhost',
]

/** Where each platform shows its posts. */
export const SOCIAL_PLATFORM_DOMAINS = {
  instagram: ['instagram.com'],
  facebook: ['facebook.com', 'fb.com', 'fb.watch'],
  linkedin: ['linkedin.com'],
} as const satisfies Record<string, readonly string[]>

/** The first name of whoever approves what others may not. */
export const APPROVAL_LEADER = 'Ingrid'

/** The partner portal's origin on each environment; null where it has none. */
export const PORTAL_ORIGINS: Readonly<Record<EnvironmentKey, string | null>> = {
  stage: 'https://portal-stage.zelto.localhost',
  dev: null,
  prod: 'https://portal.zelto.localhost',
}

/** Belongs to the sample seed in the local workspace, which protects nothing. */
const LOCAL_LOG_KEY = 'LItVI6xd6vE1dFEC5QUcA0AfLe5qDTR1AllYuRsyYWo='

/**
 * The Ed25519 public key (base64) with which each environment signs the heads of its key log.
 * Null: the environment signs nothing, and its log shows as unsigned.
 */
export const KEY_LOG_PUBLIC_KEYS: Readonly<Record<EnvironmentKey, string | null>> = {
  stage: LOCAL_LOG_KEY,
  dev: LOCAL_LOG_KEY,
  prod: LOCAL_LOG_KEY,
}

/** Where installed apps look for newer versions, ending with `/updates/<channel>/<system>`. Empty: nowhere. */
export const UPDATE_FEED: string = ''

/** The identifier under which Windows groups the app's windows and notifications. */
export const APP_USER_MODEL_ID = 'no.zelto.chat'

/** The scheme of links that open the app, registered with the operating system. */
export const LINK_SCHEME = 'vaduzuzev'

/** The developer team and the app's identifier on macOS, which name the folder that the app shares with its Finder extension. */
export const MAC_TEAM = 'ZELTOLOCAL'
export const MAC_BUNDLE = 'no.zelto.chat'

/** The type that macOS gives to artifact files, so that Finder hands them to the app. */
export const ARTIFACT_FILE_TYPE = 'no.zelto.artifact'
