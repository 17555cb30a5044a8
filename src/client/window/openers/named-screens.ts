import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'

/** The screens that `tesselwick://screen/<name>` opens. The guide that comes with the app lists the names. */
export const NAMED_SCREENS: ReadonlyMap<string, string> = new Map([
  ['activity', SCREEN_ROUTES.activity],
  ['apps', SCREEN_ROUTES.apps],
  ['browser', SCREEN_ROUTES.browser],
  ['chats', SCREEN_ROUTES.inbox],
  ['extensions', SCREEN_ROUTES.extensions],
  ['files', SCREEN_ROUTES.computer],
  ['release-notes', SCREEN_ROUTES.releaseNotes],
])
/** The name for the list of shortcuts, which opens above any screen. */
export const SHORTCUTS_NAME = 'shortcuts'
