import type { ActionToLog } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { matchScreen } from '../../../../shared/screen-routes.ts'

/** What the action log keeps of a screen that the person looks at. */
export type ScreenAction = Extract<ActionToLog, { kind: 'chat' | 'folder' | 'screen' }>

/** Between the parts of a screen's name: "Settings › General". */
export const SCREEN_SEPARATOR = ' › '

/** What the tab that is up says it shows. */
export type ShownView =
  | { kind: 'file' }
  | { kind: 'folder'; display: string; selected: readonly string[] }
  | { kind: 'screen'; screen: 'apps'; app?: { name: string } }
  | { kind: 'screen'; screen: 'task'; task?: { title: string } }

type InFront = {
  appName: (slug: string) => string | undefined
  /** Nothing while the title is not at hand. */
  chatTitle: (id: string) => string | undefined
  /** The folder's full path, where it is known. */
  folderPath?: string | undefined
  /** The address of the tab that is up. */
  href?: string | undefined
  /** The page of Settings that is open. */
  settingsTab?: string | undefined
  view?: ShownView | undefined
}

const screen = (...names: string[]): ScreenAction => ({ kind: 'screen', name: names.join(SCREEN_SEPARATOR) })

/** The screen in front as the action log keeps it. Files and pages are kept by the history already, so they are none. */
export function screenActionOf({ appName, chatTitle, folderPath, href, settingsTab, view }: InFront): ScreenAction | null {
  if (settingsTab !== undefined) return screen('Settings', settingsTab)
  if (view?.kind === 'file') return null
  if (view?.kind === 'folder') {
    const { display, selected } = view
    return { kind: 'folder', path: folderPath ?? display, ...(selected.length > 0 && { selected: selected.map(nameOf) }) }
  }
  if (view?.screen === 'apps') return view.app ? screen('Apps', view.app.name) : screen('Apps')
  if (view?.task) return screen('Tasks', view.task.title)
  const shown = matchScreen(href ?? '')
  switch (shown.kind) {
    case 'app':
      return screen('Apps', appName(shown.slug) ?? shown.slug)
    case 'apps':
      return screen('Apps')
    case 'chat': {
      const title = chatTitle(shown.chat)
      return title === undefined ? null : { kind: 'chat', id: shown.chat, title }
    }
    case 'task':
    case 'tasks':
      return screen('Tasks')
    default:
      return null
  }
}

/** Where an error was shown, without the titles of chats and tasks: feedback tells it too. */
export function placeOf(action: ScreenAction | null): string | undefined {
  if (action?.kind === 'chat') return 'a chat'
  if (action?.kind === 'folder') return 'Files'
  return action?.name.startsWith(`Tasks${SCREEN_SEPARATOR}`) ? 'Tasks' : action?.name
}
