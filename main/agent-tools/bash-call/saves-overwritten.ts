import { isUtf8 } from 'node:buffer'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { delimiterOf } from '../../../src/shared/delimited-text/delimiter-of.ts'
import { mergeTables } from '../../../src/shared/delimited-text/merge-tables.ts'
import { parseCsv, type ParsedCsv } from '../../../src/shared/delimited-text/parse-csv.ts'
import { isWithin } from '../../../src/shared/text-merge/lacking-lines.ts'
import { mergeLines } from '../../../src/shared/text-merge/merge-lines.ts'
import { baseOfWriter, type Save } from '../../../src/shared/text-merge/read-before-writing.ts'
import { readFile } from '../../base/files/own-data.ts'
import { isCheckedOut } from '../../files/text/checked-out.ts'
import { keepUnclaimed } from '../../file-versions/save-changes.ts'
import { replacedAt } from '../../file-versions/turn-changes.ts'
import type { Change } from '../../shell/changes/journal.ts'
import type { Layout } from '../../shell/contracts.ts'
import { toolFs, type ToolFs } from '../../shell/file-system/tool-fs.ts'
import { shellPathIn } from '../../shell/paths/layout.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { changedLines } from '../model-tools/edit-file/diff.ts'
import { WAS_GONE } from '../model-tools/write-file.ts'
import { linesOfPerson, linesOfSession, type Replaced, savedByOthersAt, statsOf, wroteFile } from '../seen-files.ts'
import { knowsFile, lastSent, type OfCall } from '../sent-files.ts'
import { isTheWork } from './touches/the-work.ts'

// A command can overwrite what others have saved in a text while it ran, or since the session last read that.

type Ended = {
  changes: readonly Change[]
  command: string
  layout: Layout
  /** What the person's saves have replaced since the command began. */
  replaced: ReadonlyMap<string, readonly Replaced[]>
  startedAt: number
}

/** Of more files, and of larger ones, only the versions are kept. */
const MOST_FILES = 100
const MAX_TEXT_BYTES = 1024 * 1024
const MOST_TOLD = 6000

/**
 * Merges what others had saved in the texts that a command has written, or puts it back, and remembers how the command has left them. Returns what
 * the agent has to know of these files.
 */
export async function settleOverwrittenSaves(call: OfCall, ended: Ended): Promise<string | undefined> {
  const disk = await toolFs(ended.layout)
  const notes: string[] = []
  for (const [file, written] of writtenFiles(ended.changes).entries().take(MOST_FILES)) {
    const place = shellPathIn(ended.layout, file)
    const bytes = await disk.fs.readFileBuffer(place).catch(() => undefined)
    const [stats, text] = [await statsOf(file), textOf(bytes)]
    // What somebody has saved since the command's last write stays anyway.
    const isLeft = !written.left || (stats?.size === written.left.size && stats.mtimeMs === written.left.mtimeMs)
    if (!stats || !bytes || text === undefined || !isLeft) continue
    const at = { file: place, shown: disk.shown(place) }
    const last = written.found.at(-1)
    const before = last && textOf(await readFile(last.copy).catch(() => undefined))
    if (last && before === undefined) continue
    // What a turn's earlier calls have left there has no original of its own.
    const isOwn = last && (await replacedAt(file)).some(({ call: by, copy }) => by !== ended.changes[0].call && copy === last.copy)
    const savedAt = last && (await savedByOthersAt(call, file, isOwn ? undefined : last))
    const left = { ...ended, at, before: before ?? '', bytes, call, disk, file, found: written.found, savedAt, text }
    const settled = last ? savedAt !== undefined && (await settle(left)) : await noteOfGone(left)
    if (settled) notes.push(settled.note)
    await wroteFile(call.sessionId, { before: before ?? '', hostPath: file, savedAt, text: settled ? (settled.text ?? text) : text })
  }
  return notes.join('\n') || undefined
}

type State = { mtimeMs: number; size: number }
/** What a file held until somebody wrote there, in milliseconds. */
type Copy = State & { copy: string; until: number }
type Written = { found: Copy[]; left?: State | undefined }

/** The texts to which a command has written, with what it found there whenever others had written before, and how it left them. */
function writtenFiles(changes: readonly Change[]): Map<string, Written> {
  const files = new Map<string, Written>()
  const of = (file: string) => files.getOrInsertComputed(file, () => ({ found: [] }))
  for (const change of changes) {
    if ('made' in change) of(change.made)
    else if ('moved' in change) of(change.to).left = files.get(change.moved)?.left
    else if ('left' in change) of(change.left).left = { mtimeMs: change.written, size: change.size }
    else if ('changed' in change || 'removed' in change) {
      const { copy, size, written: mtimeMs } = change.original
      const file = 'changed' in change ? change.changed : change.removed
      const { left } = files.get(file) ?? {}
      const isOwn = files.has(file) && (!left || (left.size === size && left.mtimeMs === mtimeMs))
      if (!isOwn && copy !== undefined) of(file).found.push({ copy, mtimeMs, size, until: change.time })
    }
  }
  return new Map(files.entries().filter(([file]) => isTheWork(file)))
}

const textOf = (bytes: Uint8Array | undefined) =>
  bytes && bytes.length <= MAX_TEXT_BYTES && isUtf8(bytes) && !bytes.includes(0) ? Buffer.from(bytes).toString('utf8') : undefined

type Left = Ended & {
  at: { file: string; shown: string }
  /** What others had last saved there before the command's last write, or what it has found there. */
  before: string
  bytes: Uint8Array
  call: OfCall
  disk: ToolFs
  file: string
  found: readonly Copy[]
  savedAt: number | undefined
  /** What the command has left. */
  text: string
}
/** `text`: what the file holds now, if that isn't what the command has left. */
type Settled = { note: string; text?: string }

async function noteOfGone({ at, call, command, text }: Left): Promise<Settled | false> {
  return isOwnText(text, command) && (await knowsFile(call, at)) && { note: `[${at.shown}: ${WAS_GONE}]` }
}

async function settle(left: Left): Promise<Settled | false> {
  const { at, before, call, command, file, text } = left
  // Whatever was there still is, as after adding to it.
  if (new Set(linesOf(before)).isSubsetOf(new Set(linesOf(text)))) return false
  const saves = await savesMeanwhile(left)
  const sent = await lastSent(call, at)
  const isUnread = saves.length > 0 || (left.savedAt ?? 0) > sent.at
  if (isUnread && isOwnText(text, command)) return putBack(left)
  const [first, ...more] = saves
  if (first && !(await isCheckedOut(file).catch(() => false))) {
    const readTable = /\.(?:csv|tsv)$/i.test(file) ? (each: string) => parseCsv(each, delimiterOf(file, each)) : undefined
    const texts = { base: baseOfWriter(text, [first, ...more], readTable), ours: text, theirs: before }
    const merged = texts.base === before ? text : ((readTable && withOthersCells(texts, readTable)) ?? mergeLines(texts))
    if (merged === undefined) return putBack(left)
    if (merged !== text) return merge(left, merged)
  }
  return isUnread && noteOfLines(left, sent.text)
}

/** What a command has made of a table, with what others have changed there. */
function withOthersCells(texts: { base: string; ours: string; theirs: string }, read: (text: string) => ParsedCsv): string | undefined {
  const [base, made, saved] = [texts.base, texts.ours, texts.theirs].map(read)
  return mergeTables({ base, ours: saved, theirs: made })?.doc.text
}

/** Whether a command's own words contain every line of the text that it leaves. So it can't come from the disk. */
function isOwnText(text: string, command: string): boolean {
  const lines = linesOf(text)
  return lines.length > 0 && lines.every((line) => command.includes(line))
}
const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)

/** What the person and other agents have saved while the command ran, before its last write. */
async function savesMeanwhile({ before, changes, file, found, replaced, startedAt }: Left): Promise<Save[]> {
  const until = found.at(-1)?.until ?? 0
  const byPerson = (replaced.get(file) ?? []).map((each) => ({ isSave: true, text: textOf(each.bytes), until: each.until }))
  const read = async (copies: readonly Omit<Copy, keyof State>[], isSave: boolean) =>
    fewAtOnce(copies, 1, async (each) => ({ isSave, text: textOf(await readFile(each.copy).catch(() => undefined)), until: each.until }))
  const others = (await replacedAt(file)).filter((each) => each.call !== changes[0].call && each.until >= startedAt)
  const all = [...byPerson, ...(await read(others, true)), ...(await read(found, false))]
    .filter((each) => each.until <= until)
    .toSorted((one, other) => one.until - other.until)
  return all.flatMap(({ isSave, text: had }, index) => {
    const has = index + 1 < all.length ? all[index + 1].text : before
    return isSave && had !== undefined && has !== undefined && had !== has ? [{ had, has }] : []
  })
}

async function merge({ at, bytes, disk, text }: Left, merged: string): Promise<Settled | false> {
  if (!(await disk.fs.replaceFile(at.file, merged, bytes))) return false
  const changed = changedLines(text, merged, MOST_TOLD)
  const holds = changed === undefined ? 'Read it again before you go on there.' : `This came to it:\n${changed}`
  return {
    note: `[Somebody else has saved ${at.shown} while your command ran. Their changes are in it beside yours. ${holds}]`,
    text: merged,
  }
}

/** What others have saved stays, and the command's text becomes a version. */
async function putBack({ at, before, bytes, call, disk, file }: Left): Promise<Settled | false> {
  const kept = await keepUnclaimed(call, file, bytes)
  if (!(await disk.fs.replaceFile(at.file, before, bytes))) return false
  return {
    note: `[Somebody else has saved ${at.shown} since you last read all of it, so their text is there again.${kept === undefined ? '' : ` What your command wrote is kept as a version: ${disk.shown(shellPath(kept))}.`} Read the file with \`${TOOL_NAMES.readFile}\`, and make your change again with \`${TOOL_NAMES.editFile}\`.]`,
    text: before,
  }
}

/**
 * A program may have been meant to take these lines out. Nobody but the agent can tell. If it was never sent the text, only what the person has added
 * is known to be others'.
 */
async function noteOfLines({ at, before, call, disk, file, text }: Left, sent: string | undefined): Promise<Settled | false> {
  const trimmed = (lines: Iterable<string>) => new Set(Array.from(lines, (line) => line.trim()))
  const known = trimmed(linesOfSession(call.sessionId, file)).union(new Set(linesOf(sent ?? '')))
  const theirs = sent === undefined ? trimmed(linesOfPerson(file)) : undefined
  // A line to which something was added is still there.
  const gone = linesOf(before).filter((line) => !known.has(line) && (theirs?.has(line) ?? true) && !isWithin(text, line))
  if (!gone.length) return false
  const kept = await keepUnclaimed(call, file, Buffer.from(before))
  const lines = gone.join('\n')
  return {
    note: `[Somebody else has saved ${at.shown} since you last read all of it, and your command has taken these lines of theirs away:\n${lines.length > MOST_TOLD ? `${startOfText(lines, MOST_TOLD)}…` : lines}\n${kept === undefined ? 'They are in' : `The text before your command is ${disk.shown(shellPath(kept))}, among`} the file's versions. Put back what isn't meant to go, or tell the user.]`,
  }
}
