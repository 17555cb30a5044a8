import type { OnDisk } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { thisDisk } from './disk.ts'

/** A little longer than the look itself waits for its disks. */
const LIMIT_MS = 2000

type Asked = { place: string; answer: (found: OnDisk | undefined) => void }
let waiting: Asked[] = []

/**
 * Finds what lies at a path, also under other spellings of its name. Waits two seconds at most: then the answer is "unknown". Paths that are
 * asked for together share one look.
 */
export const findOnDisk = (place: string): Promise<OnDisk | undefined> =>
  new Promise((answer) => {
    if (!waiting.length) setImmediate(() => void look())
    waiting.push({ place, answer })
  })

async function look() {
  const asked = waiting
  waiting = []
  const places = asked.map(({ place }) => place)
  // If the look fails, nothing is known about any of them.
  const found = await thisDisk.look('find', { places }, undefined, AbortSignal.timeout(LIMIT_MS)).catch(() => undefined)
  for (const [index, { answer, place }] of asked.entries()) answer(found ? (found[index] ?? undefined) : { at: place, is: 'unknown' })
}
