import { useEffect, useEffectEvent, useState } from 'react'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { ROW_WANTED_EVENT } from '../../../lib/row-wanted-event.ts'
import { useScrollOwner } from '../message-scroller/index.ts'
import type { PlacedTurn } from './transcript-layout.ts'

/** The turn at which the reader left the transcript, once they come back to it: it is read and drawn, however far up it lies. */
export function useReturningTurn(turns: readonly PlacedTurn[], loadThrough: (messageId: string) => Promise<unknown>): string | undefined {
  const owner = useScrollOwner()
  const [id, setId] = useState<string>()
  useEffect(() => {
    const { viewport } = owner.elements()
    const want = (event: Event) => setId((event as CustomEvent<string>).detail)
    viewport?.addEventListener(ROW_WANTED_EVENT, want)
    return () => viewport?.removeEventListener(ROW_WANTED_EVENT, want)
  }, [owner])
  const load = useEffectEvent((wanted: string) => {
    // Without it the reader stands at the end, and can go there by themselves.
    if (!turns.some(({ turn }) => turn.id === wanted)) loadThrough(wanted).catch((error: unknown) => captureException(error))
  })
  useEffect(() => {
    if (id !== undefined) load(id)
  }, [id])
  return id
}
