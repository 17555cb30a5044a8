import { isUtf8 } from 'node:buffer'
import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { ChangeSet, Text } from '@codemirror/state'
import { changesBetween } from '../../../src/shared/text-merge/line-diff.ts'
import { rebase } from '../../../src/shared/text-merge/rebase.ts'
import { fileText, textForm } from '../../../src/shared/text-merge/text-form.ts'
import { changeSize, keepsHalf } from '../../../src/shared/text-merge/written-text.ts'
import { readFile } from '../../base/files/own-data.ts'
import { isCheckedOut } from '../../files/text/checked-out.ts'
import type { Change } from '../../shell/changes/journal.ts'
import type { Layout } from '../../shell/contracts.ts'
import { toolFs, type ToolFs } from '../../shell/file-system/tool-fs.ts'
import { shellPathIn } from '../../shell/paths/layout.ts'
import { isFromMemory, knownText, knowsFile, sentBefore, type OfCall, type Sent } from '../known-text.ts'
import { changedLines } from '../model-tools/edit-file/diff.ts'
import { WAS_GONE } from '../model-tools/write-file.ts'
import { savedByOthersAt, statsOf, wroteFile } from '../seen-files.ts'
import { isTheWork } from './touches/the-work.ts'

// A command can overwrite what others have written in a text since the model read it, or since a slow program did.

type Ended = {
  changes: readonly Change[]
  command: string
  layout: Layout
  /** What texts held before the person saved them while the command ran. */
  savedMeanwhile: ReadonlyMap<string, string>
  startedAt: number
}

/** Of more files, and of larger ones, only the versions are kept. */
const MOST_FILES = 100
const MAX_TEXT_BYTES = 1024 * 1024
const MOST_TRIES = 5
const MOST_TOLD = 6000

/**
 * Puts back what others had written into texts that a command has overwritten without having read that, and remembers what the command itself has
 * written. Returns what the agent has to know of these files. What can't be put back is among the file's versions.
 */
export async function putBackUnreadWords(call: OfCall, ended: Ended): Promise<string | undefined> {
  const disk = await toolFs(ended.layout)
  const read = async (file: string) => textOf(await disk.fs.readFileBuffer(shellPathIn(ended.layout, file)).catch(() => undefined))
  const notes: string[] = []
  let sent: ReturnType<typeof sentBefore> | undefined
  const files = writtenFiles(ended.changes).entries()
  for (const [file, { found, left }] of files.filter(([written]) => isTheWork(written)).take(MOST_FILES)) {
    const [before, text] = [found ? textOf(await readFile(found.copy).catch(() => undefined)) : '', await read(file)]
    if (before === undefined || text === undefined) continue
    const stats = await statsOf(file)
    const savedAt = found && (await savedByOthersAt(call, file, found))
    const place = shellPathIn(ended.layout, file)
    const at = { file: place, shown: disk.shown(place) }
    const isBack = !found && isFromMemory(text, ended.command, undefined) && (await knowsFile(call, at))
    const note = isBack
      ? `[${at.shown}: ${WAS_GONE}]`
      : savedAt && (await putBack({ ...ended, before, disk, file, savedAt, sent: await (sent ??= sentBefore(call)) }))
    // What somebody has saved since the command left the file isn't the command's.
    if (stats?.size === left?.size && stats?.mtimeMs === left?.mtimeMs)
      await wroteFile(call.sessionId, { before, hostPath: file, savedAt, text })
    if (!note) continue
    notes.push(note)
    await wroteFile(call.sessionId, { before: text, hostPath: file, savedAt, text: (await read(file)) ?? text })
  }
  return notes.join('\n') || undefined
}

type State = { mtimeMs: number; size: number }
type Written = { found?: State & { copy: string }; left?: State }

/** The files to which a command has written, with what they held before and how it left them. */
function writtenFiles(changes: readonly Change[]): Map<string, Written> {
  const files = new Map<string, Written>()
  const of = (file: string) => files.getOrInsertComputed(file, () => ({}))
  for (const change of changes) {
    if ('made' in change) of(change.made)
    else if ('moved' in change) of(change.to)
    else if ('left' in change) of(change.left).left = { mtimeMs: change.written, size: change.size }
    else if ('changed' in change || 'removed' in change) {
      const { copy, size, written: mtimeMs } = change.original
      const file = 'changed' in change ? change.changed : change.removed
      const { left } = files.get(file) ?? {}
      const isOwn = files.has(file) && (!left || (left.size === size && left.mtimeMs === mtimeMs))
      if (!isOwn && copy !== undefined) of(file).found = { copy, mtimeMs, size }
    }
  }
  return files
}

const textOf = (bytes: Uint8Array | undefined) =>
  bytes && bytes.length <= MAX_TEXT_BYTES && isUtf8(bytes) && !bytes.includes(0) ? Buffer.from(bytes).toString('utf8') : undefined

type Overwritten = Omit<Ended, 'changes'> & { before: string; disk: ToolFs; file: string; savedAt: number; sent: Sent | undefined }

async function putBack(overwritten: Overwritten): Promise<string | undefined> {
  const { before, disk, file, layout } = overwritten
  const place = shellPathIn(layout, file)
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const bytes = await disk.fs.readFileBuffer(place).catch(() => undefined)
    const now = textOf(bytes)
    if (!bytes || now === undefined || now === before) return undefined
    const merged = withUnreadWords(overwritten, now)
    if (merged === false || (await isCheckedOut(file))) return undefined
    const shown = disk.shown(place)
    if (merged === undefined)
      return `[${shown} held a version that you hadn't read, and your command has written over it. It is kept as the file's earlier version. Tell the user, or put back what they need:\n${changedLines(now, before, MOST_TOLD) ?? cut(before)}]`
    const { isWhole, text } = merged
    const rest = isWhole ? '' : " Where you both changed the same words, yours stand, and theirs are kept as the file's earlier version."
    // The model has to read what others have changed, or it would come back again.
    const changes = changedLines(now, text, MOST_TOLD)
    const holds = changes === undefined ? `now holds:\n${cut(text)}` : `has changed by this:\n${changes}`
    if (await disk.fs.replaceFile(place, text, bytes))
      return `[Somebody else had changed ${shown} since you last read it. Their changes are in it again, beside yours.${rest} ${path.basename(file)} ${holds}]`
  }
  return undefined
}

const cut = (text: string) => (text.length > MOST_TOLD ? `${startOfText(text, MOST_TOLD)}…` : text)

/** `isWhole` is false if others had also changed words that the agent has changed. Its own stand there. */
type Merged = { isWhole: boolean; text: string }

/** The text with what others had written. Undefined if that can't be told or added, false if nothing is missing. */
function withUnreadWords(overwritten: Overwritten, now: string): Merged | false | undefined {
  const { before, command, file, savedAt, savedMeanwhile, sent, startedAt } = overwritten
  const texts = { before: plain(before), now: plain(now) }
  const isOwn = () => isFromMemory(texts.now, command, sent)
  const isSavedSince = savedAt >= startedAt
  const known = sent && knownText(sent, { ...texts, savedAt })
  const found = isSavedSince ? savedMeanwhile.get(file) : undefined
  // The text comes from what the model knows, from what the program had found, or from what was there in the end.
  const earlier = [known ?? '', plain(found ?? '')].filter((text) => text !== '' && text !== texts.before)
  if (!earlier.length) return known !== texts.before && (isSavedSince ? undefined : isOwn() && replacedUnseen(before, now))
  const merged = mergedWith(before, { earlier, now })
  // A program that has read the text may also have been meant to take these words out.
  return merged && !isSavedSince && !isOwn() ? undefined : merged
}

const plain = (text: string) => textForm(text).body.replaceAll('\r\n', '\n')

/** Nobody knows what the agent had seen. If hardly anything of the text is left, its command hasn't read it; otherwise, this is false. */
const replacedUnseen = (before: string, now: string): false | undefined =>
  keepsHalf(changesBetween(plain(before), plain(now), '\n')) ? false : undefined

/** Merges what was written with what others had changed since the version from which it comes. The latest of the earlier ones is the last. */
function mergedWith(before: string, { earlier, now }: { earlier: readonly string[]; now: string }): Merged | false | undefined {
  const [form, disk, written] = [textForm(now), plain(before), plain(now)]
  let [from, ours] = [disk, changesBetween(disk, written, '\n')]
  for (const text of earlier.toReversed()) {
    const changes = changesBetween(text, written, '\n')
    if (keepsHalf(changes) && changeSize(changes) < changeSize(ours)) [from, ours] = [text, changes]
  }
  if (from === disk) return replacedUnseen(before, now)
  const { isWhole, kept } = besideOurs(ours, { text: from, theirs: changesBetween(from, disk, '\n') })
  if (kept.empty) return undefined
  const { unsaved } = rebase(ours, kept)
  const merged = unsaved.apply(Text.of(written.split('\n'))).toString()
  return { isWhole, text: fileText({ ...form, body: merged.replaceAll('\n', form.lineBreak) }) }
}

/**
 * Their changes to the text, without those to words that we have changed, too, and without the rest of such a line, which would no longer make
 * sense. What both only add at one place can stand there one after the other.
 */
function besideOurs(ours: ChangeSet, { text, theirs }: { text: string; theirs: ChangeSet }): { isWhole: boolean; kept: ChangeSet } {
  const changed: [number, number][] = []
  ours.iterChangedRanges((from, to) => changed.push([from, to]))
  const lines = Text.of(text.split('\n'))
  const disputed = new Set<number>()
  const kept: { from: number; insert: Text; to: number }[] = []
  theirs.iterChanges((from, to, _newFrom, _newTo, insert) => {
    if (changed.some(([start, end]) => from <= end && to >= start && !(from === to && start === end)))
      disputed.add(lines.lineAt(from).number)
    else kept.push({ from, insert, to })
  })
  const isBeside = ({ from, insert, to }: (typeof kept)[number]) =>
    insert.lines > 1 || to > lines.lineAt(from).to || !disputed.has(lines.lineAt(from).number)
  return { isWhole: disputed.size === 0, kept: ChangeSet.of(kept.filter(isBeside), theirs.length) }
}
