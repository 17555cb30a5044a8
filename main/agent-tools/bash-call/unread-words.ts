import { isUtf8 } from 'node:buffer'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { ChangeSet, Text } from '@codemirror/state'
import { firstLacking } from '../../../src/shared/text-merge/lacking-lines.ts'
import { changesBetween, lineChanges } from '../../../src/shared/text-merge/line-diff.ts'
import { rebase } from '../../../src/shared/text-merge/rebase.ts'
import { fileText, textForm } from '../../../src/shared/text-merge/text-form.ts'
import { changeSize, keepsHalf } from '../../../src/shared/text-merge/written-text.ts'
import { readFile } from '../../base/files/own-data.ts'
import { replacedAt } from '../../file-versions/turn-changes.ts'
import type { Change } from '../../shell/changes/journal.ts'
import type { Layout } from '../../shell/contracts.ts'
import { toolFs, type ToolFs } from '../../shell/file-system/tool-fs.ts'
import { shellPathIn } from '../../shell/paths/layout.ts'
import { isFromMemory, knownText, knowsFile, sentBefore, type OfCall, type Sent } from '../known-text.ts'
import { changedLines } from '../model-tools/edit-file/diff.ts'
import { WAS_GONE } from '../model-tools/write-file.ts'
import { type Replaced, savedByOthersAt, statsOf, wroteFile } from '../seen-files.ts'
import { keptByGitAt } from './kept-by-git.ts'
import { isTheWork } from './touches/the-work.ts'

// A command can overwrite what others have written in a text since the model read it, or since a slow program did.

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
    const [texts, text] = [await textsIn(found), await read(file)]
    const before = texts.length ? texts.at(-1)?.text : ''
    if (before === undefined || text === undefined) continue
    const stats = await statsOf(file)
    const last = found.at(-1)
    const savedAt = last && (await savedByOthersAt(call, file, last))
    const place = shellPathIn(ended.layout, file)
    const at = { file: place, shown: disk.shown(place) }
    const isBack = !last && isFromMemory(text, ended.command, undefined) && (await knowsFile(call, at))
    const note = isBack
      ? `[${at.shown}: ${WAS_GONE}]`
      : savedAt && (await putBack({ ...ended, disk, file, found: texts, savedAt, sent: await (sent ??= sentBefore(call)), text }))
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
/** What a file held until somebody wrote there, in milliseconds. */
type Copy = { copy: string; until: number }
type Written = { found: (State & Copy)[]; left?: State }

/** The files to which a command has written, with what it found there whenever others had written before, and how it left them. */
function writtenFiles(changes: readonly Change[]): Map<string, Written> {
  const files = new Map<string, Written>()
  const of = (file: string) => files.getOrInsertComputed(file, () => ({ found: [] }))
  for (const change of changes) {
    if ('made' in change) of(change.made)
    else if ('moved' in change) of(change.to)
    else if ('left' in change) of(change.left).left = { mtimeMs: change.written, size: change.size }
    else if ('changed' in change || 'removed' in change) {
      const { copy, size, written: mtimeMs } = change.original
      const file = 'changed' in change ? change.changed : change.removed
      const { left } = files.get(file) ?? {}
      const isOwn = files.has(file) && (!left || (left.size === size && left.mtimeMs === mtimeMs))
      if (!isOwn && copy !== undefined) of(file).found.push({ copy, mtimeMs, size, until: change.time })
    }
  }
  return files
}

type Held = { text: string | undefined; until: number }

const textsIn = (copies: readonly Copy[]): Promise<Held[]> =>
  fewAtOnce(copies, 1, async ({ copy, until }) => ({ text: textOf(await readFile(copy).catch(() => undefined)), until }))
const textOf = (bytes: Uint8Array | undefined) =>
  bytes && bytes.length <= MAX_TEXT_BYTES && isUtf8(bytes) && !bytes.includes(0) ? Buffer.from(bytes).toString('utf8') : undefined

type Overwritten = Ended & {
  disk: ToolFs
  file: string
  found: readonly Held[]
  savedAt: number
  sent: Sent | undefined
  /** What the file holds now that the command has ended. */
  text: string
}

async function putBack(overwritten: Overwritten): Promise<string | undefined> {
  const { changes, disk, file, found, layout, replaced, startedAt } = overwritten
  const byAgents = (await replacedAt(file)).filter(({ call, until }) => call !== changes[0].call && until > startedAt)
  const byPerson = (replaced.get(file) ?? []).map(({ bytes, until }) => ({ text: textOf(bytes), until }))
  const all = [...found, ...byPerson, ...(await textsIn(byAgents))].toSorted((one, other) => one.until - other.until)
  const place = shellPathIn(layout, file)
  const shown = disk.shown(place)
  // The text as the command has left it, and as it would be with what others had written before. What they have written since is newer, and stays.
  let [left, whole]: [string, Merged] = ['', { isWhole: true, text: '' }]
  const withNewer = (now: string) => (whole.text === left ? false : besideOurs(left, { ours: now, theirs: whole.text }))
  const lostNote = (before: string, now: string) =>
    `[${shown} held a version that you hadn't read, and your command has written over it. It is kept as the file's earlier version. Tell the user, or put back what they need:\n${changedLines(now, before, MOST_TOLD) ?? cut(before)}]`
  let lost: string | undefined
  for (const { text = '', until } of found) {
    const before = (withNewer(text) || { text }).text
    left = all.find((each) => each.until > until)?.text ?? overwritten.text
    const earlier = all.flatMap((each) => (each.until > until ? [] : (each.text ?? [])))
    const merged = left !== before && (await withUnreadWords({ ...overwritten, before, earlier, now: left }))
    if (merged === undefined) lost = lostNote(before, left)
    whole = merged || { isWhole: true, text: left }
  }
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const bytes = await disk.fs.readFileBuffer(place).catch(() => undefined)
    const now = textOf(bytes)
    if (!bytes || now === undefined) break
    const merged = withNewer(now)
    if (!merged) return merged === undefined ? lostNote(whole.text, left) : lost
    const rest =
      merged.isWhole && whole.isWhole
        ? ''
        : " Where you both changed the same words, yours stand, and theirs are kept as the file's earlier version."
    // The model has to read what others have changed, or it would come back again.
    const changed = changedLines(now, merged.text, MOST_TOLD)
    const holds = changed === undefined ? `now holds:\n${cut(merged.text)}` : `has changed by this:\n${changed}`
    if (await disk.fs.replaceFile(place, merged.text, bytes))
      return `[Somebody else had changed ${shown} since you last read it. Their changes are in it again, beside yours.${rest} ${path.basename(file)} ${holds}]`
  }
  return lost
}

const cut = (text: string) => (text.length > MOST_TOLD ? `${startOfText(text, MOST_TOLD)}…` : text)

/** `isWhole` is false if others had also changed words that the agent has changed. Its own stand there. */
type Merged = { isWhole: boolean; text: string }

/** `now` is what the command left, and `earlier` what the file had held before, the latest last. */
type Writing = Omit<Overwritten, 'found' | 'text'> & { before: string; earlier: readonly string[]; now: string }

/** The text with what others had written. Undefined if that can't be told or added, false if nothing is missing. */
async function withUnreadWords(writing: Writing): Promise<Merged | false | undefined> {
  const { before, command, file, now, savedAt, sent, startedAt } = writing
  const texts = { before: plain(before), now: plain(now) }
  const keptAt = isFromMemory(texts.now, command, undefined) ? undefined : await keptByGitAt(file, now)
  // Such as on another branch.
  if (keptAt !== undefined && (await keptByGitAt(file, before)) !== undefined) return false
  if (keptAt !== undefined && keptAt < startedAt) {
    const sentSince = sent?.texts.flatMap(({ at, text }) => (at.getTime() < savedAt ? [] : text)) ?? []
    return firstLacking([now, ...sentSince].join('\n'), before) === undefined ? false : undefined
  }
  const isOwn = () => isFromMemory(texts.now, command, sent)
  const isSavedSince = savedAt >= startedAt
  const known = sent && knownText(sent, { ...texts, savedAt })
  // The text comes from what the model knows, from what the program had found, or from what was there in the end.
  const earlier = [known ?? '', ...writing.earlier.map(plain)].filter((text) => text !== '' && text !== texts.before)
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
  const [disk, written] = [plain(before), plain(now)]
  let [from, least] = [disk, changeSize(changesBetween(disk, written, '\n'))]
  for (const text of earlier.toReversed()) {
    // Comparing takes long, and there is one for each of the person's saves.
    if (Math.abs(text.length - written.length) >= least) continue
    const changes = changesBetween(text, written, '\n')
    if (keepsHalf(changes) && changeSize(changes) < least) [from, least] = [text, changeSize(changes)]
  }
  return from === disk ? replacedUnseen(before, now) : besideOurs(from, { ours: now, theirs: before })
}

/**
 * Our text with their changes to the one from which both come, but without those to words that we have changed, too, and without what they have
 * changed right beside these, which would no longer make sense. What both only add at one place can stand there one after the other.
 */
function besideOurs(base: string, { ours, theirs }: { ours: string; theirs: string }): Merged | false | undefined {
  const [form, text, own, other] = [textForm(ours), plain(base), plain(ours), plain(theirs)]
  const changes = changesBetween(text, own, '\n')
  const [changed, parts] = [replacingOf(changes), replacingOf(lineChanges(text, other, '\n'))]
  const disputed = new Set<Replacing | undefined>()
  const partOf = (their: Replacing) => parts.findLast(({ from }) => from <= their.from)
  const beside = replacingOf(changesBetween(text, other, '\n')).filter((their) => {
    const near = changed.filter(({ from, to }) => their.from <= to && their.to >= from)
    // What both have changed alike is there already.
    if (near.some(({ from, insert, to }) => from === their.from && to === their.to && insert.eq(their.insert))) return false
    if (near.some(({ from, insert, to }) => (from < their.to && to > their.from) || [{ from, insert, to }, their].some(isReplaced)))
      disputed.add(partOf(their))
    return true
  })
  const kept = beside.filter((their) => !disputed.has(partOf(their)))
  if (!kept.length) return disputed.size ? undefined : false
  const { unsaved } = rebase(changes, ChangeSet.of(kept, text.length))
  const merged = unsaved.apply(Text.of(own.split('\n'))).toString()
  return { isWhole: disputed.size === 0, text: fileText({ ...form, body: merged.replaceAll('\n', form.lineBreak) }) }
}

type Replacing = { from: number; insert: Text; to: number }
function replacingOf(changes: ChangeSet): Replacing[] {
  const all: Replacing[] = []
  changes.iterChanges((from, to, _newFrom, _newTo, insert) => all.push({ from, insert, to }))
  return all
}
const isReplaced = ({ from, insert, to }: Replacing) => from < to && insert.length > 0
