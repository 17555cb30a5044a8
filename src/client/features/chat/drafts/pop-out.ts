import type { createStore } from 'jotai'
import { chatHref, draftHref, INBOX_HREF, sameHref } from '../../../../shared/screen-routes.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import type { AppTabs } from '../../../common/tabs/app-tabs/app-tabs.ts'
import { focusComposerAtEnd } from '../../../common/comments/focus-composer.ts'
import { composeAtom, groupOfEntry, raise, type ComposeEntry } from '../../../common/tabs/compose-state.ts'

type InStrip = { store: Pick<ReturnType<typeof createStore>, 'get' | 'set'>; strip: Pick<AppTabs, 'navigate'> }

/** Moves a conversation to a small window, where the person goes on writing. The tab that showed it goes to a new chat. */
export function popOut(entry: ComposeEntry, at: InStrip): void {
  leaveTab(entry.kind === 'chat' ? chatHref(entry.chatId) : draftHref(entry.draftId), at)
  at.store.set(composeAtom, (entries) => raise(entries, entry))
  focusComposerAtEnd(groupOfEntry(entry))
}

/** If the selected tab is at an address, takes it elsewhere. Returns whether it did. */
export function leaveTab(href: string, { store, strip }: InStrip): boolean {
  const { selectedId, tabs } = store.get(appTabsAtom)
  const up = tabs.find(({ id }) => id === selectedId)
  const isUp = up !== undefined && sameHref(up.pathname, href)
  if (isUp) strip.navigate(INBOX_HREF, { replace: true })
  return isUp
}
