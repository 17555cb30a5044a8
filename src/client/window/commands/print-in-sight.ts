import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { api } from '../../common/base/bridge-api.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import type { Store } from '../../common/tabs/app-tabs/walk-tab.ts'
import { selectedTabIn } from '../../common/tabs/model/group-model.ts'
import { groupOnScreenAtom } from '../../common/tabs/window-tabs/group-on-screen.ts'
import { windowTabsAtom } from '../../common/tabs/window-tabs/window-tabs-atom.ts'
import { printedChatIn } from '../../features/chat/transcript/printed-chats.ts'
import { SMALL_WINDOW } from '../../kit/keyboard-focus/screen-home.ts'
import { isPaneInSight, pageInSight, rootOfKeyboard } from './window-areas.ts'

/**
 * Returns what prints the page, the file or the chat in front. A page or file comes before the chat beside it, unless something in the
 * chat is selected. Undefined if there is nothing to print.
 */
export function printerInSight(store: Store): (() => void) | undefined {
  const root = rootOfKeyboard()
  const chat = root ? printedChatIn(root) : undefined
  const printChat = chat && (() => void import('./print-file.ts').then((printing) => printing.printChat(chat.read)))
  if (printChat && (chat.isSelected || root?.matches(SMALL_WINDOW))) return printChat
  const page = pageInSight()
  if (page) return page.print
  const path = fileInSight(store)
  if (path === undefined) return printChat
  return () => void import('./print-file.ts').then(({ printFile }) => printFile(path))
}

function fileInSight(store: Store): string | undefined {
  const { selectedId, tabs } = store.get(appTabsAtom)
  const group = store.get(groupOnScreenAtom)
  const beside = group !== undefined && isPaneInSight() ? selectedTabIn(store.get(windowTabsAtom), group) : undefined
  const href = beside?.kind === 'screen' ? beside.href : tabs.find(({ id }) => id === selectedId)?.pathname
  const screen = matchScreen(href ?? '')
  const path = screen.kind === 'computer' ? (screen.version ?? screen.file) : undefined
  return path === undefined ? undefined : expandHomePath(path, api?.homeDir)
}
