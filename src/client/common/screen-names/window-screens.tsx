import { Activity, Bug, Plus, Puzzle, Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import { screenKindAt } from '../../../shared/screen-routes.ts'
import type { SCREENS, ScreenName, ShownScreen } from '../../../shared/screens/screens.ts'
import { debugPageTitle } from './page-labels.ts'
import { app, apps } from './apps.tsx'
import { browser, site } from './browser.tsx'
import { chat, inbox } from './chat.tsx'
import { computer } from './files.tsx'
import { task, tasks } from './task.tsx'
import type { ScreenLocation, ScreenNames, WindowScreen } from './window-screen.ts'

const newTab: WindowScreen<unknown> = {
  place: 'chat',
  icon: () => <Plus />,
  title: () => 'New tab',
}

/** What a window knows about each kind of screen that a tab can show. */
export const WINDOW_SCREENS: { readonly [Name in ScreenName]: WindowScreen<ReturnType<(typeof SCREENS)[Name]['read']>> } = {
  newTab,
  browser,
  computer,
  apps,
  app,
  inbox,
  chat,
  site,
  task,
  tasks,
  activity: {
    icon: () => <Activity />,
    title: () => 'Activity',
    location: () => ({ kind: 'screen', screen: 'activity' }),
  },
  releaseNotes: { icon: () => <Sparkles />, title: () => 'What’s new' },
  extensions: {
    icon: () => <Puzzle />,
    title: () => 'Extensions',
    location: () => ({ kind: 'screen', screen: 'extensions' }),
  },
  debug: {
    forDevelopers: true,
    icon: () => <Bug />,
    title: (screen) => debugPageTitle(screen.kind === 'debug' ? screen.pathname : ''),
  },
}

/** Returns the kind of screen at an address, and the address's parameters. If no tab can show the address, returns a new tab. */
export function windowScreenAt(href: string): { of: WindowScreen<ShownScreen>; screen: ShownScreen } {
  const found = screenKindAt(href)
  if (!found) return { of: newTab, screen: { kind: 'newTab' } }
  return { of: WINDOW_SCREENS[found.name] as WindowScreen<ShownScreen>, screen: found.kind.read(found.at) }
}

export function screenLocation(href: string, names: ScreenNames): ScreenLocation {
  const { of, screen } = windowScreenAt(href)
  return of.location?.(screen, names) ?? { kind: 'newTab' }
}

/** Returns the title and icon of a screen's tab, for the strip and a chat's pane. */
export function screenPresentation(href: string, names: ScreenNames = {}): { title: string; icon: ReactNode } {
  const { of, screen } = windowScreenAt(href)
  return { title: of.title(screen, names), icon: of.icon(screen) }
}
