import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
/** The result of a look at the disk with a time limit. */
type Look<Found> = { kind: 'found'; found: Found } | { kind: 'failed'; error: unknown } | { kind: 'late' }

type Pending = { answer: Promise<Look<unknown>>; isLate: boolean }
const pending = new Map<string, Pending>()

/**
 * Waits for a look at a place, but no longer than the limit. A look that was given up still occupies one of the few threads with which the
 * process reads files. Until it answers, the place isn't looked at again, and nobody waits for it.
 */
export async function lookWithin<Found>(place: string, limitMs: number, look: () => Promise<Found>): Promise<Look<Found>> {
  const known = pending.get(place) as (Pending & { answer: Promise<Look<Found>> }) | undefined
  if (known?.isLate) return { kind: 'late' }
  const mine = known ?? { answer: answerOf(place, look), isLate: false }
  if (!known) pending.set(place, mine)
  return withinTimeout(mine.answer, limitMs, () => {
    mine.isLate = true
    return { kind: 'late' }
  })
}

async function answerOf<Found>(place: string, look: () => Promise<Found>): Promise<Look<Found>> {
  try {
    return { kind: 'found', found: await look() }
  } catch (error) {
    return { kind: 'failed', error }
  } finally {
    pending.delete(place)
  }
}
