import { linkSync, opendirSync, renameSync, type BigIntStats } from 'node:fs'
import { asBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { targetOf } from '../../../base/system-calls.ts'
import type { Lost, Original, What } from '../journal.ts'
import { idIn, statsOf } from '../originals.ts'
import { byBytes, isOwners, mayRead, mayWrite, ofDescriptor, pathOf, type Found, type Lookups } from './lookups.ts'
import { stampOf, type OwnFile } from './own-files.ts'
import { OPENS, reportedCall, WRITES } from './reported-calls.ts'
import { forgetFolders, type Sandbox } from './sandboxes.ts'
import type { Report } from './slots.ts'

type Kept = { copy: string } | { lost: Lost }
type WithOriginal = Extract<What, { original: Original }>

/** An original that takes long to copy. Until that is done, only the program waits that asked for the change. */
export type SlowCopy = {
  held: number
  copy: string
  was: BigIntStats
  withinMs: number
  /** What to note, once the original has its copy. */
  what: WithOriginal
  moves?: What
  /** Originals that are still the file itself. They get the same copy, before it is written to. */
  links: string[]
  /** Whoever opens it meanwhile waits, too. */
  file?: OwnFile
  /** The file that the call would empty. Without a copy, it is refused. */
  empties?: string
}
/** Another program of the sandbox already waits for the same original. */
type SameCopy = { copying: OwnFile; empties?: string }
export type Waits = SlowCopy | SameCopy

/** What is only written to in parts, such as a database, may be larger than what can be copied while a program waits. */
const DATABASE_WITHIN_MS = 2000
/** What is removed from a disk without links has to be copied, which takes long from a slow stick. Otherwise it would be lost. */
const REMOVED_WITHIN_MS = 10 * 60_000
/** A flag of `unlinkat`. */
const REMOVES_FOLDER = 0x200
/** A flag of `renameat2`. */
const ONLY_IF_FREE = 1

type Find = (place: string, follows: boolean) => Found | undefined

/**
 * Notes what a call is about to change, and keeps what was there. Returns what the call has to wait for, if that takes long, or that it must not
 * be made.
 */
export function noteCall(sandbox: Sandbox, report: Report, lookups: Lookups): Waits | 'refused' | undefined {
  const { argument, thread } = report
  const find: Find = (place, follows) => lookups.find(sandbox, thread, place, follows)
  const call = reportedCall(report.kind, report.call)
  if (call?.does === 'enter') {
    sandbox.workingFolders.clear()
    sandbox.entered = Date.now()
    return undefined
  }
  const path = call && pathOf(sandbox, thread, call, argument)
  if (!call || path === undefined) return undefined
  // What has no flags empties its file, and `creat` also makes it.
  const flags = call.flags === undefined ? undefined : Number(argument(call.flags) & 0xffffffffn)
  if (call.does === 'open') return opens(sandbox, report, path, flags ?? 1 | OPENS.toCreate | OPENS.emptied, find)
  if (call.does === 'truncate') return opens(sandbox, report, path, 1 | OPENS.emptied, find, argument(call.path + 1))
  if (call.does === 'move') {
    const [from, target] = [find(path, false), call.to && pathOf(sandbox, thread, call.to, argument)]
    // Only a folder can get a name with a slash at its end.
    const canBe = from?.was && target !== undefined && (from.was.isDirectory() || !target.endsWith('/'))
    const to = canBe ? find(target, false) : undefined
    return from && to && moves(sandbox, from, to, flags ?? 0)
  }
  const found = find(path, call.does === 'mode')
  if (!found) return undefined
  if (call.does === 'remove') {
    const isForFolders = call.isForFolders ?? ((flags ?? 0) & REMOVES_FOLDER) !== 0
    const canBe = found.was?.isDirectory() === isForFolders && (!isForFolders || isEmpty(found))
    return canBe ? removes(sandbox, found) : undefined
  }
  if (call.does === 'mode') {
    if (isOwners(found)) note(sandbox, { permissions: found.real, mode: Number(found.was?.mode) })
  } else if (!found.was && found.folder.mayChange) {
    const source = call.of && pathOf(sandbox, thread, call.of, argument)
    const of = source === undefined ? undefined : find(source, false)
    if (of?.was?.isFile()) sandbox.notes.files.named(of.real, idIn(of.was))
    note(sandbox, { made: found.real, ...(call.of && { isFile: true }), ...(of && { of: of.real }) })
  }
  return undefined
}

const note = ({ call, notes }: Sandbox, what: What) => notes.note(call, what)

/** If the file is emptied, that much of it stays. */
function opens(sandbox: Sandbox, by: Report, place: string, flags: number, find: Find, stays = 0n): Waits | undefined {
  if (!(flags & WRITES) || flags & OPENS.unnamed) return undefined
  const mustBeNew = (flags & OPENS.onlyNew) !== 0 && (flags & OPENS.toCreate) !== 0
  const found = find(place, !mustBeNew && !(flags & OPENS.followsNoLink))
  if (!found) return undefined
  const { files, originals } = sandbox.notes
  const { held, name, real, was } = found
  if (!was) {
    if (!(flags & OPENS.toCreate) || !found.folder.mayChange) return undefined
    note(sandbox, { made: real, isFile: true })
    files.made(real, sandbox.call, by)
    return undefined
  }
  if (mustBeNew || !was.isFile() || !(flags & (OPENS.toWrite | OPENS.emptied)) || !mayWrite(found)) return undefined
  const id = idIn(was)
  const own = files.of(id, was)
  const known = was.nlink > 1n ? files.firstName(real, id) : real
  const empties = flags & OPENS.emptied && was.size > stays ? { empties: real } : {}
  // Of what is written in parts, such as a large database, there may be no copy yet.
  if (own && !(empties.empties && own.before?.original.lost)) {
    files.reopened(known, own, stampOf(was))
    return own.copying && { copying: own, ...empties }
  }
  const links = linksOf(sandbox, id)
  const kept = copyNow(sandbox, found)
  const copy = kept ? ('copy' in kept ? kept.copy : undefined) : originals.free(name)
  const original = withKept(statsOf(was), copy === undefined ? kept : { copy })
  const file = files.changed(known, { id, call: sandbox.call, before: { stamp: stampOf(was), original }, ...empties })
  if (copy !== undefined && !kept)
    return {
      held,
      copy,
      links,
      was,
      what: { changed: known, original },
      file,
      withinMs: empties.empties ? Infinity : DATABASE_WITHIN_MS,
      ...empties,
    }
  if (copy !== undefined) shareCopy(copy, links)
  note(sandbox, { changed: known, original })
  return undefined
}

/** Those originals of the turn that are further names of a file. They no longer are, once it is written to. */
function linksOf({ notes: { links } }: Sandbox, id: string): string[] {
  const found = links.get(id) ?? []
  links.delete(id)
  return found.map(({ copy }) => copy)
}

/** An original is another name of a copy, which never changes. */
export function shareCopy(copy: string, links: readonly string[]): void {
  for (const link of links) {
    linkSync(copy, byBytes(`${link}+`))
    renameSync(byBytes(`${link}+`), byBytes(link))
  }
}

function removes(sandbox: Sandbox, found: Found, isReplaced = false): SlowCopy | undefined {
  const { held, name, real, was } = found
  // What is mounted can't be removed.
  if (!was || found.isMounted || !found.folder.mayChange) return undefined
  const { files, links, originals } = sandbox.notes
  const original = statsOf(was)
  const own = was.isFile() ? files.of(original.id, was) : undefined
  const hasOthers = was.isFile() && was.nlink > 1n
  // Losing a name changes the file's times, as if somebody had written there.
  if (own && hasOthers) delete own.left
  files.removed(real, original.id, hasOthers)
  // What the program has made itself is nobody's loss.
  if (own?.isMade) return undefined
  if (!was.isFile()) {
    forgetFolders(sandbox)
    const more = was.isDirectory() ? { isFolder: true as const } : was.isSymbolicLink() ? { link: targetOf(held) } : {}
    note(sandbox, { removed: real, original, ...more })
    return undefined
  }
  // What the turn has written into it isn't the person's.
  if (own?.before?.original.copy !== undefined) {
    // That stays at the file's other names.
    if (hasOthers) note(sandbox, { left: real, id: original.id, size: original.size, written: original.written })
    note(sandbox, { removed: real, original: own.before.original })
    return undefined
  }
  const way = isReplaced || files.isMadeAnew(original.id) ? originals.wayToKeep(ofDescriptor(held), was) : 'link'
  // What is only removed can always stay.
  const cantStay = isReplaced ? way !== 'link' : way === 'copy'
  const link = cantStay ? undefined : originals.link(byBytes(real), name, was)
  if (link !== undefined) {
    const linked = { copy: asBytes(link), place: real, by: sandbox, hasOthers }
    const same = links.get(original.id)
    if (same) same.push(linked)
    else links.set(original.id, [linked])
  }
  const kept = link === undefined ? copyNow(sandbox, found) : { copy: link }
  const what: What = { removed: real, original: withKept(original, kept) }
  if (!kept)
    return { held, copy: originals.free(name), links: [], was, what, withinMs: REMOVED_WITHIN_MS, ...(cantStay && { empties: real }) }
  note(sandbox, what)
  return undefined
}

function moves(sandbox: Sandbox, from: Found, to: Found, flags: number): SlowCopy | 'refused' | undefined {
  const { files, last, originals } = sandbox.notes
  // Only a place on the same mount and disk can be reached at once. Programs copy if that fails.
  const isNear = from.folder.mount === to.folder.mount && from.folder.disk === to.folder.disk
  const canMove = isNear && from.folder.mayChange && to.folder.mayChange && !from.isMounted && !to.isMounted
  if (!from.was || !canMove || (flags & ONLY_IF_FREE && to.was) || (to.was && idIn(to.was) === idIn(from.was))) return undefined
  const isFolder = from.was.isDirectory()
  // Nothing is noted that must fail, since it would read as if the thing had been removed.
  if (to.real.startsWith(`${from.real}/`) || from.real.startsWith(`${to.real}/`)) return undefined
  if (to.was && (to.was.isDirectory() !== isFolder || (isFolder && !isEmpty(to)))) return undefined
  const id = idIn(from.was)
  const before = last()
  // Some disks refuse a move that must not replace anything. Programs then try it without that condition.
  if (before && 'moved' in before && before.id === id && before.moved === from.real && before.to === to.real) return undefined
  if (isFolder || to.was?.isDirectory()) forgetFolders(sandbox)
  // That is how some programs begin to overwrite a file. Others do it in place then, which is refused as well, before anything is lost.
  if (!isFolder && to.real === `${from.real}~` && !originals.wayToKeep(ofDescriptor(from.held), from.was)) {
    note(sandbox, { refused: from.real, lost: 'no room' })
    return 'refused'
  }
  const waits = removes(sandbox, to, true)
  files.moved(from.real, to.real, id, isFolder)
  const what: What = { moved: from.real, to: to.real, id, ...(isFolder && { isFolder: true }) }
  if (waits) return { ...waits, moves: what }
  note(sandbox, what)
  return undefined
}

function isEmpty({ held }: Found): boolean {
  using folder = opendirSync(ofDescriptor(held), { bufferSize: 1 })
  return folder.readSync() === null
}

const copyNow = ({ notes: { originals } }: Sandbox, found: Found): Kept | undefined =>
  found.was && mayRead(found) ? originals.copySmall(ofDescriptor(found.held), found.name, found.was) : { lost: 'unreadable' }

export const withKept = (original: Original, kept: Kept | undefined): Original =>
  kept && 'copy' in kept ? { ...original, copy: asBytes(kept.copy) } : { ...original, copy: undefined, ...kept }
