import { readdir, readFile, stat, type Dirent } from 'node:fs'
import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { foldText } from '@tesselwick/shared/folding.ts'
import { nameSearch, type NameFit } from '../../../src/shared/name-search.ts'

// Looks for files by their names, in folders that nobody has opened. It runs in the disk process and only reads on while it is being asked.

export type NamesAsked = {
  words: string
  /** The folders to look through, with everything in them. */
  folders: readonly string[]
  /** Folders to leave out. */
  passedOver: readonly string[]
  /** Names of folders that are found, but not what is in them. */
  unopened: readonly string[]
  /** Whether hidden files count, too. */
  hidden: boolean
  /** What to return: the files and folders themselves, or the folders that hold anything with such a name. */
  each: 'item' | 'folder'
  /** Where the last answer for the same words ended. */
  from?: NamesPlace
}
export type NamesPlace = { walk: string; at: number }
export type NamesFound = {
  found: { path: string; fit: NameFit; isFolder?: true }[]
  from: NamesPlace
  /** Whether everything was looked through. */
  isWhole: boolean
  /** How many folders didn't answer. They block threads of this process. */
  unanswered: number
}

/** How long one answer may take. */
const ANSWER_MS = 50
/** How many folders are read at the same time. */
const TOGETHER = 8
/** After this, folders that don't answer are given up. */
const SILENT_MS = 3000
/** Bounds the memory: about 100 bytes for each. */
const MOST_NAMES = 1_000_000
/** Somebody who goes on typing searches the same names. After a pause, the disks are read again. */
const KEPT_MS = 3000
const LINK_MS = 300
/** Nobody looks through more, so only the best are sent. */
const MOST_FOUND = 200

const KINDS = ['file', 'folder', 'link'] as const
/** The names in a folder, joined with the one character that no name has. One text takes far less memory than many. */
type Names = { folder: string; kind: (typeof KINDS)[number]; names: string; folded: string }

const walks = new Map<string, NameWalk>()
let begun = 0

export async function namesHolding({ each, from, words, ...where }: NamesAsked): Promise<NamesFound> {
  const walk = walkOf(where)
  const isSame = from?.walk === walk.id
  await walk.readOn()
  const search = nameSearch(words)
  const found: NamesFound['found'] = []
  const end = performance.now() + ANSWER_MS
  let at = isSame ? from.at : 0
  for (; at < walk.read.length; at++) {
    if (at % 100 === 99 && performance.now() > end) break
    const { folded, folder, kind, names } = walk.read[at]
    if (!search.mayHold(folded)) continue
    const all = names.split('/')
    const fits = folded.split('/').flatMap((name, index) => {
      const fit = search.fitOf(name)
      return fit === undefined ? [] : [{ path: path.join(folder, all[index]), fit }]
    })
    if (!fits.length) continue
    if (each === 'folder') found.push({ path: folder, fit: 0 })
    else if (kind === 'file') found.push(...fits)
    else if (kind === 'folder') {
      for (const one of fits) if (!isPackage(one.path)) found.push({ ...one, isFolder: true })
    } else if (kind === 'link') found.push(...(await linkedFiles(fits)))
  }
  walk.usedAt = performance.now()
  const isWhole = walk.isWhole && at === walk.read.length
  const best = found.toSorted((one, other) => one.fit - other.fit).slice(0, MOST_FOUND)
  return { found: best, from: { walk: walk.id, at }, isWhole, unanswered: walk.unanswered }
}

async function linkedFiles(links: NamesFound['found']): Promise<NamesFound['found']> {
  const isFile = (at: string) => new Promise<boolean>((resolve) => stat(at, (error, stats) => resolve(!error && stats.isFile())))
  const are = await Promise.all(links.slice(0, MOST_FOUND).map((link) => withinTimeout(isFile(link.path), LINK_MS, () => false)))
  return links.filter((_, index) => are[index])
}

type Where = Pick<NamesAsked, 'folders' | 'hidden' | 'passedOver' | 'unopened'>

function walkOf(where: Where): NameWalk {
  const now = performance.now()
  for (const [key, { usedAt }] of walks) if (now - usedAt > KEPT_MS) walks.delete(key)
  const key = JSON.stringify([where.folders, where.hidden, where.passedOver, where.unopened])
  const walk = walks.get(key) ?? new NameWalk(where)
  walks.set(key, walk)
  return walk
}

/** Reads folders and what is in them, the nearest first. Links aren't followed. */
class NameWalk {
  readonly id = `${process.pid}:${begun++}`
  readonly read: Names[] = []
  usedAt = performance.now()
  unanswered = 0
  readonly #where: Where
  readonly #known: ReadonlySet<string>
  readonly #waiting: string[]
  /** Folders around others that were asked for. A whole disk comes after the person's own folders on it. */
  readonly #later: string[]
  #next = 0
  #reading = 0
  #names = 0
  #readAt = 0
  #until = 0
  #rest = () => {}

  constructor(where: Where) {
    this.#where = where
    const folders = Array.from(new Set(where.folders))
    const isAround = (folder: string) => folders.some((other) => other !== folder && isAtOrIn(folder, other))
    this.#waiting = folders.filter((folder) => !isAround(folder))
    this.#later = folders.filter(isAround).toSorted((one, other) => other.length - one.length)
    this.#known = new Set([...where.folders, ...where.passedOver])
  }

  get isWhole(): boolean {
    return (
      this.unanswered > 0 || (!this.#reading && ((this.#next === this.#waiting.length && !this.#later.length) || this.#names >= MOST_NAMES))
    )
  }

  /** Reads for a moment, or until there is nothing more. */
  async readOn(): Promise<void> {
    if (this.isWhole) return
    const now = performance.now()
    this.#until = now + ANSWER_MS
    // It rests between two answers.
    if (!this.#reading) this.#readAt = now
    const { promise, resolve } = Promise.withResolvers<void>()
    this.#rest = resolve
    const timer = setTimeout(resolve, ANSWER_MS)
    this.#readMore()
    await promise
    clearTimeout(timer)
    if (this.#reading && performance.now() - this.#readAt > SILENT_MS) this.unanswered = this.#reading
  }

  #readMore(): void {
    if (!this.#reading && this.#next === this.#waiting.length) this.#waiting.push(...this.#later.splice(0, 1))
    while (this.#reading < TOGETHER && this.#next < this.#waiting.length && this.#names < MOST_NAMES && performance.now() < this.#until) {
      const folder = this.#waiting[this.#next++]
      this.#reading++
      const done = (entries: Dirent[]) => {
        this.#add(folder, entries)
        this.#reading--
        this.#readAt = performance.now()
        this.#readMore()
      }
      // Folders that can't be read hold nothing that could be opened.
      readdir(folder, { withFileTypes: true }, (error, entries) => (error ? done([]) : this.#withoutHidden(folder, entries, done)))
    }
    if (this.isWhole) this.#rest()
  }

  #withoutHidden(folder: string, entries: Dirent[], done: (entries: Dirent[]) => void): void {
    if (this.#where.hidden) return done(entries)
    const shown = entries.filter(({ name }) => !isHiddenName(name))
    // On Linux, a folder can have a list of further names to hide.
    if (process.platform !== 'linux' || !entries.some((entry) => entry.name === '.hidden' && entry.isFile())) return done(shown)
    readFile(path.join(folder, '.hidden'), 'utf8', (error, text) => {
      const listed = new Set(error ? [] : text.split(/\r?\n/))
      done(shown.filter(({ name }) => !listed.has(name)))
    })
  }

  #add(folder: string, entries: readonly Dirent[]): void {
    const byKind = Map.groupBy(entries, (entry) =>
      entry.isDirectory() ? 'folder' : entry.isFile() ? 'file' : entry.isSymbolicLink() ? 'link' : undefined,
    )
    for (const kind of KINDS) {
      const names = byKind.get(kind)?.map(({ name }) => name)
      if (!names) continue
      const joined = names.join('/')
      this.read.push({ folder, kind, names: joined, folded: foldText(joined) })
      this.#names += names.length
      if (kind !== 'folder') continue
      for (const name of names) {
        const below = path.join(folder, name)
        if (!this.#known.has(below) && !isPackage(name) && !this.#where.unopened.includes(name)) this.#waiting.push(below)
      }
    }
  }
}

/** What Windows marks as hidden in every home folder and on every disk. Reading the marks of each file would take far too long. */
const HIDDEN_ON_WINDOWS = /^(?:appdata|programdata|recovery|system volume information|\$.*|desktop\.ini|thumbs\.db|ntuser\..*)$/i
const isHiddenName = (name: string) => (process.platform === 'win32' ? HIDDEN_ON_WINDOWS.test(name) : name.startsWith('.'))

/** Folders that a Mac shows as a single file. */
const isPackage = (name: string) =>
  process.platform === 'darwin' && /\.(?:app|bundle|framework|plugin|photoslibrary|musiclibrary|tvlibrary|xcodeproj)$/i.test(name)
