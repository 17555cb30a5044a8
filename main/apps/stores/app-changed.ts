import type { AppEvent } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { runningAskDriver } from '../../agent-tools/asks/ask-driver.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { openedActionLog } from '../../diagnostics/activity/action-log.ts'

/**
 * Something of an app changed on this computer: every list of apps reads again. With an event, which is what the person did to it, this
 * computer's cards that ask for the app follow, and the chat that asked hears of it.
 */
export function appChanged(slug: string, event?: Omit<AppEvent, 'slug'>): void {
  publisher.publish('app.updated', null)
  if (!event) return
  const did = SIGN_INS[event.event]
  if (did) openedActionLog()?.record({ kind: 'app', name: event.name, did })
  runningAskDriver()
    .then((driver) => driver.settleSignIns({ ...event, slug }))
    .catch(captureFor('apps'))
}

/** What of it the log of the person's actions keeps. */
const SIGN_INS: Partial<Record<AppEvent['event'], 'signed in' | 'failed to sign in'>> = {
  connected: 'signed in',
  failed: 'failed to sign in',
}
