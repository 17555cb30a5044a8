import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { keptElsewhere, rm, rmdir } from '../../base/files/own-data.ts'
import { logger } from '../../base/logger.ts'
import { beganAt, changesDir } from './journal.ts'
import { forget, onOtherDisks, trimStore } from './disk-room.ts'

const log = logger.scope('changes')

// When originals go, on the app's own disk and on all others: with what could still undo something by them, with age, and when room is short.

/** Removes what is older than this, and the oldest of the rest on disks that are short of room. */
export async function trimChanges(keptMs: number): Promise<void> {
  await inStores(async (store) => {
    await forget(store, (journal) => Date.now() - beganAt(journal) > keptMs)
    await trimStore(store)
  })
}

/** Removes what was kept for the turns of sessions that are gone. */
export const forgetSessions = (sessions: readonly SessionId[]): Promise<void> =>
  inStores((store) => forget(store, (journal) => sessions.some((session) => journal.startsWith(`${session}-`))))

async function inStores(work: (store: string) => Promise<void>): Promise<void> {
  const own = changesDir()
  await work(own)
  for (const store of onOtherDisks(own))
    // A disk can be unplugged at any moment, or be read-only by now.
    if (!isOnSilentDisk(store)) await work(store).catch((error: unknown) => log.warn(`Nothing could be removed: ${messageOf(error)}`))
}

/** Removes those of these copies that are originals. */
export async function forgetOriginals(copies: readonly string[]): Promise<void> {
  const own = path.join(changesDir(), 'originals')
  const originals = copies.filter((copy) => isBelow(own, copy) || keptElsewhere(copy) !== undefined)
  for (const original of originals) await rm(original, { force: true })
  // Others of the turn may still be beside them.
  for (const folder of new Set(originals.map((original) => path.dirname(original)))) await rmdir(folder).catch(() => {})
}
