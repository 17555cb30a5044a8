import { createReadStream, realpathSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { sessionFolder } from '../session/session-folder.ts'

/** Beyond this Claude Code shortens the name of a conversation's folder in a way of its own. */
const MAX_FOLDER_NAME = 200

/** The file in which Claude Code keeps a conversation, where that can be told. */
export function transcriptFile(configDir: string, claudeSessionId: string): string | undefined {
  const folder = whereItIs(sessionFolder(configDir)).replaceAll(/[^a-zA-Z0-9]/g, '-')
  return folder.length > MAX_FOLDER_NAME ? undefined : path.join(configDir, 'projects', folder, `${claudeSessionId}.jsonl`)
}

/** Claude Code goes by the folder that it finds itself in, past all links. */
function whereItIs(folder: string): string {
  try {
    return realpathSync(folder)
  } catch {
    // Nothing was held there yet.
    return folder
  }
}

const SpokenEntrySchema = z.object({
  uuid: z.string(),
  message: z.object({ content: z.union([z.string(), z.array(z.unknown())]) }),
})

type TranscriptRefusal = 'missing' | 'unreadable' | 'without the entry'

/**
 * Why a conversation cannot be gone on with from its entry `wanted`. Whatever is not understood refuses it: Claude Code may take a
 * transcript that it cannot read for an empty conversation, and say nothing.
 */
export async function transcriptRefusal(file: string, wanted: string): Promise<TranscriptRefusal | undefined> {
  let isThere = false
  try {
    for await (const line of wholeLines(file)) {
      if (!line.trim()) continue
      const entry = jsonOf(line)
      if (typeof entry !== 'object' || entry === null) return 'unreadable'
      const type = 'type' in entry ? entry.type : undefined
      if (type !== 'user' && type !== 'assistant') continue
      const spoken = SpokenEntrySchema.safeParse(entry)
      if (!spoken.success) return 'unreadable'
      isThere ||= spoken.data.uuid === wanted
    }
  } catch {
    return 'missing'
  }
  return isThere ? undefined : 'without the entry'
}

/** Without what no line end follows: that was being written when its process ended, and no record points to it. */
async function* wholeLines(file: string): AsyncGenerator<string> {
  let rest = ''
  for await (const chunk of createReadStream(file, { encoding: 'utf8', highWaterMark: 1024 * 1024 })) {
    const lines = (rest + String(chunk)).split('\n')
    rest = lines.pop() ?? ''
    yield* lines
  }
}

type Writer = { readonly closed: boolean; readonly exited: Promise<void> }
/** Claude Code writes a step's entries a little after it has told them. */
const WRITTEN_AFTER_MS = 400
const writers = new Map<string, Writer>()

/** Remembers which process writes a conversation's transcript, until it has ended. */
export function noteTranscriptWriter(claudeSessionId: string, writer: Writer): void {
  writers.set(claudeSessionId, writer)
  void writer.exited.then(() => {
    if (writers.get(claudeSessionId) === writer) writers.delete(claudeSessionId)
  })
}

/** Answers once no process writes that transcript. One that waits for its next request writes nothing; one that ends does. */
export async function transcriptSettled(claudeSessionId: string): Promise<void> {
  const writer = writers.get(claudeSessionId)
  if (writer) await (writer.closed ? writer.exited : withinTimeout(writer.exited, WRITTEN_AFTER_MS))
}

/** Removes a conversation that nothing will go on with, once its process has ended. */
export async function dropTranscript(configDir: string, claudeSessionId: string): Promise<void> {
  try {
    await writers.get(claudeSessionId)?.exited
    await removeTranscript(configDir, claudeSessionId)
  } catch (error) {
    logger.warn(`[claude-account] could not remove transcript ${claudeSessionId}: ${String(error)}`)
  }
}

export async function removeTranscript(configDir: string, claudeSessionId: string): Promise<void> {
  const file = transcriptFile(configDir, claudeSessionId)
  if (file) await rm(file, { force: true })
}
