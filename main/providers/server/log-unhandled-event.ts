/*
 * Reads the machine and the state from the actor itself and hands one error to the given
 * `captureException`.
 */
import type { AnyActorRef, AnyEventObject } from 'xstate'
import type { CaptureContext } from '../../base/capture-exception.ts'

/** Reports an event that an actor received in a state that doesn't handle it. */
export function logUnhandledEvent({
  captureException,
  event,
  self,
}: {
  captureException: (error: unknown, context?: CaptureContext) => void
  event: AnyEventObject
  self: AnyActorRef
}) {
  // The library's own events carry this prefix and are not worth a report.
  if (event.type.startsWith('xstate.')) return
  const { src } = self
  const machine = typeof src === 'string' ? src : ((src as { id?: string }).id ?? '')
  const { value: state } = self.getSnapshot() as { value?: unknown }
  captureException(new Error(`Unhandled event '${event.type}' in state machine '${machine}'`), {
    data: { event: event.type, machine, state },
  })
}
