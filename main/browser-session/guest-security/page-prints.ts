import { setTimeout as wait } from 'node:timers/promises'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import { printScript, type PrintAnswer } from '../../../page-editor/guest/print.ts'
import type { GuestEntry } from '../../guests/guest-entry.ts'
import { presses } from '../../guests/presses.ts'
import { guests } from '../../guests/registry.ts'

const PrintSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.enum(['started', 'printed']) }),
  z.object({ kind: z.literal('asks'), id: z.number() }),
])

/** A page in a new tab may ask just before its tab is shown. */
const SHOWN_WITHIN_MS = 1000

/** The print dialog covers the whole window. So a page's scripts open it only once for each press by the person, and only in sight. */
export function letPagesPrint(session: Pick<Partition, 'guestScript'>): void {
  const script = session.guestScript({ source: printScript(), world: 'page' })
  const followed = new WeakSet<Guest>()
  const follow = (guest: Guest) => {
    if (followed.has(guest)) return
    followed.add(guest)
    guest.on('input', ({ at, isPress, kind }) => {
      if (kind === 'press' || isPress) script.send(guest, { pressedAt: at } satisfies PrintAnswer)
    })
  }
  script.onMessage(({ frame, guest, value }) => {
    follow(guest)
    const { data: print } = PrintSchema.safeParse(value)
    const entry = guests.get(guest.targetId)?.entry
    if (!print) return
    if (print.kind === 'printed' && entry) presses.countAnswer(entry.targetId, 'print')
    if (print.kind !== 'asks') return
    const { id } = print
    // The page closes its window only after the answer.
    void mayPrint(entry).then((isAllowed) => script.send(guest, { id, isAllowed } satisfies PrintAnswer, frame))
  })
}

async function mayPrint(entry: Pick<GuestEntry, 'targetId'> | undefined): Promise<boolean> {
  if (!entry) return false
  const press = presses.latest(entry.targetId)
  if (press?.by !== 'person') return false
  // A page also asks for the window that it has opened by this press and written itself.
  const isInSight = () => guests.records().some(({ entry: { shown, targetId } }) => shown && presses.latest(targetId) === press)
  for (const latest = Date.now() + SHOWN_WITHIN_MS; !isInSight() && Date.now() < latest;) await wait(20)
  return isInSight() && presses.countAnswer(entry.targetId, 'print') === 1
}
