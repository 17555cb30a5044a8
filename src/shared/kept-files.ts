/**
 * What windows keep across launches lies in three files, which the main process owns: two that all
 * windows share, and one of each app window's own. No window can name another file.
 */
export const SHARED_KEPT_FILES = ['layout', 'view'] as const
export const WINDOW_KEPT_FILE = 'window'
export type SharedKeptFile = (typeof SHARED_KEPT_FILES)[number]
export type KeptFile = SharedKeptFile | typeof WINDOW_KEPT_FILE

export function isKeptFile(name: unknown): name is KeptFile {
  return name === WINDOW_KEPT_FILE || isSharedKeptFile(name)
}

function isSharedKeptFile(name: unknown): name is SharedKeptFile {
  return SHARED_KEPT_FILES.some((shared) => shared === name)
}

/** A file's values by key. Whoever owns a value raises its key's suffix when the meaning changes. */
export type KeptValues = Record<string, unknown>
export type KeptState = Partial<Record<KeptFile, KeptValues>>

/** The window's strip, in its own file. */
export const APP_TABS_KEY = 'app-tabs.v2'
/** The window's floating composers, in its own file. */
export const COMPOSE_KEY = 'compose.v2'
/** Feedback that an earlier launch never finished sending, in the window's own file. */
export const UNSENT_FEEDBACK_KEY = 'unsent-feedback.v1'
/** Tab groups, one key for each: `<WINDOW_TABS_KEY>/<group>`. */
export const WINDOW_TABS_KEY = 'window-tabs.v1'
/** The layout of Files, in "view". */
export const VIEW_KEY = 'files-view.v1'
export const ZOOM_KEY = 'zoom.v1'
export const APPS_SEEN_AT_KEY = 'apps-seen-at.v1'

/** What earlier builds, which had one window, kept in "layout" and belongs to that window. */
export const WINDOW_KEPT_KEYS: ReadonlySet<string> = new Set([APP_TABS_KEY, COMPOSE_KEY, UNSENT_FEEDBACK_KEY])

/** The key of one member of a value that is kept member by member, so that windows never undo each other's changes. */
export const memberKey = (key: string, member: string) => `${key}/${member}`

/** The member that a key names, or nothing for other keys. */
export function memberOfKey(key: string, ofKey: string): string | undefined {
  const prefix = memberKey(key, '')
  return ofKey.startsWith(prefix) && ofKey.length > prefix.length ? ofKey.slice(prefix.length) : undefined
}
