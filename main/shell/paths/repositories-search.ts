import { statSync } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { chmodFolderSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { entriesNow } from '../../permissions/places/host-paths.ts'
import { changeTimeOf } from '../../base/files/change-time.ts'
import { noteLink } from './links-into-chats.ts'

// Finds repositories in folders of any size. No number decides which are found, only how soon.

/** `links` are those that haven't been followed yet. */
type Folder = { changedAt: number; names: string[]; links: string[]; isPlain: boolean }
/** The contents of each folder, valid until its change time differs. Agents can set a folder's modification time, but not this one. */
const known = new Map<string, Folder>()
/** Beyond that, a search is slower but finds the same. */
const MOST_KNOWN = 50_000

/** All folders in which a search has found what could be a repository, and since when they are known. */
const found = new Map<string, number>()
/** For what others tell of, too, so that it is looked at again without waiting for the next search. */
export function noteRepository(top: string): void {
  if (!found.has(top)) found.set(top, Date.now())
}
/** When the last search through a folder and all below it came to its end: without places that are aside, and with them. */
const searched = { ordinary: new Map<string, number>(), whole: new Map<string, number>() }

/** Hidden folders and installed packages, in which people seldom have repositories, and which can be many. */
export const isAside = (folder: string): boolean => /[\\/](?:\.[^\\/]*|node_modules)$/.test(folder)

/**
 * Looks into folders and all below them, the outermost first, and names those that could be the top of a repository. Gives something back
 * after each folder, so that whoever runs it can stop or pause.
 */
function* search(
  folders: readonly string[],
  isLeftOut: (folder: string) => boolean,
  { notesLinks }: { notesLinks: boolean },
): Generator<string | undefined> {
  const seen = new Set(folders)
  // The set grows during the loop.
  for (const at of seen) {
    const folder = lookInto(at)
    if (folder && !folder.isPlain) noteRepository(at)
    yield folder && !folder.isPlain ? at : undefined
    for (const name of folder?.names ?? []) {
      const inside = path.join(at, name)
      if (!isLeftOut(inside)) seen.add(inside)
    }
    while (notesLinks && folder?.links.length) {
      noteLink(path.join(at, folder.links.pop() ?? ''))
      yield undefined
    }
  }
}

function lookInto(folder: string): Folder | undefined {
  try {
    const stats = statSync(inBytes(folder))
    const { mode } = stats
    const changedAt = changeTimeOf(stats)
    const before = known.get(folder)
    if (before?.changedAt === changedAt) return before
    // git works in a folder that can't be listed, too, and a program could hide a repository there.
    if ((mode & 0o500) === 0o100) makeListable(folder, mode)
    const entries = entriesNow(folder)
    const now: Folder = {
      changedAt,
      names: entries.flatMap((entry) => (entry.isDirectory() && entry.name !== '.git' ? entry.name : [])),
      links: entries.flatMap((entry) => (entry.isSymbolicLink() ? entry.name : [])),
      isPlain: !entries.some(({ name }) => name === '.git' || name === 'HEAD'),
    }
    if (before || known.size < MOST_KNOWN) known.set(folder, now)
    return now
  } catch {
    // It is missing or can't be listed.
    return undefined
  }
}

function makeListable(folder: string, mode: number) {
  using held = holdJudged(folder)
  chmodFolderSync(held, (mode & 0o7777) | 0o400)
}

const ASIDE = /[\\/](?:\.[^\\/]*|node_modules)(?:[\\/]|$)/

/**
 * Whether a folder could be a repository's only since then, because an earlier search hasn't found it. Something may have been moved there, so
 * the age of its files doesn't tell.
 */
export function isNewSince(top: string, time: number): boolean {
  const since = found.get(top) ?? Infinity
  if (since <= time) return false
  const hasSeen = (ended: ReadonlyMap<string, number>, isWhole: boolean) =>
    Array.from(ended).some(
      ([at, when]) => when <= time && when < since && isAtOrIn(at, top) && (isWhole || !ASIDE.test(top.slice(at.length))),
    )
  return hasSeen(searched.whole, true) || hasSeen(searched.ordinary, false)
}

/** The last answers, valid until a search finds more. */
const answers = new Map<string, { of: number; tops: string[] }>()

/** What any search has found in these folders. */
export function knownRepositories(folders: readonly string[]): readonly string[] {
  const asked = folders.join('\0')
  const before = answers.get(asked)
  if (before?.of === found.size) return before.tops
  const tops = [...found.keys()].filter((top) => folders.some((folder) => isAtOrIn(folder, top)))
  answers.set(asked, { of: found.size, tops })
  return tops
}

const noteSearched = (folders: readonly string[], which: keyof typeof searched) => {
  for (const folder of folders) searched[which].set(folder, Date.now())
}

/** How long a command may wait for a search: for folders that were never searched, and for news in others. */
const [FIRST_MS, NEWS_MS] = [50, 5]
/** So many folders are looked at even on a busy computer. */
const LEAST_FOLDERS = 300

/** What is found at once, and what earlier searches have found. */
export function repositoriesNow(folders: readonly string[]): string[] {
  const now = new Set<string>()
  const isFirst = folders.some((folder) => !searched.ordinary.has(folder))
  const until = performance.now() + (isFirst ? FIRST_MS : NEWS_MS)
  let count = 0
  for (const top of search(folders, isAside, { notesLinks: false })) {
    if (top !== undefined) now.add(top)
    if (++count > LEAST_FOLDERS && performance.now() > until) return [...now.union(new Set(knownRepositories(folders)))]
  }
  noteSearched(folders, 'ordinary')
  return [...now]
}

const SLICE_MS = 4

/**
 * Searches while others go on, and calls `onFound` with each folder. With `isLeftOut`, also looks into places that are aside. `rests` is how
 * many times as long it pauses as it works.
 */
export async function searchRepositories(
  folders: readonly string[],
  onFound: (top: string) => void,
  { isLeftOut, rests }: { isLeftOut?: (folder: string) => boolean; rests?: number } = {},
): Promise<void> {
  await inSlices(search(folders, isLeftOut ?? isAside, { notesLinks: true }), (top) => top !== undefined && onFound(top), rests)
  noteSearched(folders, isLeftOut ? 'whole' : 'ordinary')
}

/** Works through a long list without blocking the thread. */
export async function inSlices<Item>(items: Iterable<Item>, work: (item: Item) => void, rests = 0): Promise<void> {
  let began = performance.now()
  for (const item of items) {
    work(item)
    if (performance.now() - began < SLICE_MS) continue
    await (rests ? sleep(SLICE_MS * rests, undefined, { ref: false }) : nextTurn())
    began = performance.now()
  }
}
