import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { processMark } from '@tesselwick/shared/processes/running-process.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { captureFor } from '../capture-exception.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../workspace-config.ts'

// The app can be killed while it writes a file. Before each write, the app's own data notes what an interruption would leave behind, and the
// next start cleans that up (`main/files/text/cut-off-writes.ts`). No other file is ever taken for such a leftover, whatever its name.

export const WriteNoteSchema = z.object({
  /** The process that writes. Several processes of the app share the notes. */
  process: z.string(),
  /** The unfinished file or folder, or the person's own file that is being overwritten. */
  path: z.string(),
  /** For a file that is overwritten: the hashes of the old and the new text. The texts themselves are kept beside the note. */
  texts: z.object({ old: z.string(), next: z.string() }).optional(),
})
export type WriteNote = z.infer<typeof WriteNoteSchema>

export const NOTE_EXTENSION = '.json'
export const writeNotesIn = (userDataDir: string): string => path.join(userDataDir, 'unfinished-writes')
let ownMark: string | undefined

/** Notes a write that is about to begin. Returns the path of the note without its extension. */
export function noteWrite(noted: Omit<WriteNote, 'process'>): string | undefined {
  // Nobody edits anything until a workspace is open.
  if (!hasWorkspaceConfig()) return undefined
  const folder = writeNotesIn(getWorkspaceConfig().userDataDir)
  const at = path.join(folder, randomUUID())
  const write = () =>
    writeFileSync(at + NOTE_EXTENSION, JSON.stringify({ ...noted, process: (ownMark ??= processMark()) }), { flag: 'wx', mode: 0o600 })
  try {
    write()
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    write()
  }
  return at
}

/**
 * Notes something that is about to be made. Call what this returns once it is complete or gone: until then, a crash means that the next
 * start deletes it.
 */
export function noteUnfinished(made: string): () => void {
  let at: string | undefined
  try {
    at = noteWrite({ path: made })
  } catch (error) {
    // The app's own disk may be full, for example. The file may lie on another disk, so write it anyway.
    captureFor('files')(error)
  }
  return () => {
    if (at !== undefined) rmSync(at + NOTE_EXTENSION, { force: true })
  }
}

/** Runs `write`, which makes a temporary file. By the time it settles, that file must be gone or have its real name. */
export async function whileNoted<Answer>(temporary: string, write: () => Promise<Answer>): Promise<Answer> {
  const forget = noteUnfinished(temporary)
  try {
    return await write()
  } finally {
    forget()
  }
}
