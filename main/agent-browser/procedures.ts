import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { WindowTabAnswerSchema, type AgentActivityReading, type WindowTabRequest } from '../../src/shared/browser/chat-tabs.ts'
import type { BrowserViewManager } from '../base/browser-view-manager.ts'
import { captureFor } from '../base/capture-exception.ts'
import { distinct, liveRead } from '../base/live-read.ts'
import { procedure } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { isExpectedNetworkError } from '../base/expected-network-error.ts'
import { CdpCommandTimeoutError } from '../guests/commands/command-timeout.ts'
import { navigateTarget, pageOnItsWay, restoreLastPage } from '../guests/loads.ts'
import type { ChatTabs } from './chat-tabs/contracts.ts'
import { windowTabAsksFor } from './chat-tabs/window-requests.ts'

type ProceduresServices = {
  browser: () => BrowserViewManager
  chatTabs: Pick<ChatTabs, 'isWorkedInNow' | 'lastActOf' | 'lastBrowserAgentActivity'>
}

const capture = captureFor('browser-open')
const opening = procedure.errors({ BROWSER_OPEN_FAILED: {} })

/** The procedures by which a window asks about its tabs' pages, and answers asks about its tabs. */
export function createBrowserProcedures({ browser, chatTabs }: ProceduresServices) {
  /** Yields each change. Every command of an agent yields one, since its time differs. */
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
      /** Creates the page of a tab in the calling window, at an address or where the tab last was. Returns once the page is there. */
      open: opening
        .input(
          z.object({
            targetId: StoreId.TabSchema,
            url: z.string().optional(),
            restoreUrl: z.string().optional(),
            /** The person only peeks at the address, so it isn't added to the history. */
            isGlance: z.boolean().optional(),
            take: z.enum(['always', 'parked']).optional(),
          }),
        )
        .handler(async ({ context: { webContentsId, workspaceRef }, errors, input: { isGlance, restoreUrl, take, targetId, url } }) => {
          // Without this, a restore that comes meanwhile would load its own address over this one.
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
            // An unreachable site isn't a fault of the app, and the addresses that a person visits aren't reported.
            if (!isExpectedNetworkError(loaded.error)) capture(loaded.error)
          } finally {
            arrived?.()
          }
        }),
      events: {
        /**
         * Yields while an agent drives the tab, so that the window can mark it. The window decides how long each reading counts as work.
         */
        agentActivity: procedure
          .input(z.object({ targetId: z.string(), sessionId: StoreId.SessionSchema.optional() }))
          .handler(({ input: { sessionId, targetId }, signal }) => activityOf(targetId, sessionId, signal)),
      },
    },
    window: {
      /** The window's answer to an ask that it read. */
      tabDone: procedure.input(WindowTabAnswerSchema).handler(({ input }) => publisher.publish('window.tabDone', input)),
      events: {
        /** The asks of the chats' agents about the window's tabs. */
        tab: procedure.handler(async function* ({ context, signal }): AsyncGenerator<WindowTabRequest, void, void> {
          yield* windowTabAsksFor(context.webContentsId, signal)
        }),
      },
    },
  }
}
