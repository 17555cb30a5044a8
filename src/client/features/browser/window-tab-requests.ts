import { messageOf } from '@tesselwick/shared/message-of.ts'
import { useStore } from 'jotai'
import { useEffect, useEffectEvent } from 'react'
import type { WindowTabRequest } from '../../../shared/browser/chat-tabs.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { followStream } from '../../common/base/rpc/follow-stream.ts'
import { isKeyboardInPage, pooledGuests } from '../../common/pages/pool.ts'
import type { BrowserTabs } from '../../common/tabs/openers/browser-tabs.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'
import { groupOnScreenAtom } from '../../common/tabs/window-tabs/group-on-screen.ts'
import { isPersonTyping } from '../../kit/keyboard-focus/person-writes.ts'
import { actOnTab, type TabAnswer } from './act-on-tab.ts'

/** People look up a code, or think, in the middle of a sentence. */
const PAUSE_MS = 60_000

/** The window doesn't hear what is typed in a web page, but the main process knows when one was last used. */
async function writesIn(): Promise<'page' | 'text' | undefined> {
  const page = Array.from(pooledGuests()).find(({ targetId }) => isKeyboardInPage(targetId))
  if (!page) return isPersonTyping(PAUSE_MS) ? 'text' : undefined
  const asked = { targetId: page.targetId, since: Date.now() - PAUSE_MS }
  return (await rpcClient.browser.guest.isUsedSince.call(asked).catch(() => false)) ? 'page' : undefined
}

/** Renders nothing. While mounted, it does what the main process asks of the window's tabs. */
export function WindowTabRequests({ openers, pages }: { openers: Openers; pages: BrowserTabs }): null {
  const windowTabs = useWindowTabActions()
  const store = useStore()
  const answer = useEffectEvent(async (ask: WindowTabRequest) => {
    const given = await actOnTab(ask, { groupOnScreen: () => store.get(groupOnScreenAtom), openers, pages, windowTabs, writesIn }).catch(
      (error: unknown): TabAnswer => ({
        error: messageOf(error),
      }),
    )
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
