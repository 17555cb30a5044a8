import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { publisher } from '../../base/publisher.ts'
import type { ChatTabs } from './contracts.ts'

/** How many pages' activity is kept. The page idle for longest is dropped first. */
const KEPT_ACTIVITY_TARGETS = 500

export type Activity = Pick<ChatTabs, 'lastBrowserAgentActivity' | 'noteBrowserAgentActivity' | 'onBrowserAgentActivity'>

/** Records when an agent last worked in each page, for the marks that windows draw and to tell agents' visits from the person's. */
export function createActivity(): Activity {
  /** Latest last. */
  const lastAt = new Map<string, number>()
  const listeners = new Set<(targetId: string) => void>()
  return {
    noteBrowserAgentActivity(targetId: string): void {
      keepLatest(lastAt, targetId, Date.now(), KEPT_ACTIVITY_TARGETS)
      publisher.publish('browser.agentActivity', { targetId })
      for (const listener of Array.from(listeners)) listener(targetId)
    },
    lastBrowserAgentActivity: (targetId: string): number | undefined => lastAt.get(targetId),
    onBrowserAgentActivity(listener: (targetId: string) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
