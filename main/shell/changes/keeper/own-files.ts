import type { BigIntStats } from 'node:fs'
import type { Original } from '../journal.ts'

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

/**
 * What the programs of one sandbox may write without another original being kept. Known by number, and by place, since a new file gets its
 * number only after it was reported.
 */
export class OwnFiles {
  private readonly folders = new Map<string, Map<string, OwnFile>>()
  private readonly numbers = new Map<string, OwnFile>()
  /** Those that may still be written to, with their places. */
  readonly open = new Map<OwnFile, string>()

  made(place: string, call: string): void {
    this.put(place, { isMade: true, call })
  }

  changed(place: string, file: Pick<OwnFile, 'before' | 'call' | 'empties' | 'id'>): OwnFile {
    return this.put(place, { ...file, isMade: false, ...(file.before && { found: file.before.stamp }) })
  }

  /** The file at a place, if it is the program's and nobody else has written to it since. */
  at(place: string, id: string, is: BigIntStats): OwnFile | undefined {
    this.seen(place, id)
    const found = this.numbers.get(id)
    return found && (found.left === undefined || found.left === stampOf(is)) ? found : undefined
  }

  /** From the first time on that a new file is seen with its number, another file in its place is somebody else's. */
  seen(place: string, id: string): void {
    const [folder, name] = split(place)
    const there = this.folders.get(folder)?.get(name)
    if (there && there.id === undefined) this.learn(there, id)
  }

  /** The program opens one of its files again. */
  reopened(place: string, file: OwnFile, stamp: string): void {
    delete file.left
    file.found = stamp
    file.opened = Date.now()
    this.open.set(file, place)
  }

  left(file: OwnFile, id: string, stamp: string): void {
    this.learn(file, id)
    file.left = stamp
  }

  /** With `hasOthers`, the file is still there under another name. */
  removed(place: string, hasOthers = false): void {
    const [folder, name] = split(place)
    const names = this.folders.get(folder)
    const file = names?.get(name)
    if (!file) return
    names?.delete(name)
    this.open.delete(file)
    if (!hasOthers && file.id !== undefined && this.numbers.get(file.id) === file) this.numbers.delete(file.id)
  }

  moved(from: string, to: string, isFolder: boolean): void {
    const [folder, name] = split(from)
    const file = this.folders.get(folder)?.get(name)
    if (file) {
      this.folders.get(folder)?.delete(name)
      this.place(to, file)
    }
    if (!isFolder) return
    for (const [each, names] of this.folders) {
      if (each !== from && !each.startsWith(`${from}/`)) continue
      const now = to + each.slice(from.length)
      this.folders.delete(each)
      this.folders.set(now, names)
      for (const [own, one] of names) if (this.open.has(one)) this.open.set(one, `${now}/${own}`)
    }
  }

  swapped(one: string, other: string): void {
    const between = `${one}\0`
    this.moved(one, between, true)
    this.moved(other, one, true)
    this.moved(between, other, true)
  }

  private put(place: string, file: OwnFile): OwnFile {
    file.opened = Date.now()
    this.place(place, file)
    if (file.id !== undefined) this.numbers.set(file.id, file)
    this.open.set(file, place)
    return file
  }

  private place(place: string, file: OwnFile) {
    const [folder, name] = split(place)
    const names = this.folders.get(folder) ?? new Map<string, OwnFile>()
    this.folders.set(folder, names.set(name, file))
    if (this.open.has(file)) this.open.set(file, place)
  }

  private learn(file: OwnFile, id: string) {
    file.id = id
    this.numbers.set(id, file)
  }
}

function split(place: string): [folder: string, name: string] {
  const cut = place.lastIndexOf('/')
  return [place.slice(0, cut), place.slice(cut + 1)]
}
