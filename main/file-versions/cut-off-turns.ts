import { stat } from 'node:fs/promises'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { tellCutOffTurns } from '../base/turns/notes-under-way.ts'
import { currentHash } from './keep-version.ts'
import { OwnVersionSchema, TurnPlacesSchema, type OwnVersion } from './noted-versions.ts'
import { saveOriginals } from './version-records.ts'

/** What a running turn notes: how it found each file, again once it is known how it leaves it, and what it has done to places. */
const NotedSchema = z.object({ entry: OwnVersionSchema.optional(), places: TurnPlacesSchema.optional() })

/** Saves to their replies what cut-off turns had changed: of one session, before it gets another reply, or of all. */
export const saveCutOffTurns = (only?: SessionId): Promise<void> =>
  tellCutOffTurns(
    'files',
    async ({ lines, notedAt, turn }) => {
      const noted = lines.flatMap((line) => NotedSchema.safeParse(line).data ?? [])
      const places = noted.findLast((each) => each.places)?.places
      // The last line about each content that the turn found counts. The turn may have moved the file since the line before.
      const keyOf = ({ found, hash, hostPath }: OwnVersion) => JSON.stringify([found ?? hostPath, hash])
      const kept = Array.from(new Map(noted.flatMap(({ entry }) => (entry ? [[keyOf(entry), entry]] : []))).values())
      const messages = unwrap(await ChatReads.transcript({ ...turn, inherited: false, live: false }))
      const reply = messages.findLast(({ role }) => role === 'assistant')
      const isTold = reply?.parts.some((part) => part.type === 'data-fileVersions' && part.data.kind === 'original')
      const entries = await Promise.all(kept.map((entry) => withWhatIsLeft(entry, notedAt)))
      const files = entries.filter(({ hash, left }) => left !== hash)
      if (reply && !isTold) await saveOriginals({ ...turn, messageId: reply.id }, files, places)
    },
    only,
  )

/** A call writes a file right after its original is noted. A later change may be the person's. */
const WRITTEN_WITHIN_MS = 60_000

/** Adds how the interrupted call left the file. Where that can't be told, the file won't be undone. */
async function withWhatIsLeft(entry: OwnVersion, notedAt: number): Promise<OwnVersion> {
  if (entry.left !== undefined) return entry
  const writtenAt = (await stat(entry.hostPath).catch(() => undefined))?.mtimeMs ?? 0
  return writtenAt > notedAt + WRITTEN_WITHIN_MS ? entry : { ...entry, left: (await currentHash(entry.hostPath)) ?? null }
}
