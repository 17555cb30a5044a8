import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { z } from 'zod'
import { transcriptFile, transcriptRefusal } from './transcripts.ts'

/** What is stored of a slot's conversation in addition to Claude Code's own transcript. */
const ResumeRecordSchema = z.object({
  /** Names the transcript. */
  claudeSessionId: z.uuid(),
  /** The transcript's entry at the end of the slot's last finished step. */
  leaf: z.string().min(1),
  /** The entry at which the slot's current step began. A session that branches off starts there. */
  forkPoint: z.string().min(1).optional(),
  /** Fingerprints of the messages before the reply that ends at `leaf`. */
  seen: z.array(z.string()),
  /** The same for the conversation up to `forkPoint`, if that is more than `seen`. */
  seenAtFork: z.array(z.string()).optional(),
  awaitingToolCallIds: z.array(z.string()),
  /** The fingerprint of that reply (`replyPrintOf`). */
  replyPrint: z.string().optional(),
})
export type ResumeRecord = z.output<typeof ResumeRecordSchema>

/** A slot's record, or what is missing, in words: "no resume record". */
export type ReadRecord = { record: ResumeRecord; missing?: undefined } | { record?: undefined; missing: string }

export const recordsFolder = (configDir: string) => path.join(configDir, 'tesselwick-sessions')

/** Hashed, because a slot's name may be long or contain characters that file names can't. */
export const recordName = (slot: string) => `${createHash('sha256').update(slot).digest('hex').slice(0, 40)}.json`

/** Written when a step begins and when it finishes. The last one written counts. */
export async function writeResumeRecord(configDir: string, slot: string, record: ResumeRecord): Promise<void> {
  const file = path.join(recordsFolder(configDir), recordName(slot))
  await inTurn(file, async () => {
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
    // Not flushed to disk: losing the record in a power failure only costs a cold start.
    await replaceOwnFile(file, JSON.stringify({ ...record, slot }), { flush: false })
  })
}

/** The transcript that a slot's record names. Also reads records of earlier builds whose other fields differ. */
export const recordedTranscript = (configDir: string, slot: string) =>
  transcriptNamedIn(path.join(recordsFolder(configDir), recordName(slot)))

/** The slot whose record a file is. Records of earlier builds don't say. */
export async function slotIn(file: string): Promise<string | undefined> {
  const read = await readFile(file, 'utf8').catch(() => '')
  return z.object({ slot: z.string() }).safeParse(jsonOf(read)).data?.slot
}

const NamedTranscriptSchema = ResumeRecordSchema.pick({ claudeSessionId: true })

export async function transcriptNamedIn(file: string): Promise<string | undefined> {
  try {
    return NamedTranscriptSchema.parse(JSON.parse(await readFile(file, 'utf8'))).claudeSessionId
  } catch {
    return undefined
  }
}

type Reading = {
  configDir: string
  slot: string
  /** Whether to continue the slot's conversation, or to branch off where its current step began. */
  readFor: 'resume' | 'fork'
  /** Waits until no process is writing a conversation's transcript. */
  settled: (claudeSessionId: string) => Promise<void>
}

/** Reads a slot's record, provided that its transcript can be continued. */
export async function readResumeRecord({ configDir, readFor, settled, slot }: Reading): Promise<ReadRecord> {
  const text = await readFile(path.join(recordsFolder(configDir), recordName(slot)), 'utf8').catch(() => undefined)
  if (text === undefined) return { missing: 'no resume record' }
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return { missing: 'a resume record that is not JSON' }
  }
  const record = ResumeRecordSchema.safeParse(value).data
  if (!record) return { missing: 'a resume record in a shape this build does not read' }
  const { claudeSessionId, forkPoint, leaf } = record
  // Claude Code writes a step's entries slightly later than it reports them, and the last ones when it exits. A fork mustn't wait for this:
  // the parent is waiting for the task itself, and its fork point was written before.
  if (readFor === 'resume') await settled(claudeSessionId)
  const file = transcriptFile(configDir, claudeSessionId)
  const refusal = file && (await transcriptRefusal(file, readFor === 'fork' ? (forkPoint ?? leaf) : leaf))
  return refusal ? { missing: MISSING[refusal](claudeSessionId) } : { record }
}

const MISSING = {
  missing: (id: string) => `no transcript ${id}`,
  unreadable: (id: string) => `transcript ${id}, which is not a conversation this build reads`,
  'without the entry': (id: string) => `transcript ${id}, without the entry its record names`,
}
