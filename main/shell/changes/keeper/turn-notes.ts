import { isUtf8 } from 'node:buffer'
import { closeSync, lstatSync, mkdirSync, openSync, readFileSync, writeSync } from 'node:fs'
import path from 'node:path'
import type { Change, What } from '../journal.ts'
import { idIn, Originals } from '../originals.ts'
import { byBytes } from './lookups.ts'
import { OwnFiles } from './own-files.ts'
import type { Sandbox } from './sandboxes.ts'

/** An original that is still the thing itself, under another name. `place` is where that was, and `by` the sandbox that removed it.
 * `hasOthers` tells that it had further names. */
type LinkedOriginal = { copy: string; place: string; by?: Sandbox; hasOthers: boolean }

/** What is known of the journal of one turn. Paths have one character for each byte. */
export type TurnNotes = {
  journal: string
  files: OwnFiles
  /** By the numbers of the things on the disk. */
  links: Map<string, LinkedOriginal[]>
  originals: Originals
  note: (call: string, ...changes: What[]) => void
  /** What was noted last that a program was about to do. */
  last: () => What | undefined
  close: () => void
}

/** `isNext` tells that an earlier keeper may have written there. What it knew is read again. */
export function openTurnNotes(store: string, journal: string, isNext = false): TurnNotes {
  const folder = path.join(store, 'journals')
  const name = path.join(folder, `${journal}.jsonl`)
  const notes = { files: new OwnFiles(), links: new Map<string, LinkedOriginal[]>() }
  if (isNext) recall(name, notes)
  let file: number | undefined
  /** Set while the disk takes nothing. The program goes on, and the first thing to be written then is that something is missing. */
  let isMissed = false
  let last: What | undefined

  function write(lines: string) {
    if (file === undefined) {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      file = openSync(name, 'a', 0o600)
    }
    if (writeSync(file, lines, null, 'latin1') < lines.length) throw new Error('The disk is full')
  }

  return {
    ...notes,
    journal,
    originals: new Originals(store, journal),
    last: () => last,
    note(call, ...changes) {
      last = changes.findLast((what) => !('left' in what)) ?? last
      const end = `,"time":${Date.now()},"call":${JSON.stringify(call)}}\n`
      // What was begun may lack its end.
      let lines = isMissed ? `\n${JSON.stringify(NOT_WRITTEN).slice(0, -1)}${end}` : ''
      for (const what of changes) {
        if (isText(what)) lines += JSON.stringify(what).slice(0, -1) + end
        else if (!('left' in what)) lines += JSON.stringify(NO_TEXT).slice(0, -1) + end
      }
      if (!lines) return
      try {
        write(lines)
        isMissed = false
      } catch {
        isMissed = true
      }
    },
    close() {
      if (file !== undefined) closeSync(file)
      file = undefined
    },
  }
}

const NOT_WRITTEN: What = { missed: 'the disk took no notes' }
const NO_TEXT: What = { missed: 'a name that is no text' }

function isText(what: What): boolean {
  for (const value of Object.values(what))
    if (typeof value === 'string' && /[\x80-\xff]/.test(value) && !isUtf8(byBytes(value))) return false
  return true
}

function recall(name: string, { files, links }: Pick<TurnNotes, 'files' | 'links'>) {
  for (const line of linesOf(name)) {
    const change = parsed(line)
    if (!change) continue
    if ('made' in change && change.of !== undefined) {
      const is = lstatSync(byBytes(change.made), { bigint: true, throwIfNoEntry: false })
      if (is) files.named(change.of, idIn(is))
    } else if ('made' in change && change.isFile) files.made(change.made, change.call)
    else if ('changed' in change) files.changed(change.changed, { id: change.original.id, call: change.call })
    else if ('moved' in change) files.moved(change.moved, change.to, change.id, change.isFolder === true)
    else if ('left' in change) files.removed(change.left, change.id)
    else if ('removed' in change) {
      files.removed(change.removed, change.original.id)
      const { copy, id } = change.original
      if (copy !== undefined && (lstatSync(byBytes(copy), { throwIfNoEntry: false })?.nlink ?? 0) > 1)
        links.set(id, [...(links.get(id) ?? []), { copy, place: change.removed, hasOthers: true }])
    }
  }
}

function linesOf(name: string): string[] {
  try {
    return readFileSync(name, 'latin1').split('\n')
  } catch {
    // Nothing was noted yet.
    return []
  }
}

function parsed(line: string): Change | undefined {
  try {
    return JSON.parse(line) as Change
  } catch {
    // The last line of a keeper that ended while it wrote.
    return undefined
  }
}
