import { isUtf8 } from 'node:buffer'
import path from 'node:path'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { ChangeSet, Text } from '@codemirror/state'
import { firstLacking } from '../../../src/shared/text-merge/lacking-lines.ts'
import { changesBetween } from '../../../src/shared/text-merge/line-diff.ts'
import { rebase } from '../../../src/shared/text-merge/rebase.ts'
import { fileText, textForm, type FormedText } from '../../../src/shared/text-merge/text-form.ts'
import { findWritersBase } from '../../../src/shared/text-merge/written-text.ts'
import { readFile } from '../../base/files/own-data.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { isCheckedOut } from '../../files/text/checked-out.ts'
import type { Change } from '../../shell/changes/journal.ts'
import type { Layout } from '../../shell/contracts.ts'
import { toolFs } from '../../shell/file-system/tool-fs.ts'
import { shellPathIn } from '../../shell/paths/layout.ts'
import { MAX_TEXT_BYTES, textSeenBy } from '../seen-files.ts'
import type { ParsedCommand } from './shell-parser.ts'
import type { Watch } from './touches/file-touches.ts'
import { placesOf } from './touches/named-paths.ts'
import { writtenTargets } from './written-targets.ts'

// A model needs up to a minute to write a page. What others have written in the file meanwhile, it hasn't read, and its command overwrites it.

type Overwriting = { changes: readonly Change[]; command: ParsedCommand; layout: Layout; watch: Watch }

/** Programs that bring a text from elsewhere. It is meant to replace what is there. */
const BRINGS_TEXTS = /\b(?:7z|bsdtar|cp|git|install|mv|patch|rsync|tar|unzip)\b/
const MOST_FILES = 20
const MOST_TRIES = 5
const MOST_TOLD = 6000

/**
 * Puts back what others had written into texts that a command has overwritten without having read that. Returns what the agent has to know of
 * these files. What can't be put back is among the file's versions.
 */
export async function putBackUnreadWords(of: OfSession, { changes, command, layout, watch }: Overwriting): Promise<string | undefined> {
  const bases = [watch.work, ...watch.entered]
  const named = new Set(writtenTargets(command).redirected.flatMap((word) => placesOf(word, { ...watch, bases })))
  const bringsTexts = BRINGS_TEXTS.test(command.text)
  const notes: string[] = []
  for (const [file, copy] of overwritten(changes)) {
    if (notes.length === MOST_FILES) break
    const isNamed = named.has(file)
    const seen = textSeenBy(of.sessionId, file)
    // What only the chat has is its own, as long as nobody is known to have written there.
    if (isNamed ? seen?.isWhole === false || (!seen && isAtOrIn(watch.work, file)) : bringsTexts || !seen) continue
    const note = await putBack(file, { copy, disk: await toolFs(layout), layout, seen: seen?.text })
    if (note !== undefined) notes.push(note)
  }
  return notes.join('\n') || undefined
}

/** The files that are still there, with what they held right before the call first wrote to them. */
function overwritten(changes: readonly Change[]): Map<string, string> {
  const found = new Map<string, string>()
  for (const change of changes) {
    const [file, original] =
      'changed' in change ? [change.changed, change.original] : 'removed' in change ? [change.removed, change.original] : []
    if (file === undefined || original?.copy === undefined || found.has(file) || original.size > MAX_TEXT_BYTES) continue
    found.set(file, original.copy)
  }
  return found
}

type Putting = { copy: string; disk: Awaited<ReturnType<typeof toolFs>>; layout: Layout; seen: string | undefined }

async function putBack(file: string, { copy, disk, layout, seen }: Putting): Promise<string | undefined> {
  const before = textOf(await readFile(copy).catch(() => undefined))
  if (!before || before === seen) return undefined
  const place = shellPathIn(layout, file)
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const bytes = await disk.fs.readFileBuffer(place).catch(() => undefined)
    const now = textOf(bytes)
    if (!bytes || now === undefined || now === before) return undefined
    const merged = seen === undefined ? replacedUnseen(before, now) : mergedWith(before, { now, seen })
    if (merged === false || firstLacking(now, before) === undefined || (await isCheckedOut(file))) return undefined
    const shown = disk.shown(place)
    if (merged === undefined)
      return `[${shown} held words that you hadn't read, and your command has replaced them. They are kept as the file's earlier version. Tell the user, or put back what they need:\n${cut(before)}]`
    const { isWhole, text } = merged
    const rest = isWhole ? '' : " Where you both changed the same words, yours stand, and theirs are kept as the file's earlier version."
    if (await disk.fs.replaceFile(place, text, bytes))
      return `[Somebody else had written in ${shown} since you last read it. Their words are back in it, beside yours.${rest} ${path.basename(file)} now holds:\n${cut(text)}]`
  }
  return undefined
}

const textOf = (bytes: Uint8Array | undefined) =>
  bytes && bytes.length <= MAX_TEXT_BYTES && isUtf8(bytes) && !bytes.includes(0) ? Buffer.from(bytes).toString('utf8') : undefined

const cut = (text: string) => (text.length > MOST_TOLD ? `${startOfText(text, MOST_TOLD)}…` : text)

/** Nobody knows what the agent had seen. If hardly anything of the text is left, its command hasn't read it; otherwise, this is false. */
function replacedUnseen(before: string, now: string): false | undefined {
  const [one, other] = [before, now].map((text) => textForm(text).body.replaceAll('\r\n', '\n'))
  let gone = 0
  const changes = changesBetween(one, other, '\n')
  changes.iterChangedRanges((from, to) => (gone += to - from), true)
  return gone * 2 <= changes.length ? false : undefined
}

/** `isWhole` is false if others had also changed words that the agent has changed. Its own stand there. */
type Merged = { isWhole: boolean; text: string }

/** The text with what others had changed since it was seen. Undefined if that can't be told or added, false if nothing is missing. */
function mergedWith(before: string, { now, seen }: { now: string; seen: string }): Merged | false | undefined {
  const form = textForm(now)
  const [disk, earlier, written] = [before, seen, now].map((text): FormedText => ({
    bom: form.bom,
    lineBreak: '\n',
    body: textForm(text).body.replaceAll('\r\n', '\n'),
  }))
  const theirs = changesBetween(earlier.body, disk.body, '\n')
  const found = findWritersBase({
    disk,
    pending: ChangeSet.empty(disk.body.length),
    unread: [{ before: earlier, edits: theirs }],
    written,
  })
  if (found.from === disk) return replacedUnseen(before, now)
  const { isWhole, kept } = besideOurs(found.changes, { text: found.from.body, theirs: found.edits })
  if (kept.empty) return undefined
  const { unsaved } = rebase(found.changes, kept)
  const lines = written.body.split('\n')
  const merged = unsaved.apply(Text.of(lines)).toString()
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
