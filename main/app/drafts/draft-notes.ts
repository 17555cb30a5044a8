import { createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { readJsonRecordSync, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'

const NotesSchema = z.object({
  /** The drafts that this computer began and nobody else has changed, each with a hash of its file's text. */
  own: z.record(z.string(), z.string()).catch({}),
})

export type DraftNotes = ReturnType<typeof createDraftNotes>

/** What this computer knows about drafts that their files can't say, because others write there too. */
export function createDraftNotes(file: string) {
  const read = readJsonRecordSync(file)
  let notes = NotesSchema.parse(read.kind === 'read' ? read.record : {})

  return {
    /** Whether this computer began the draft and its file is as this computer left it. */
    isOwn: (id: string, text: string): boolean => notes.own[id] === hashOf(text),
    /** Notes the texts of all drafts that are this computer's own. */
    async keepOwn(texts: ReadonlyMap<string, string>): Promise<void> {
      const own = Object.fromEntries(Array.from(texts, ([id, text]) => [id, hashOf(text)]))
      if (isDeepStrictEqual(own, notes.own)) return
      notes = { ...notes, own }
      await updateJsonRecord(file, () => notes)
    },
  }
}

const hashOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16)
