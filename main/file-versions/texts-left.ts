import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { decodeFileText } from '../../src/shared/text-encodings.ts'
import { mkdirSync, writeFile } from '../base/files/own-data.ts'
import { changesDir } from '../shell/changes/journal.ts'
import { type Entry, pathOf, repositoryAround } from './fold-changes.ts'
import { hashOf } from './keep-version.ts'
import { seeNow } from './places/on-disk.ts'
import { readerOfChat } from './read-by-rules.ts'
import type { TurnChanges } from './turn-changes.ts'
import { isLeftAs, MOST_MERGED_BYTES } from './what-changed.ts'

export const textsLeftDir = ({ journal }: TurnChanges): string => path.join(changesDir(), 'originals', journal, 'left')

/** While a turn runs, nobody writes in between in all of the files that a program changes at once. */
const MOST_AT_ONCE = 100
const FILES_AT_ONCE = 8

/** Keeps the texts that a turn has changed as its calls have left them. If somebody else writes there next, Undo can take out what they did. */
export async function keepTextsLeft(turn: TurnChanges, { isLast = false } = {}): Promise<void> {
  const isWanted = (entry: Entry) =>
    entry.isThere && entry.originals.at(-1)?.text === undefined && !repositoryAround(entry) && turn.isShown(entry)
  const wanted = turn.folded.touched.values().filter((entry) => entry.originals.length > 0 && isWanted(entry))
  const entries = Array.from(wanted.take(isLast ? Infinity : MOST_AT_ONCE))
  if (!entries.length) return
  mkdirSync(textsLeftDir(turn), { recursive: true, mode: 0o700 })
  const read = await readerOfChat(turn)
  await fewAtOnce(entries, FILES_AT_ONCE, async (entry) => {
    const { left, originals } = entry
    const at = pathOf(entry)
    const size = seeNow(at)?.stats.size ?? Infinity
    const bytes = size > MOST_MERGED_BYTES ? undefined : await read(at).catch(() => undefined)
    // Somebody else may have written there by now.
    const now = seeNow(at)
    const isText = bytes && now && isLeftAs(entry, now) && decodeFileText(bytes).saveable
    const hash = isText ? hashOf(bytes) : undefined
    const text = hash === undefined ? null : { copy: path.join(textsLeftDir(turn), hash), hash }
    if (bytes && text) await writeFile(text.copy, bytes, { mode: 0o600 })
    const found = originals.at(-1)
    if (found && entry.left === left) found.text = text
  })
}
