import { createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { readJsonRecordSync, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { FormerVersionSchema, type FormerVersion } from './draft-record.ts'

const NotesSchema = z.object({
  /** The drafts that this computer began and nobody else has changed, each with a hash of its file's text. */
  own: z.record(z.string(), z.string()).catch({}),
  /** The replies in this computer's box. An older version shows them in its own, and may take them away while this app is closed. */
  replies: z.record(z.string(), FormerVersionSchema).catch({}),
  /** The folders of drafts that this computer sent for another device, each with the chat that has the message. */
  sent: z.record(z.string(), z.object({ at: z.number(), chat: ChatIdSchema })).catch({}),
})

/** For this long, a sync service may still bring files of a sent draft. */
const ARRIVES_WITHIN_MS = 30 * 24 * 3600 * 1000

export type DraftNotes = ReturnType<typeof createDraftNotes>

/**
 * What this computer knows about drafts that their files can't say, because others write there too. `former` are the files of this app's
 * former device ids.
 */
export function createDraftNotes(file: string, former: readonly string[] = []) {
  let notes = notesIn(file)
  const ownBefore = former.map((each) => notesIn(each).own)
  async function keep(change: Partial<typeof notes>): Promise<void> {
    notes = { ...notes, ...change }
    await updateJsonRecord(file, () => notes)
  }

  return {
    /** Whether this computer began the draft and its file is as this computer left it. */
    isOwn: (id: string, text: string): boolean => [notes.own, ...ownBefore].some((own) => own[id] === hashOf(text)),
    /** The replies that were in this computer's box when they were last noted. */
    replies: (): [string, FormerVersion][] => Object.entries(notes.replies),
    /** Notes the texts of all drafts that are this computer's own, and the replies in its box. */
    async keepOwn(texts: ReadonlyMap<string, string>, inBox: ReadonlyMap<string, FormerVersion>): Promise<void> {
      const own = Object.fromEntries(Array.from(texts, ([id, text]) => [id, hashOf(text)]))
      const replies = Object.fromEntries(inBox)
      if (!isDeepStrictEqual([own, replies], [notes.own, notes.replies])) await keep({ own, replies })
    },
    /** Notes the name of the folder from which a message was sent to a chat. */
    async keepSent(folder: string, chat: ChatId): Promise<void> {
      const others = Object.entries(notes.sent).filter(([, { at }]) => isRecent(at))
      await keep({ sent: { ...Object.fromEntries(others), [folder]: { at: Date.now(), chat } } })
    },
    /** The names of folders into which files may still come that belong to a sent message. */
    sentFolders: (): string[] => Object.keys(notes.sent).filter((folder) => isRecent(notes.sent[folder]?.at ?? 0)),
    /** Returns the chat to which files belong that come into a folder late. */
    chatOf(folder: string): ChatId | undefined {
      const sent = Object.hasOwn(notes.sent, folder) ? notes.sent[folder] : undefined
      return sent && isRecent(sent.at) ? sent.chat : undefined
    },
  }
}

function notesIn(file: string) {
  const read = readJsonRecordSync(file)
  return NotesSchema.parse(read.kind === 'read' ? read.record : {})
}

const isRecent = (at: number) => Date.now() - at < ARRIVES_WITHIN_MS
const hashOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16)
