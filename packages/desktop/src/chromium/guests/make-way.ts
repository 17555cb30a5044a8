import { setTimeout as wait } from 'node:timers/promises'
import type { GuestState } from '../../types/guests.ts'
import type { Session } from '../pipe.ts'

/** A page that is only busy answers sooner, and is being left anyway. */
const HANGS_AFTER_MS = 2000

/**
 * Answers what a page asks before it is left, and ends its scripts where they hang. The next page of its site comes by the same process,
 * and would wait for them without end. Once that is on its way, nothing reaches them any more.
 */
export async function makeWay(session: Session, { dialog, isCrashed }: GuestState): Promise<void> {
  if (isCrashed) return
  if (dialog) session.tell('Page.handleJavaScriptDialog', { accept: false })
  const isThere = () => true
  // One that is gone is in nobody's way.
  const answered = session.send('Runtime.evaluate', { expression: '0' }).then(isThere, isThere)
  const isFree = await Promise.race([answered, wait(HANGS_AFTER_MS, false, { ref: false })])
  if (!isFree) session.tell('Runtime.terminateExecution')
}
