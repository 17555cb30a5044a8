import { SCREEN_ROUTES } from '../../../../shared/screen-routes.ts'

/** What `tesselwick://screen/<name>` opens. The guide that ships with the app lists the names. */
export const NAMED_SCREENS: ReadonlyMap<string, string> = new Map([
  ['activity', SCREEN_ROUTES.activity],
  ['apps', SCREEN_ROUTES.apps],
  ['browser', SCREEN_ROUTES.browser],
  ['chats', SCREEN_ROUTES.inbox],
  ['extensions', SCREEN_ROUTES.extensions],
  ['files', SCREEN_ROUTES.computer],
  ['release-notes', SCREEN_ROUTES.releaseNotes],
])
/** The list of keys, which comes over any screen. */
export const SHORTCUTS_NAME = 'shortcuts'
