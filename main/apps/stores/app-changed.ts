import type { AppEvent } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { runningAskDriver } from '../../agent-tools/asks/ask-driver.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { openedActionLog } from '../../diagnostics/activity/action-log.ts'

/**
 * Call when something about an app changed on this computer. All lists of apps are then read again. Pass the event if the person caused the
 * change: this computer's cards for the app are updated, and the chat that asked is told.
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

/** The events that are kept in the log of the person's actions. */
const SIGN_INS: Partial<Record<AppEvent['event'], 'signed in' | 'failed to sign in'>> = {
  connected: 'signed in',
  failed: 'failed to sign in',
}
