import { Activity, Bug, File, ListChecks, Plus, Puzzle, Settings, Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import { expandHomePath, isWindowsPath } from '@tesselwick/shared/expand-home-path.ts'
import { osConventions } from '../../../shared/os-conventions.ts'
import { matchScreen, type Screen } from '../../../shared/screen-routes.ts'
import { api } from '../../lib/bridge-api.ts'
import { AppLinkIcon } from '../links/app-link-icon.tsx'
import { PlaceIcon } from './place-icon.tsx'

type ShownApp = { title?: string; name?: string; icon?: string; site?: string }
/** A disk or a cloud folder of the computer. */
export type Volume = { name: string; path: string }

/** What the window knows by name, for the screens that its addresses name by id. */
export type ScreenNames = {
  appsBySlug?: Readonly<Record<string, ShownApp>>
  chatTitles?: Readonly<Record<string, string>>
  taskTitles?: Readonly<Record<string, string>>
  /** Titles that files give themselves, by path. */
  fileTitles?: Readonly<Record<string, string>>
  volumes?: readonly Volume[]
}

/** Where a screen tab stands, in the terms of the row above it. */
export type ScreenLocation =
  | { kind: 'app'; name: string; icon?: string; site?: string }
  | { kind: 'apps' | 'newTab' }
  | { kind: 'chat' | 'task'; title: string }
  | { kind: 'file'; name: string; path: string }
  | { kind: 'folder'; path: string }
  | { kind: 'screen'; screen: 'extensions' }

type FolderScreen = Pick<Extract<Screen, { kind: 'computer' }>, 'path' | 'root'>

export function screenLocation(href: string, { appsBySlug = {}, chatTitles = {}, taskTitles = {} }: ScreenNames): ScreenLocation {
  const screen = matchScreen(href)
  switch (screen.kind) {
    case 'app': {
      const { icon, name, site, title } = (Object.hasOwn(appsBySlug, screen.slug) && appsBySlug[screen.slug]) || {}
      return { kind: 'app', name: title ?? name ?? screen.slug, ...(icon ? { icon } : {}), ...(site ? { site } : {}) }
    }
    case 'apps':
      return { kind: 'apps' }
    case 'chat':
      return { kind: 'chat', title: chatTitles[screen.chat] ?? 'Chat' }
    case 'chatLink':
    case 'chatOfSession':
      return { kind: 'chat', title: 'Chats' }
    case 'inbox':
      return { kind: 'chat', title: screen.draft === undefined ? 'Chats' : 'New chat' }
    case 'computer':
      return screen.file
        ? { kind: 'file', name: lastNameOf(screen.file) ?? screen.file, path: screen.file }
        : { kind: 'folder', path: folderPathOf(screen) }
    case 'task':
      return { kind: 'task', title: taskTitles[screen.task] ?? 'Task' }
    case 'extensions':
      return { kind: 'screen', screen: 'extensions' }
    default:
      return { kind: 'newTab' }
  }
}

/** How a screen's tab is named and marked in the strip and in a chat's pane. */
export function screenPresentation(href: string, names: ScreenNames = {}): { title: string; icon: ReactNode } {
  const screen = matchScreen(href)
  const at = screenLocation(href, names)
  switch (at.kind) {
    case 'app':
      return { title: at.name, icon: <AppLinkIcon link={{ kind: 'app', name: screen.kind === 'app' ? screen.slug : '' }} /> }
    case 'apps':
      return { title: 'Apps', icon: <PlaceIcon place="apps" /> }
    case 'chat':
      return { title: at.title, icon: <PlaceIcon place="chat" /> }
    case 'task':
      return { title: at.title, icon: <ListChecks /> }
    case 'file':
      return { title: names.fileTitles?.[at.path] ?? at.name, icon: <File /> }
    case 'folder':
      return { title: screen.kind === 'computer' ? folderTitle(screen, names) : at.path, icon: <PlaceIcon place="files" /> }
    case 'screen':
      return { title: 'Extensions', icon: <Puzzle /> }
    case 'newTab':
      return OTHER_SCREENS[screen.kind] ?? { title: 'New tab', icon: <Plus /> }
  }
}

const OTHER_SCREENS: Partial<Record<Screen['kind'], { title: string; icon: ReactNode }>> = {
  activity: { title: 'Activity', icon: <Activity /> },
  browser: { title: 'Browser', icon: <PlaceIcon place="browser" /> },
  debug: { title: 'Debug', icon: <Bug /> },
  releaseNotes: { title: 'What’s new', icon: <Sparkles /> },
  setting: { title: 'Settings', icon: <Settings /> },
  site: { title: 'Page', icon: <PlaceIcon place="browser" /> },
}

/** The last name that the location row gives a folder. */
export function folderTitle(tab: FolderScreen, { volumes = [] }: Pick<ScreenNames, 'volumes'> = {}): string {
  if (tab.root === 'recents:') return 'Recents'
  const { computer } = osConventions()
  if (tab.root === 'computer:') return computer
  const path = expandHomePath(folderPathOf(tab), api?.homeDir)
  const volume = volumes.find((one) => withoutEnd(one.path) === withoutEnd(path))
  if (volume) return volume.name
  // The top of a disk that is not known by name yet.
  return /^(?:[a-z]:)?[/\\]*$/i.test(path) ? computer : (lastNameOf(path) ?? computer)
}

/** The whole path of a folder screen, whose address has a root and the way down from there. */
export function folderPathOf({ path, root }: FolderScreen): string {
  if (!path) return root
  const separator = isWindowsPath(root) && root.includes('\\') ? '\\' : '/'
  return root.endsWith(separator) ? root + path : root + separator + path
}

const withoutEnd = (path: string) => path.replace(isWindowsPath(path) ? /[/\\]+$/ : /\/+$/, '')

const lastNameOf = (path: string): string | undefined =>
  path
    .split(isWindowsPath(path) ? /[/\\]/ : '/')
    .filter(Boolean)
    .at(-1)
