import { lstatSync, readFileSync, type BigIntStats } from 'node:fs'
import type { Original } from '../journal.ts'
import { idIn } from '../originals.ts'
import { byBytes } from './lookups.ts'

/** Changes whenever somebody writes to a file. */
export const stampOf = ({ ctimeNs, mtimeNs, size }: BigIntStats): string => `${size} ${mtimeNs} ${ctimeNs}`

/** A file that the programs of a sandbox have made, or of which an original has been kept. */
export type OwnFile = {
  /** Its number on the disk. Unknown while it is being created. */
  id?: string | undefined
  isMade: boolean
  /** Who changed it first. */
  call: string
  /** How it was left when it was last seen closed. Whoever has written there since is somebody else. */
  left?: string
  /** When a program was last let go on to open it, and what it was like. The program may still be on its way to do so. */
  opened?: number
  found?: string
  /** What it was like before it was changed. */
  before?: { stamp: string; original: Original } | undefined
  /** Where the report waits for whose sake the original is still being copied. */
  copying?: { slot: number; id: bigint }
  /** Where it was when a program was about to empty it. That is refused if there is no original. */
  empties?: string
}

/** A thread that was let go on with a call. */
type AtCall = { thread: number; call: number }

/** What the programs of one turn may write without another original being kept. */
export class OwnFiles {
  private readonly numbers = new Map<string, OwnFile>()
  /** New files that haven't been seen yet, by their places. */
  private readonly unseen = new Map<string, { file: OwnFile; by?: AtCall | undefined }>()
  /** Where the person knows the files to which programs have given further names, by their numbers. */
  private readonly firstNames = new Map<string, string>()
  /** Those that may still be written to, with their places. */
  readonly open = new Map<OwnFile, string>()
  /** Where files were that programs have moved, by their numbers. */
  private readonly moves = new Map<string, string>()

  made(place: string, call: string, by?: AtCall): void {
    const file = { isMade: true, call, opened: Date.now() }
    this.unseen.set(place, { file, by })
    this.open.set(file, place)
  }

  /**
   * Looks at new files for the first time. One that isn't there after the call couldn't be created, and whatever comes to its place later is
   * somebody else's.
   */
  see(): void {
    for (const [place, { by, file }] of this.unseen) {
      const is = lookAt(place)
      if (!is && by && isStillAt(by)) continue
      this.unseen.delete(place)
      if (is?.isFile()) this.numbers.set((file.id = idIn(is)), file)
      else this.open.delete(file)
    }
  }

  changed(place: string, given: Pick<OwnFile, 'before' | 'call' | 'empties'> & { id: string }): OwnFile {
    const file: OwnFile = { ...given, isMade: false, opened: Date.now(), ...(given.before && { found: given.before.stamp }) }
    this.numbers.set(given.id, file)
    this.open.set(file, place)
    return file
  }

  /** A file of the programs, unless somebody else has written to it since. */
  of(id: string, is: BigIntStats): OwnFile | undefined {
    const found = this.numbers.get(id)
    return found && (found.left === undefined || found.left === stampOf(is)) ? found : undefined
  }

  /** The program opens one of its files again. */
  reopened(place: string, file: OwnFile, stamp: string): void {
    delete file.left
    file.found = stamp
    file.opened = Date.now()
    if (!this.open.has(file)) this.open.set(file, place)
  }

  /** A program gives a file a further name. */
  named(place: string, id: string): void {
    if (!this.numbers.has(id)) this.firstNames.getOrInsert(id, place)
  }

  /** Where the person knows a file, if that is still there. Otherwise the place at which a program has found it. */
  firstName(place: string, id: string): string {
    const first = this.firstNames.get(id)
    const is = first === undefined ? undefined : lookAt(first)
    return first !== undefined && is && idIn(is) === id ? first : place
  }

  /** Whether a file was only moved aside, and there is a new one in its place. */
  isMadeAnew(id: string): boolean {
    const from = this.moves.get(id)
    return from !== undefined && lookAt(from) !== undefined
  }

  /** A place has lost its file. With `hasOthers`, that is still there under another name. */
  removed(place: string, id: string, hasOthers = false): void {
    const file = this.fileAt(place, id)
    if (file && this.open.get(file) === place) this.open.delete(file)
    if (!hasOthers) this.numbers.delete(id)
  }

  /** Nobody has written to it after all. */
  forget(file: OwnFile): void {
    this.open.delete(file)
    if (file.id !== undefined && this.numbers.get(file.id) === file) this.numbers.delete(file.id)
  }

  moved(from: string, to: string, id: string, isFolder: boolean): void {
    if (isFolder) return this.inFolder(from, to)
    this.moves.set(id, from)
    const file = this.fileAt(from, id)
    if (file && this.open.get(file) === from) this.open.set(file, to)
    if (this.firstNames.get(id) === from) this.firstNames.set(id, to)
  }

  /** A new file is known by its number from now on. */
  private fileAt(place: string, id: string): OwnFile | undefined {
    const unseen = this.unseen.get(place)
    if (!unseen) return this.numbers.get(id)
    this.unseen.delete(place)
    this.numbers.set((unseen.file.id = id), unseen.file)
    return unseen.file
  }

  private inFolder(from: string, to: string) {
    const moved = (place: string) => (place === from || place.startsWith(`${from}/`) ? to + place.slice(from.length) : undefined)
    for (const [file, place] of this.open) this.open.set(file, moved(place) ?? place)
    for (const [place, unseen] of Array.from(this.unseen)) {
      const now = moved(place)
      if (now === undefined) continue
      this.unseen.delete(place)
      this.unseen.set(now, unseen)
    }
  }
}

function lookAt(place: string): BigIntStats | undefined {
  try {
    return lstatSync(byBytes(place), { bigint: true, throwIfNoEntry: false })
  } catch {
    // A program has closed the folder around it.
    return undefined
  }
}

/** Whether a thread may not have made its call yet. */
function isStillAt({ call, thread }: AtCall): boolean {
  try {
    const at = readFileSync(`/proc/${thread}/syscall`, 'latin1')
    return at.startsWith('running') || at.startsWith(`${call} `)
  } catch {
    // It has ended.
    return false
  }
}
