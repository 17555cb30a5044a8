import { createReadStream, realpathSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { sessionFolder } from '../session/session-folder.ts'

/** Claude Code shortens longer folder names in a way of its own. */
const MAX_FOLDER_NAME = 200

/** The file in which Claude Code stores a conversation. Undefined if its name can't be determined. */
export function transcriptFile(configDir: string, claudeSessionId: string): string | undefined {
  const folder = whereItIs(sessionFolder(configDir)).replaceAll(/[^a-zA-Z0-9]/g, '-')
  return folder.length > MAX_FOLDER_NAME ? undefined : path.join(configDir, 'projects', folder, `${claudeSessionId}.jsonl`)
}

/** Resolves links, since Claude Code uses the real path of its working folder. */
function whereItIs(folder: string): string {
  try {
    return realpathSync(folder)
  } catch {
    return folder
  }
}

const SpokenEntrySchema = z.object({
  uuid: z.string(),
  message: z.object({ content: z.union([z.string(), z.array(z.unknown())]) }),
})

type TranscriptRefusal = 'missing' | 'unreadable' | 'without the entry'

/**
 * Why a conversation can't be continued from its entry `wanted`. Refuses everything that it doesn't understand, because Claude Code may
 * silently treat an unreadable transcript as an empty conversation.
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

/** Yields only complete lines. The process ended while it was writing an incomplete last one, and no record refers to that. */
async function* wholeLines(file: string): AsyncGenerator<string> {
  let rest = ''
  for await (const chunk of createReadStream(file, { encoding: 'utf8', highWaterMark: 1024 * 1024 })) {
    const lines = (rest + String(chunk)).split('\n')
    rest = lines.pop() ?? ''
    yield* lines
  }
}

type Writer = { readonly closed: boolean; readonly exited: Promise<void> }
/** Claude Code writes a step's entries slightly later than it reports them. */
const WRITTEN_AFTER_MS = 400
const writers = new Map<string, Writer>()

/** Remembers which process writes a conversation's transcript until that process has ended. */
export function noteTranscriptWriter(claudeSessionId: string, writer: Writer): void {
  writers.set(claudeSessionId, writer)
  void writer.exited.then(() => {
    if (writers.get(claudeSessionId) === writer) writers.delete(claudeSessionId)
  })
}

/** Settles once no process is writing the transcript. A process that waits for its next request doesn't write; one that is ending does. */
export async function transcriptSettled(claudeSessionId: string): Promise<void> {
  const writer = writers.get(claudeSessionId)
  if (writer) await (writer.closed ? writer.exited : withinTimeout(writer.exited, WRITTEN_AFTER_MS))
}

/** Deletes a conversation that nothing will continue, once its process has ended. */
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
