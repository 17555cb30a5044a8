/*
 * Hands a draft's tab group over to the chat's id, so that the open tabs carry on there, and
 * closes home tabs instead of moving them. The returned function only regroups the tabs: closed
 * home tabs and the chat's pane setting stay as they are.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { createStore } from 'jotai'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { paneOpenByGroupAtom, setPaneOpen } from '../../../common/tabs/openers/group-panes.ts'
import { tabsIn } from '../../../common/tabs/model/group-model.ts'
import { isHomeTab } from '../../../common/tabs/model/window-tab.ts'
import type { WindowTabs } from '../../../common/tabs/window-tabs/window-tabs.ts'

type Handing = { chatId: ChatId; draftId: string; store: ReturnType<typeof createStore>; windowTabs: WindowTabs }

/** Moves a draft's tabs to its new chat. Returns a function that moves them back. */
export function handOverTabs({ chatId, draftId, store, windowTabs }: Handing): () => void {
  const group = draftGroupOf(draftId)
  const tabs = tabsIn(windowTabs.state(), group)
  // `every` is also true for an empty list, so a draft without tabs ends here too and gets an undo
  // that does nothing.
  if (tabs.every(isHomeTab)) {
    windowTabs.dropGroup(group)
    return () => {}
  }
  for (const tab of tabs) if (isHomeTab(tab)) windowTabs.close(tab.id)
  windowTabs.adoptGroup({ from: group, to: chatId })
  setPaneOpen(chatId, store.get(paneOpenByGroupAtom)[group] === true, store)
  return () => windowTabs.adoptGroup({ from: chatId, to: group })
}
