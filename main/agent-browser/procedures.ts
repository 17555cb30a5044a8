import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { WindowTabAnswerSchema, type AgentActivityReading, type WindowTabAsk } from '../../src/shared/browser/chat-tabs.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import { captureFor } from '../base/capture-exception.ts'
import { distinct, liveRead } from '../base/live-read.ts'
import { procedure } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { isExpectedNetworkError } from '../base/expected-network-error.ts'
import { CdpCommandTimeoutError } from '../guests/commands/command-timeout.ts'
import { navigateTarget, pageOnItsWay, restoreLastPage } from '../guests/loads.ts'
import type { ChatTabs } from './chat-tabs/contracts.ts'
import { windowTabAsksFor } from './chat-tabs/window-asks.ts'

type ProceduresServices = {
  browser: () => BrowserViewManager
  chatTabs: Pick<ChatTabs, 'isWorkedInNow' | 'lastActOf' | 'lastBrowserAgentActivity'>
}

const capture = captureFor('browser-open')
const opening = procedure.errors({ BROWSER_OPEN_FAILED: {} })

/** What a window asks about the pages of its tabs, and how it answers for its tabs. */
export function createBrowserProcedures({ browser, chatTabs }: ProceduresServices) {
  /** Readings as they change. One agent command after another gives one each, since each has its own time. */
  async function* activityOf(targetId: string, sessionId: SessionId | undefined, signal: AbortSignal | undefined) {
    const read = (): Omit<AgentActivityReading, 'revision'> => {
      const lastAt = sessionId ? chatTabs.lastActOf(targetId, sessionId) : chatTabs.lastBrowserAgentActivity(targetId)
      return { ...(!sessionId && { inUse: chatTabs.isWorkedInNow(targetId) }), ...(lastAt !== undefined && { lastAt }) }
    }
    const changes = (['browser.agentActivity', 'session.done'] as const).map(
      (topic) => (onChange: () => void) => publisher.subscribe(topic, onChange),
    )
    let revision = 0
    for await (const reading of distinct(liveRead({ changes, read, signal }))) yield { ...reading, revision: revision++ }
  }

  return {
    browser: {
      /** Makes the page of a tab in the asking window, at an address or back where the tab was. It answers once the page is there. */
      open: opening
        .input(
          z.object({
            targetId: StoreId.TabSchema,
            url: z.string().optional(),
            restoreUrl: z.string().optional(),
            /** The person only has a look at the address: the history says nothing of it. */
            isGlance: z.boolean().optional(),
            take: z.enum(['always', 'parked']).optional(),
          }),
        )
        .handler(async ({ context: { webContentsId, workspaceRef }, errors, input: { isGlance, restoreUrl, take, targetId, url } }) => {
          // A restore that comes meanwhile would load over it.
          const arrived = url === undefined ? undefined : pageOnItsWay(targetId)
          try {
            const pages = browser()
            const host = webContentsId === undefined ? undefined : { windowId: webContentsId, ...(take && { take }) }
            try {
              await pages.createTarget(targetId, host)
            } catch (error) {
              throw errors.BROWSER_OPEN_FAILED({ message: error instanceof Error ? error.message : 'Unknown error' })
            }
            workspaceRef.send({ type: 'registerBrowserTarget', targetId })
            if (isGlance && url !== undefined) pages.noteRestore(targetId, url)
            const loaded =
              url === undefined
                ? await restoreLastPage(pages, { targetId, ...(restoreUrl !== undefined && { fallbackUrl: restoreUrl }) })
                : await navigateTarget(pages, { targetId, url })
            if (!pages.getTargetMeta(targetId)) throw errors.BROWSER_OPEN_FAILED({ message: 'The page is gone' })
            if (loaded.ok || loaded.error instanceof CdpCommandTimeoutError) return
            // A site that can't be reached is no fault of the app, and where the person went stays with them.
            if (!isExpectedNetworkError(loaded.error)) capture(loaded.error)
          } finally {
            arrived?.()
          }
        }),
      events: {
        /** Marks a tab while an agent drives it. The window decides how long each arrival counts as work. */
        agentActivity: procedure
          .input(z.object({ targetId: z.string(), sessionId: StoreId.SessionSchema.optional() }))
          .handler(({ input: { sessionId, targetId }, signal }) => activityOf(targetId, sessionId, signal)),
      },
    },
    window: {
      /** What a window answers to an ask that it read. */
      tabDone: procedure.input(WindowTabAnswerSchema).handler(({ input }) => publisher.publish('window.tabDone', input)),
      events: {
        /** What the chats' agents ask of the window's tabs. */
        tab: procedure.handler(async function* ({ context, signal }): AsyncGenerator<WindowTabAsk, void, void> {
          yield* windowTabAsksFor(context.webContentsId, signal)
        }),
      },
    },
  }
}
