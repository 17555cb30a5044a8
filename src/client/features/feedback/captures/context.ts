/*
 * Collects what is on screen at the moment of a capture: the selected tab's screen, the elements,
 * the window's size and the zoom. Tabs and zoom are read straight from the default store, so this
 * works outside components. The caller has to pass the theme and workspace.
 */
import { getDefaultStore } from 'jotai'
import type { CaptureContext } from '../../../../shared/captures.ts'
import { matchScreen, type Screen } from '../../../../shared/screen-routes.ts'
import { zoomAtom } from '../../../common/base/window-layout.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { elementsOnScreen } from './elements.ts'

/**
 * A kind without an entry here is recorded as “Window”, as is a window with no selected tab.
 */
const SCREEN_NAMES: Partial<Record<Screen['kind'], string>> = {
  activity: 'Activity',
  app: 'App',
  apps: 'Apps',
  browser: 'Browser',
  chat: 'Chat',
  computer: 'Files',
  debug: 'Debug Pages',
  extensions: 'Extensions',
  inbox: 'Inbox',
  newTab: 'New Tab',
  releaseNotes: 'Release Notes',
  site: 'Site',
  task: 'Task',
  tasks: 'Tasks',
}

/** What the window records about itself with a new capture. */
export function captureContext({ theme, workspace }: Pick<CaptureContext, 'theme' | 'workspace'>): CaptureContext {
  const { selectedId, tabs } = getDefaultStore().get(appTabsAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  const screen = tab && matchScreen(tab.pathname)
  // `chatId` and `workspace` are left out entirely, not set to undefined, when there is nothing to
  // record.
  return {
    ...(screen?.kind === 'chat' && { chatId: screen.chat }),
    elements: elementsOnScreen(),
    screen: (screen && SCREEN_NAMES[screen.kind]) ?? 'Window',
    theme,
    viewport: { height: innerHeight, width: innerWidth },
    ...(workspace && { workspace }),
    zoom: getDefaultStore().get(zoomAtom),
  }
}
