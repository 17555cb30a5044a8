import { existsSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { decodeFileText } from '../../../src/shared/text-encodings.ts'
import { mkdirSync, writeFile } from '../../base/files/own-data.ts'
import { changesDir } from '../../shell/changes/journal.ts'
import { statsOf } from '../../shell/changes/originals.ts'
import { hashOf } from '../keep-version.ts'
import { isAsLeft, type Left, type StepBack } from '../noted-versions.ts'
import { statsAt } from '../places/on-disk.ts'
import { readerOfChat } from '../read-by-rules.ts'
import type { TurnChanges } from '../turn-changes.ts'

/** Larger texts are undone as a whole or not at all. */
const MOST_MERGED_BYTES = 1024 * 1024
/** While a turn runs, nobody writes in between in all of the files that a program changes at once. */
const MOST_AT_ONCE = 100
const FILES_AT_ONCE = 8

const folderOf = (journal: string) => path.join(changesDir(), 'originals', journal, 'left')
const copyOf = (journal: string, { id, size, written }: Left) =>
  path.join(folderOf(journal), hashOf(Buffer.from(`${id} ${size} ${written}`)).slice(0, 32))

/** Keeps the texts that a turn has changed as its calls have left them. If somebody else writes there next, Undo can take out what they did. */
export async function keepTextsLeft(turn: TurnChanges, steps: readonly StepBack[], { isLast = false } = {}): Promise<void> {
  const texts = steps.flatMap(({ at, left, was }) =>
    at !== undefined && left && was?.copy !== undefined && !at.includes(`${path.sep}.git${path.sep}`) ? [{ at, left }] : [],
  )
  if (!texts.length) return
  const read = await readerOfChat(turn)
  await fewAtOnce(isLast ? texts : texts.slice(0, MOST_AT_ONCE), FILES_AT_ONCE, async ({ at, left }) => {
    if ((left.size ?? Infinity) > MOST_MERGED_BYTES || existsSync(copyOf(turn.journal, left))) return
    const bytes = await read(at).catch(() => undefined)
    // Somebody else may have written there by now.
    const now = statsAt(at)
    const isStill = now && isAsLeft(left, statsOf(now))
    if (bytes && isStill) await keepText(turn.journal, left, bytes)
  })
}

/** Keeps what a file held as a turn has left it. */
export async function keepText(journal: string, left: Left, bytes: Uint8Array): Promise<void> {
  if (bytes.length > MOST_MERGED_BYTES || !isText(bytes)) return
  mkdirSync(folderOf(journal), { recursive: true, mode: 0o700 })
  await writeFile(copyOf(journal, left), bytes, { mode: 0o600 })
}

/** The beginning tells for most pictures, of which a program can change thousands. */
const isText = (bytes: Uint8Array) => decodeFileText(bytes.subarray(0, BEGINNING), true).saveable && decodeFileText(bytes).saveable
const BEGINNING = 4096

/** Adds the text that was kept of it. */
export function withText(journal: string, left: Left): Left {
  const copy = copyOf(journal, left)
  return existsSync(copy) ? { ...left, copy } : left
}
