import { focusNothing } from '@tesselwick/desktop/page/focus-nothing.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useStore } from 'jotai'
import { useEffect } from 'react'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { composeAtom, leaveAsked, type ComposeEntry } from '../../common/tabs/compose-state.ts'
import { getTabRouter } from '../../common/tabs/app-tabs/strip-routers.ts'
import { isElsewhere } from '../../common/tabs/model/strip-model.ts'
import { groupOnScreenAtom } from '../../common/tabs/window-tabs/group-on-screen.ts'
import { isFollowedFrom } from './followed-link.ts'
import { hasUnsentWords } from './unsent-words.ts'

const isInUse = (chat: ChatId) => isFollowedFrom(chat) || hasUnsentWords(chat)
const isReadOn = (entry: ComposeEntry) => entry.kind === 'chat' && entry.isAsked && !entry.isDown && isFollowedFrom(entry.chatId)

/** Minimises the chats begun with "Ask" as soon as the person goes elsewhere, before the window draws what they have opened. */
export function useLeaveAsked(): void {
  const store = useStore()
  useEffect(() => {
    let before = store.get(appTabsAtom)
    return store.sub(appTabsAtom, () => {
      const now = store.get(appTabsAtom)
      // A file that was renamed is still the same.
      const isReaddressed = getTabRouter(now.selectedId ?? '')?.history.location.state.isReaddressed
      const isGone = !isReaddressed && isElsewhere(before, now)
      before = now
      if (!isGone) return
      store.set(composeAtom, (entries) => leaveAsked(entries, { groupOnScreen: store.get(groupOnScreenAtom), isInUse }))
      // The chat stays, but the keys are meant for what its link has opened.
      if (store.get(composeAtom).some(isReadOn)) focusNothing()
    })
  }, [store])
}
