/**
 * The state that windows keep between launches is in three kinds of files, which the main process manages: two that all windows share, and
 * one for each app window. Windows can't access any other file.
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

/** A file's values by key. If the meaning of a value changes, increase the number at the end of its key. */
export type KeptValues = Record<string, unknown>
export type KeptState = Partial<Record<KeptFile, KeptValues>>

/** The window's tab strip, in the window's own file. */
export const APP_TABS_KEY = 'app-tabs.v2'
/** The pages of the window's closed tabs, by site group, in the window's own file. */
export const CLOSED_SITES_KEY = 'closed-sites.v1'
/** The window's floating composers, in the window's own file. */
export const COMPOSE_KEY = 'compose.v2'
/** Feedback that is being written or sent, in "layout", with one key for each: `<UNSENT_FEEDBACK_KEY>/<draft>`. */
export const UNSENT_FEEDBACK_KEY = 'unsent-feedback.v1'
/** Tab groups, with one key for each: `<WINDOW_TABS_KEY>/<group>`. */
export const WINDOW_TABS_KEY = 'window-tabs.v1'
/** The layout of Files, in "view". */
export const VIEW_KEY = 'files-view.v1'
/** How the person last chose to view each folder, by the folder's path, in "view". */
export const FOLDER_LOOKS_KEY = 'files-looks.v1'
/** What the person marked in files, in "layout", with one key for each: `<STAGED_ASKS_KEY>/<id>`. */
export const STAGED_ASKS_KEY = 'staged-asks.v1'
/** The same for comments that the person has begun to write. */
export const BEGUN_COMMENTS_KEY = 'begun-comments.v1'
/** The tabs beside each chat that the person left out of it, in "layout", with one key for each: `<LEFT_OUT_KEY>/<chat>`. */
export const LEFT_OUT_KEY = 'left-out.v2'
export const ZOOM_KEY = 'zoom.v1'
export const APPS_SEEN_AT_KEY = 'apps-seen-at.v1'

/** Earlier builds had only one window and stored these keys in "layout". They now belong to that window's own file. */
export const WINDOW_KEPT_KEYS: ReadonlySet<string> = new Set([APP_TABS_KEY, COMPOSE_KEY, UNSENT_FEEDBACK_KEY])

/** Returns the key for a member of a value whose members are stored separately, so that windows never undo each other's changes. */
export const memberKey = (key: string, member: string) => `${key}/${member}`

/** Returns the member that a key stands for, or undefined for other keys. */
export function memberOfKey(key: string, ofKey: string): string | undefined {
  const prefix = memberKey(key, '')
  return ofKey.startsWith(prefix) && ofKey.length > prefix.length ? ofKey.slice(prefix.length) : undefined
}
