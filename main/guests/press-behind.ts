import { setTimeout as wait } from 'node:timers/promises'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { presses, type Press } from './presses.ts'

/** How soon after a press a page must act on it. */
const ANSWERED_WITHIN_MS = 5000
/** A press may be reported just after what the page does in answer to it. */
const PRESS_TOLD_WITHIN_MS = 250

/** The press in answer to which a page does something now. Undefined if nobody asked for that. */
export async function pressBehind(targetId: BrowserTargetId): Promise<Press | undefined> {
  const find = () => {
    const press = presses.latest(targetId)
    return press && !press.isOpening && Date.now() - press.at < ANSWERED_WITHIN_MS ? press : undefined
  }
  for (const latest = Date.now() + PRESS_TOLD_WITHIN_MS; !find() && Date.now() < latest;) await wait(10)
  return find()
}
