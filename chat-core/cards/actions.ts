/*
 * Turns the buttons of a card, which arrive as unknown data, into typed actions, or into null
 * where one cannot be used. The kind is looked at first, then the field that this kind cannot do
 * without, and last the optional ones. Fields are copied by name and texts are cut to a length, so
 * whatever is not listed here stays behind. A link has to lead to the session's environment or a
 * known code host, and a post has to match the list of paths at the end.
 */
import { CODE_HOST_ORIGINS } from '../../common/settings.ts'
import { sameEnvironment } from '../api/environments.ts'
import { isRecord } from '../values.ts'
import { cutText, filled, firstReadable, httpsUrl, oneOf } from './reading.ts'

export type ActionStyle = 'primary' | 'secondary' | 'danger'

/** The settings that a card can open for its conversation. */
export type SettingsScreen = 'client-growth' | 'cs-report'

/** Fields for the server, as the card named them. */
export type ActionBody = Readonly<Record<string, unknown>>

/** What is asked before the server is called. With `reasonField` the person has to say why. */
export type ActionConfirm = { title: string; confirmTitle?: string; reasonField?: string; reasons?: string[] }

/** What can still be done after somebody else was faster. */
export type ConflictAction = { title: string; body?: ActionBody; style?: ActionStyle }

export type PostAction = {
  kind: 'post'
  title: string
  style?: ActionStyle
  path: string
  body?: ActionBody
  confirm?: ActionConfirm
  /** Stands in the button's place afterwards. */
  success?: string
  onConflict?: ConflictAction
}

export type TaskAction = {
  kind: 'task'
  title: string
  style?: ActionStyle
  taskTitle: string
  description?: string
  entityType?: string
  entityPk?: string
  entityLabel?: string
  source?: string
}

/**
 * `kind` tells the members apart. A new one also needs a case in `sanitizeCardAction`, or it ends
 * in the default branch and its button disappears.
 */
export type CardAction =
  | { kind: 'link'; title: string; style?: ActionStyle; url: string }
  | TaskAction
  | { kind: 'settings'; title: string; style?: ActionStyle; screen: SettingsScreen }
  /** A text for the composer. */
  | { kind: 'prompt'; title: string; style?: ActionStyle; text: string }
  | PostAction

/**
 * `baseUrl` matters to links alone; the other kinds are judged by their own fields.
 */
export function sanitizeCardAction(raw: unknown, baseUrl: string): CardAction | null {
  if (!isRecord(raw)) return null
  const title = cutText(raw.title, 60)
  if (!title) return null
  // An unknown style is no reason to refuse the button; it just goes without one.
  const named = { title, ...filled({ style: styleOf(raw.style) }) }
  switch (raw.kind) {
    case 'link': {
      const url = httpsUrl(cutText(raw.url, 2000))
      // For code hosts the whole origin is compared, so scheme, host and port must fit while the
      // page is free. The address handed on is `url.href`, the parsed form that was checked, and
      // not the raw text.
      const isKnown = url && (sameEnvironment(url.href, baseUrl) || CODE_HOST_ORIGINS.includes(url.origin))
      return isKnown ? { kind: 'link', ...named, url: url.href } : null
    }
    case 'task': {
      const taskTitle = cutText(raw.taskTitle, 160)
      return taskTitle ? {
        kind: 'task',
        ...named,
        taskTitle,
        ...filled({
          description: cutText(raw.description, 2000),
          entityType: cutText(raw.entityType, 80),
          entityPk: cutText(raw.entityPk, 160),
          entityLabel: cutText(raw.entityLabel, 200),
          source: cutText(raw.source, 80),
        }),
      } : null
    }
    case 'settings': {
      const screen = oneOf(raw.screen, settingsScreens)
      return screen ? { kind: 'settings', ...named, screen } : null
    }
    case 'prompt': {
      const text = cutText(raw.text, 600)
      return text ? { kind: 'prompt', ...named, text } : null
    }
    case 'post': {
      const path = cutText(raw.path, 400)
      // The path is tested after it has been cut, so the text that is checked is the one that the
      // action carries.
      return isAllowedPostPath(path) ? {
        kind: 'post',
        ...named,
        path,
        ...filled({
          body: bodyOf(raw.body),
          confirm: confirmOf(raw.confirm, title),
          success: cutText(raw.success, 120),
          onConflict: conflictOf(raw.onConflict),
        }),
      } : null
    }
    default:
      return null
  }
}

/**
 * These lists stand below the function that needs them. That works because they are read when a
 * card is sanitized, after the module has loaded.
 */
const settingsScreens: readonly SettingsScreen[] = ['client-growth', 'cs-report']
const actionStyles: readonly ActionStyle[] = ['primary', 'secondary', 'danger']

const styleOf = (value: unknown) => oneOf(value, actionStyles)
/**
 * The record is handed on as it came, the same object and not a copy; its fields are not cut.
 */
const bodyOf = (value: unknown): ActionBody | undefined => (isRecord(value) ? value : undefined)

/**
 * An empty record still asks: the question then takes the title of the button. Only something that
 * is no record leaves the confirmation out.
 */
function confirmOf(raw: unknown, title: string): ActionConfirm | undefined {
  if (!isRecord(raw)) return undefined
  // Blank reasons become null and do not count towards the six. If none is left, the field is left
  // out instead of holding an empty list.
  const reasons = firstReadable(raw.reasons, 6, reason => cutText(reason, 200) || null)
  return {
    title: cutText(raw.title, 400) || title,
    ...filled({
      confirmTitle: cutText(raw.confirmTitle, 60),
      reasonField: cutText(raw.reasonField, 60),
      reasons: reasons.length > 0 ? reasons : undefined,
    }),
  }
}

function conflictOf(raw: unknown): ConflictAction | undefined {
  if (!isRecord(raw)) return undefined
  // Without a title there is nothing to put on the button, so the body and style go with it.
  const title = cutText(raw.title, 60)
  return title ? { title, ...filled({ body: bodyOf(raw.body), style: styleOf(raw.style) }) } : undefined
}

/**
 * The id of a record, in a pattern. One of dots alone would be shortened on its way, and the call would go to another
 * address than it says.
 */
export const ID = '(?!\\.+(?:/|$))[\\w.:-]{1,120}'

/** All that a card may call. */
const postPathAllowList = [
  '/api/credit-control/customers/-?\\d{1,12}/(?:block|unblock)',
  `/api/credit-control/cases/${ID}/decide`,
  '/api/credit-control/exemptions',
  `/api/credit-control/limit-requests/${ID}/decide`,
  `/api/credit-control/successor-requests/${ID}/decide`,
  `/api/team-chat/operator/proposals/${ID}/decide`,
  `/api/team-chat/conversations/${ID}/growth/apply`,
  '/api/voucher-workbench/clarifications/[\\w-]{1,64}/answer',
].map(pattern => new RegExp(`^${pattern}$`))

/**
 * The patterns are anchored at both ends, so a query, a fragment or a trailing slash is refused.
 * They carry no `g` flag and so keep no position between calls.
 */
export const isAllowedPostPath = (path: string): boolean =>
  postPathAllowList.some(pattern => pattern.test(path.trim()))
