import type { ActionToLog } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { matchScreen } from '../../../../shared/screen-routes.ts'

/** A screen that the person looks at, as the action log records it. */
export type ScreenAction = Extract<ActionToLog, { kind: 'chat' | 'folder' | 'screen' }>

/** Separates the parts of a screen's name, as in "Settings › General". */
export const SCREEN_SEPARATOR = ' › '

/** What the active tab says it shows. */
export type ShownView =
  | { kind: 'file' }
  | { kind: 'folder'; display: string; selected: readonly string[] }
  | { kind: 'screen'; screen: 'apps'; app?: { name: string } }
  | { kind: 'screen'; screen: 'task'; task?: { title: string } }

type InFront = {
  appName: (slug: string) => string | undefined
  /** Returns undefined until the title is known. */
  chatTitle: (id: string) => string | undefined
  folderPath?: string | undefined
  /** The address of the active tab. */
  href?: string | undefined
  settingsTab?: string | undefined
  view?: ShownView | undefined
}

const screen = (...names: string[]): ScreenAction => ({ kind: 'screen', name: names.join(SCREEN_SEPARATOR) })

/** Describes the screen in front for the action log. Files and web pages are left out, because the history records them already. */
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

/** Names the place where an error was shown. Leaves out titles of chats and tasks, because feedback sends it along. */
export function placeOfError(action: ScreenAction | null): string | undefined {
  if (action?.kind === 'chat') return 'a chat'
  if (action?.kind === 'folder') return 'Files'
  return action?.name.startsWith(`Tasks${SCREEN_SEPARATOR}`) ? 'Tasks' : action?.name
}
