import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { z } from 'zod'
import { transcriptFile, transcriptRefusal } from './transcripts.ts'

/** What is kept of a slot's conversation beside Claude Code's own transcript of it. */
const ResumeRecordSchema = z.object({
  /** The transcript that it names. */
  claudeSessionId: z.uuid(),
  /** The transcript's entry that the slot's last finished step ended on. */
  leaf: z.string().min(1),
  /** The entry at which the slot's current step began. A session that branches off begins there. */
  forkPoint: z.string().min(1).optional(),
  /** What led to the reply that `leaf` ends. */
  seen: z.array(z.string()),
  /** What the conversation holds at `forkPoint`, where that is more than `seen`. */
  seenAtFork: z.array(z.string()).optional(),
  awaitingToolCallIds: z.array(z.string()),
  /** The fingerprint of that reply (`replyPrintOf`). */
  replyPrint: z.string().optional(),
})
export type ResumeRecord = z.output<typeof ResumeRecordSchema>

/** A slot's record, or in words what is missing: "no resume record". */
export type ReadRecord = { record: ResumeRecord; missing?: undefined } | { record?: undefined; missing: string }

export const recordsFolder = (configDir: string) => path.join(configDir, 'tesselwick-sessions')

/** A slot's name may be long, and hold what no file name may. */
export const recordName = (slot: string) => `${createHash('sha256').update(slot).digest('hex').slice(0, 40)}.json`

/** Written as a step begins and as it finishes. The last one stands. */
export async function writeResumeRecord(configDir: string, slot: string, record: ResumeRecord): Promise<void> {
  const file = path.join(recordsFolder(configDir), recordName(slot))
  await inTurn(file, async () => {
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
    // A record that a power loss takes away costs a cold start.
    await replaceFile(file, JSON.stringify(record), { flush: false })
  })
}

/** The transcript that a slot's record names, also where an earlier build kept its other fields otherwise. */
export const recordedTranscript = (configDir: string, slot: string) =>
  transcriptNamedIn(path.join(recordsFolder(configDir), recordName(slot)))

const NamedTranscriptSchema = ResumeRecordSchema.pick({ claudeSessionId: true })

export async function transcriptNamedIn(file: string): Promise<string | undefined> {
  try {
    return NamedTranscriptSchema.parse(JSON.parse(await readFile(file, 'utf8'))).claudeSessionId
  } catch {
    // Whoever asks then leaves the transcript alone.
    return undefined
  }
}

type Reading = {
  configDir: string
  slot: string
  /** To go on with the slot's conversation, or to branch off from where its current step began. */
  readFor: 'resume' | 'fork'
  /** Waits until no process writes a conversation's transcript. */
  settled: (claudeSessionId: string) => Promise<void>
}

/** A slot's record, as long as its transcript can be gone on with. */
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
  // Claude Code writes a step's entries a little after it has told them, and the last as it ends. The parent of a task
  // waits for the task itself, and its fork point was there before.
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
