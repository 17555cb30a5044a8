export type ShownPart =
  | 'about'
  | 'activity'
  | 'apps'
  | 'browser'
  | 'debugPages'
  | 'feedback'
  | 'files'
  | 'panes'
  | 'settings'
  | 'shortcutGuide'
  | 'strip'
  | 'updates'
export type ShownParts = Readonly<Record<ShownPart, boolean>>

/**
 * What a window can draw so far. A thing whose part is missing is offered nowhere: no place, menu row, chord, link or search result
 * leads to it. Files and pages open in the computer's own programs instead. A capability that comes to stand says so here alone.
 */
export const SHOWN_PARTS: ShownParts = {
  about: false,
  activity: false,
  apps: false,
  browser: false,
  debugPages: false,
  feedback: false,
  files: false,
  panes: false,
  settings: false,
  shortcutGuide: false,
  strip: true,
  updates: false,
}
