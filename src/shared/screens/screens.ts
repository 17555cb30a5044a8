import { app, apps } from './apps.ts'
import { browser, site } from './browser.ts'
import { chat, inbox } from './chat.ts'
import { computer } from './files.ts'
import { screenKind, singleScreen } from './screen-kind.ts'
import { task, tasks } from './task.ts'

/** All kinds of screens that a tab can show, by name. An address belongs to the first one that it matches. */
export const SCREENS = {
  /** An empty new tab. */
  newTab: screenKind({ path: '/new-tab', read: () => ({ kind: 'newTab' as const }), besideChats: true }),
  browser,
  computer,
  apps,
  app,
  inbox,
  chat,
  site,
  task,
  tasks,
  activity: singleScreen('activity', '/activity', 'activity'),
  releaseNotes: singleScreen('releaseNotes', '/release-notes', 'release-notes'),
  extensions: singleScreen('extensions', '/extensions', 'extensions'),
  debug: screenKind({ path: '/debug', under: true, read: ({ pathname }) => ({ kind: 'debug' as const, pathname }) }),
}
export type ScreenName = keyof typeof SCREENS
export type ShownScreen = ReturnType<(typeof SCREENS)[ScreenName]['read']>
