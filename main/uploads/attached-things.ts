import path from 'node:path'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import type { DraftsSnapshot } from '../../src/shared/drafts.ts'
import { captureFor } from '../base/capture-exception.ts'
import { diskOf, keepsFileNumbers } from '../base/disks/mounts.ts'
import { hearDisks, isOnSilentDisk } from '../base/disks/silent-disks.ts'
import { findByIdentity } from '../base/files/found-by-identity.ts'
import { FileIdentitySchema, identityOf, isSameFileIdentity, type FileIdentity } from '../base/files/identity.ts'
import { notedHere } from '../base/noted-here.ts'

// Unsent messages name what is attached to them by its path, and other programs rename files. So this computer also notes which files they are.

/** The oldest are forgotten first. A message that is just being sent may have no draft any more. */
const MOST_NOTED = 500
/** Other programs replace a file when they save it, so it is looked at again while the person writes the message. */
const LOOK_AGAIN_MS = 5000

const notesFile = () => notedHere('attached.json')
const capture = captureFor('uploads')

/** Notes what is attached to drafts, until the returned function is called. */
export function followAttached(watch: (listener: (snapshot: DraftsSnapshot) => void) => () => void): () => void {
  const lookedAt = new Map<string, number>()
  return watch(({ drafts }) => {
    const now = Date.now()
    const attached = drafts
      .flatMap(({ attached = [], context = [] }) => [...attached, ...context])
      .flatMap((thing) => ('path' in thing ? thing.path : []))
    const due = attached.filter((place) => now - (lookedAt.get(place) ?? 0) >= LOOK_AGAIN_MS)
    for (const place of due) lookedAt.set(place, now)
    if (due.length) void noteAttached(due).catch(capture)
  })
}

async function noteAttached(places: readonly string[]): Promise<void> {
  await hearDisks(places)
  const seen = new Map<string, FileIdentity>()
  for (const place of places) {
    if (isOnSilentDisk(place) || !keepsFileNumbers(diskOf(place))) continue
    const identity = await identityOf(place).catch(() => null)
    if (identity) seen.set(place, identity)
  }
  await updateJsonRecord(notesFile(), (noted) => {
    const changed = Array.from(seen).filter(([place, identity]) => !isSameFileIdentity(identityIn(noted[place]), identity))
    if (!changed.length) return undefined
    const forgotten = Object.keys(noted).slice(0, -MOST_NOTED)
    return Object.fromEntries([...forgotten.map((place) => [place, undefined]), ...changed])
  })
}

const identityIn = (noted: unknown) => FileIdentitySchema.safeParse(noted).data ?? null

/** Where an attached thing is that another program may have renamed or moved nearby. Only call this for a disk that has just responded. */
export async function findAttached(place: string): Promise<string> {
  if (await identityOf(place)) return place
  const read = await readJsonRecord(notesFile())
  const identity = identityIn(read.kind === 'read' ? read.record[place] : undefined)
  if (!identity) return place
  // The disk may have another number now.
  const { dev = identity.dev } = (await identityOf(path.dirname(place))) ?? {}
  return (await findByIdentity({ ...identity, dev }, { was: place, isNear: true })) ?? place
}
