import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { presses } from './presses.ts'
import { guests } from './registry.ts'

/**
 * Whether an agent opened the page or was the last to act in it. Looking at a page doesn't count, and neither does scrolling by the person.
 */
export function isAgentsPage(targetId: BrowserTargetId): boolean {
  const { entry, usedAt = 0 } = guests.records().find((record) => record.entry.targetId === targetId) ?? {}
  const press = presses.latest(targetId)
  const pressedBy = (who: 'agent' | 'person') => (press?.by === who ? press.at : 0)
  return Math.max(entry?.lastAgentCommandAt ?? 0, pressedBy('agent')) > Math.max(usedAt, pressedBy('person'))
}
