import { isDeepStrictEqual } from 'node:util'
import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { z } from 'zod'
import type { Draft, DraftOp } from '../../../src/shared/drafts.ts'
import { parseDraftFile } from '../../draft-files/draft-file.ts'
import { haveSameWords, isSentAs, type SentWords } from '../../draft-files/sent-words.ts'
import { withFolderOf } from './draft-forms.ts'

/** What is on the disk for a draft, as last written or read. The texts show whether either side has changed since. */
export type OnDisk = {
  dir: string
  file: string
  folder: string
  text: string
  /** The draft has no file of its own yet. Any that appears in its folder takes its place. */
  isLone?: true
}

/** All that the main process knows of one draft. It stays after the draft is gone, because a sync service may bring back the file. */
export type DraftRecord = {
  readonly id: string
  /** What windows show. Missing once the draft was sent or removed. */
  readonly shown?: Draft
  /** Missing as long as the draft has no file. */
  readonly onDisk?: OnDisk
  /** What was to be written when the disk gave no answer. The file may get it later, and nobody else has changed it then. */
  readonly tried?: string | undefined
  /** What this computer last wrote into the file. */
  readonly written?: string
  /** All files that held the draft when the folder was last read. */
  readonly files: readonly string[]
  /** What is being sent to a chat in this run, until it was sent or released. */
  readonly claimed?: SentWords
  /** The messages that were made from the draft in this run. */
  readonly sent: readonly SentWords[]
  /** Whether the disk didn't accept what windows show, so that it exists nowhere else. */
  readonly isUnwritten: boolean
  /** The number of the change in which a batch last touched the draft. Anything that was read before that is outdated. */
  readonly touchedIn: number
  /** Since when the file of a reply in this computer's box is missing, in milliseconds. */
  readonly missingSince?: number | undefined
  /** The files of what was pasted into the draft, by the ids of the pastes. */
  readonly pasted: ReadonlyMap<string, string>
}

export const newRecord = (id: string): DraftRecord => ({ id, files: [], sent: [], isUnwritten: false, touchedIn: 0, pasted: new Map() })

/** Returns the record of a draft that is gone. */
export const withoutDraft = ({ id, sent, touchedIn }: DraftRecord): DraftRecord => ({ ...newRecord(id), sent, touchedIn })

type Read = { draft: Draft; onDisk: OnDisk }

/** What the workspace had of a draft when its disk refused the next version. The paths begin in the workspace, which may move. */
export const FormerVersionSchema = z.object({ dir: z.string(), file: z.string(), text: z.string() })
export type FormerVersion = z.infer<typeof FormerVersionSchema>

export const formerVersion = ({ dir, file, text }: OnDisk, root: string): FormerVersion => ({
  dir: path.relative(root, dir),
  file: path.relative(root, file),
  text,
})
export const onDiskFrom = ({ dir, file, text }: FormerVersion, root: string): OnDisk => ({
  dir: path.resolve(root, dir),
  file: path.resolve(root, file),
  folder: '',
  text,
})

/** Whether a draft has words that a former version of its file hadn't. */
export const hasNewWords = ({ words }: Pick<Draft, 'words'>, { text }: Pick<OnDisk, 'text'>): boolean =>
  words.trim() !== '' && !haveSameWords(words, parseDraftFile(text, new Date())?.words ?? '')

/** Returns the record after the draft's file and folder have been read, and the same one if nothing has changed there. */
export function afterReading(record: DraftRecord, read: Read): DraftRecord {
  const { onDisk: known, shown } = record
  if (shown && isDeepStrictEqual(known, read.onDisk)) return record
  const draft = shown && textAfterReading(record, read) === 'shown' ? withFolderOf(shown, read.draft) : read.draft
  const { sendingTo: itsTarget, ...rest } = draft
  // This computer knows best what it is sending. What came after the message was sent is an ordinary draft.
  const sendingTo = record.claimed ? (shown?.sendingTo ?? itsTarget) : record.sent.length ? undefined : itsTarget
  return { ...record, onDisk: read.onDisk, shown: sendingTo ? { ...rest, sendingTo } : rest }
}

/**
 * Decides between the text that windows show and the one on the disk. Both count if somebody else has changed the file while ours couldn't be
 * written, or without having read what was written here.
 */
export function textAfterReading(record: DraftRecord, { draft, onDisk }: Read): 'both' | 'read' | 'shown' {
  const { isUnwritten, onDisk: known, shown, tried } = record
  if (!shown) return 'read'
  if (tried === onDisk.text || (known?.file === onDisk.file && known.text === onDisk.text)) return 'shown'
  if (isWrittenHere(record) && isUnread(shown, draft)) return 'both'
  if (!isUnwritten || draft.words.includes(shown.words.trim()) || (known && !hasNewWords(shown, known))) return 'read'
  return shown.words.includes(draft.words.trim()) ? 'shown' : 'both'
}

/**
 * Whether another computer, where the same new chat is open, has emptied its text, is sending other words, or had an older text that only
 * arrives now. Whoever writes on there has read these words.
 */
function isUnread({ chatId, sendingTo, updatedAt, words }: Draft, theirs: Draft): boolean {
  if (chatId || sendingTo || !words.trim() || theirs.words.includes(words.toWellFormed().trim())) return false
  // Files have the time in whole seconds.
  return !theirs.words.trim() || theirs.sendingTo !== undefined || theirs.updatedAt < Math.floor(updatedAt / 1000) * 1000
}

/** Whether the words on show were last written on this computer. */
export const isWrittenHere = ({ onDisk, shown, written }: DraftRecord): boolean =>
  shown !== undefined && (!shown.isFromElsewhere || (written !== undefined && written === onDisk?.text))

/**
 * Whether somebody has written over a reply that is in this computer's box. Only older versions do: they show it in their own box, and leave
 * the line that names ours in its file.
 */
export function isWrittenOver(record: DraftRecord, { draft, onDisk }: Read): boolean {
  const { claimed, onDisk: known, shown, tried } = record
  if (!shown?.chatId || claimed || [known?.text, tried].includes(onDisk.text)) return false
  return shown.elsewhere !== undefined || (isWrittenHere(record) && !draft.words.includes(shown.words.trim()))
}

export function afterOp(record: DraftRecord, op: DraftOp): DraftRecord {
  switch (op.type) {
    case 'claim':
      return record.shown ? { ...record, claimed: { at: new Date(op.at), things: thingsOf(record.shown), words: op.words } } : record
    case 'sent':
    case 'release':
    case 'remove': {
      const { claimed: _ended, ...rest } = record
      return rest
    }
    case 'create':
    case 'update':
      return record
  }
}

/** Whether one of the messages made from the draft has all that this version holds. */
export const isSent = ({ sent }: DraftRecord, draft: Draft): boolean => sent.some((each) => hasAllOf(draft, each))

/** Whether a message has all that a draft holds. */
export const hasAllOf = (draft: Draft, message: SentWords): boolean =>
  isSentAs({ things: thingsOf(draft), updated: new Date(draft.updatedAt), words: draft.words }, message)

/** Names what a draft holds besides its words. Files in its own folder keep their names if the folder comes back as another one. */
export const thingsOf = ({ attached = [], context = [], folder, inFolder = [] }: Draft): string[] =>
  [...attached, ...inFolder, ...context].map((thing) => {
    if (thing.kind === 'chat') return thing.chat
    if (thing.kind === 'link') return thing.url
    return folder !== undefined && isBelow(folder, thing.path) ? path.basename(thing.path) : thing.path
  })

/** Whether an op would take away words that arrived from another computer, and that the op's sender didn't know. */
export function takesAway(op: DraftOp, { now, seen }: { now: Draft | undefined; seen: Draft | undefined }): boolean {
  if (!now?.words.trim() || !seen || haveSameWords(seen.words, now.words)) return false
  const words = op.type === 'claim' ? op.words : op.type === 'update' ? op.set.words : op.type === 'remove' ? '' : undefined
  return words !== undefined && !words.includes(now.words.trim())
}

/** Returns a version of a draft as a draft of its own. Files in the other one's folder stay there. */
export function apart({ attached, folder, id: _id, inFolder: _its, sendingTo: _to, sendOn: _on, ...draft }: Draft, id: string): Draft {
  const elsewhere = attached?.filter((item) => folder === undefined || !isBelow(folder, item.path)) ?? []
  return { ...draft, id, ...(elsewhere.length > 0 && { attached: elsewhere }) }
}
