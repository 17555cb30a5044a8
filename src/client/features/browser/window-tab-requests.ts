import { messageOf } from '@tesselwick/shared/message-of.ts'
import { useStore } from 'jotai'
import { useEffect, useEffectEvent } from 'react'
import type { WindowTabRequest } from '../../../shared/browser/chat-tabs.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { followStream } from '../../common/base/rpc/follow-stream.ts'
import { isKeyboardInPage, pooledGuests } from '../../common/pages/pool.ts'
import type { BrowserTabs } from '../../common/tabs/openers/browser-tabs.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'
import { givenPagesAtom } from '../../common/tabs/given-pages.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'
import { groupOnScreenAtom } from '../../common/tabs/window-tabs/group-on-screen.ts'
import { chatBelowAtom, composeGroupsAtom } from '../../common/tabs/compose-state.ts'
import { paneFillsRow } from '../../common/tabs/pane-widths.ts'
import { hasPersonTyped, isPersonTyping, isPersonWriting, keyboardHolder } from '../../kit/keyboard-focus/person-writes.ts'
import { actOnTab, type Busy, type TabAnswer } from './act-on-tab.ts'

/** People look up a code, or think, in the middle of a sentence. */
const PAUSE_MS = 60_000

async function busyIn(): Promise<Busy | undefined> {
  // The window doesn't hear what is typed in a web page, but the main process knows when one was last used.
  const page = Array.from(pooledGuests()).find(({ targetId }) => isKeyboardInPage(targetId))
  if (page) {
    const asked = { targetId: page.targetId, since: Date.now() - PAUSE_MS }
    return (await rpcClient.browser.guest.isUsedSince.call(asked).catch(() => false)) ? { isInTab: true } : undefined
  }
  const holder = keyboardHolder()
  const isInTab = holder?.closest('[data-tabs-beside]') != null
  // Somebody who has put the caret into a file beside the chat is about to write there.
  if (!isPersonTyping(PAUSE_MS) && !(isInTab && (isPersonWriting() || hasPersonTyped(PAUSE_MS)))) return undefined
  const smallWindow = holder?.closest<HTMLElement>('[data-compose-window]')?.dataset['composeWindow']
  return { isInTab, hasSent: holder?.matches('[data-empty]') === true, ...(smallWindow !== undefined && { smallWindow }) }
}

/** Renders nothing. While mounted, it does what the main process asks of the window's tabs. */
export function WindowTabRequests({ openers, pages }: { openers: Openers; pages: BrowserTabs }): null {
  const windowTabs = useWindowTabActions()
  const store = useStore()
  const answer = useEffectEvent(async (ask: WindowTabRequest) => {
    const given = await actOnTab(ask, {
      busyIn,
      givenPages: (group) => store.get(givenPagesAtom)[group] ?? [],
      groupOnScreen: () => store.get(groupOnScreenAtom),
      hasTabsOverChat: () => paneFillsRow(store.get(chatBelowAtom) ?? Infinity),
      isInSmallWindow: (group) => store.get(composeGroupsAtom).has(group),
      openers,
      pages,
      windowTabs,
    }).catch((error: unknown): TabAnswer => ({ error: messageOf(error) }))
    // The main process waits only briefly for the answer, so there is no point in sending it again.
    await rpcClient.workspace.window.tabDone.call({ ...given, requestId: ask.requestId }).catch(() => undefined)
  })
  useEffect(() => {
    const closed = new AbortController()
    void followStream({
      subscribe: (signal) => rpcClient.workspace.window.events.tab.call(undefined, { signal }),
      take: (ask: WindowTabRequest) => void answer(ask),
      signal: closed.signal,
    })
    return () => closed.abort()
  }, [])
  return null
}
