import { lstatSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { attempt } from '@tesselwick/shared/attempt.ts'
import { namesIn } from '@tesselwick/workspace/lib/files/names-in.ts'
import type { What } from '../journal.ts'
import { idIn, writtenIn } from '../originals.ts'
import { byBytes, ofDescriptor } from './lookups.ts'
import { type OwnFile, stampOf } from './own-files.ts'
import type { Sandbox } from './sandboxes.ts'
import type { TurnNotes } from './turn-notes.ts'

// What remains to be done once programs have closed their files, or have ended. Thousands of files may have changed, so this is done in
// steps, between which programs are answered.

const AT_ONCE = 200
/** A program that was let go on may take a moment until it has really opened its file. */
const OPENED_WITHIN_MS = 1000

/** Notes how the programs of a turn have left what they have closed. `running` are its sandboxes in which something still runs. */
export function* noteLeft({ files, note }: TurnNotes, running: readonly Sandbox[]): Generator<void, void> {
  if (!files.open.size) return
  const settled = running.length ? Date.now() - OPENED_WITHIN_MS : Infinity
  const looked = new Map<OwnFile, string>()
  let count = 0
  for (const [file, place] of Array.from(files.open)) {
    if ((file.opened ?? 0) <= settled) continue
    if (++count % AT_ONCE === 0) yield
    const is = lstatSync(byBytes(place), { bigint: true, throwIfNoEntry: false })
    if (is) looked.set(file, stampOf(is))
  }
  const open = new Set(running.flatMap(openFiles))
  const left = new Map<string, What[]>()
  const write = () => {
    for (const [call, changes] of left) note(call, ...changes)
    left.clear()
  }
  count = 0
  for (const [file, place] of Array.from(files.open)) {
    if (++count % AT_ONCE === 0) {
      write()
      yield
    }
    const mayCome = (file.opened ?? 0) > settled
    if (file.copying || file.id === undefined || (mayCome && file.left !== undefined)) continue
    const is = lstatSync(byBytes(place), { bigint: true, throwIfNoEntry: false })
    const id = is && idIn(is)
    if (!is?.isFile() || id !== file.id) {
      if (!mayCome) files.forget(file)
      continue
    }
    if (open.has(`${is.dev} ${is.ino}`)) continue
    const stamp = stampOf(is)
    // The program may also have opened it since all open files were looked for, and only have emptied it so far. That happens shortly before
    // the program has it open.
    if (mayCome && (file.found === stamp || looked.get(file) !== stamp || (is.size === 0n && !file.isMade))) continue
    // What has changed since it was closed is somebody else's.
    if (file.left === undefined) {
      const what: What = { left: place, id, size: Number(is.size), written: writtenIn(is) }
      const ofCall = left.get(file.call)
      if (ofCall) ofCall.push(what)
      else left.set(file.call, [what])
      file.left = stamp
    }
    if (mayCome) continue
    files.open.delete(file)
    const { before } = file
    if (before?.stamp !== stamp) continue
    // It was only opened, as programs do with what they lock.
    if (before.original.copy !== undefined) rmSync(byBytes(before.original.copy), { force: true })
    files.forget(file)
  }
  write()
}

/** What the processes of a sandbox have open or mapped into their memory. */
function openFiles({ processes: opened }: Sandbox): string[] {
  const open: string[] = []
  const processes = ofDescriptor(opened)
  for (const process of programsIn(processes)) {
    for (const descriptor of namesIn(`${processes}/${process}/fd`)) {
      // Processes end while they are looked at.
      const found = attempt(() => statSync(`${processes}/${process}/fd/${descriptor}`, { bigint: true }))
      if (found?.isFile()) open.push(`${found.dev} ${found.ino}`)
    }
    const maps = attempt(() => readFileSync(`${processes}/${process}/maps`, 'latin1')) ?? ''
    for (const [, major, minor, ino] of maps.matchAll(/^\S+ .w.s \S+ (\w+):(\w+) (\d+) /gm))
      open.push(`${deviceNumber(Number.parseInt(major, 16), Number.parseInt(minor, 16))} ${ino}`)
  }
  return open
}

/** In the form of `stat`. */
const deviceNumber = (major: number, minor: number) => (minor & 0xff) + major * 256 + (minor >> 8) * 2 ** 20

/** The programs in a sandbox, without its launcher and without those that have ended. */
const programsIn = (processes: string): string[] =>
  namesIn(processes).filter((name) => {
    if (!/^\d+$/.test(name) || name === '1') return false
    const stat = attempt(() => readFileSync(`${processes}/${name}/stat`, 'latin1'))
    return stat !== undefined && !/\) [XZ] /.test(stat)
  })

/** Whether something runs in a sandbox besides its launcher. */
export const isRunning = ({ processes }: Sandbox): boolean => programsIn(ofDescriptor(processes)).length > 0

/**
 * An original that is a further name of a file would change together with it. That can happen if the file wasn't removed after all, and then
 * it needs none, or if it has other names elsewhere. Returns the originals that need content of their own.
 */
export function* settleLinks({ links }: TurnNotes, running: readonly Sandbox[]): Generator<void, string[]> {
  const copies: string[] = []
  const folders = new Map<string, ReadonlySet<string>>()
  const isThere = (place: string) => {
    const cut = place.lastIndexOf('/')
    const folder = place.slice(0, cut)
    const names = folders.get(folder) ?? new Set(attempt(() => readdirSync(byBytes(folder), 'latin1')))
    folders.set(folder, names)
    return names.has(place.slice(cut + 1))
  }
  let count = 0
  for (const [id, same] of Array.from(links)) {
    if (same.some(({ by }) => by && running.includes(by))) continue
    links.delete(id)
    if (++count % AT_ONCE === 0) yield
    if (!same.some(({ hasOthers, place }) => hasOthers || isThere(place))) continue
    const names = attempt(() => lstatSync(byBytes(same[0].copy)))?.nlink ?? 0
    if (names <= same.length) continue
    const stays = same.filter(({ place }) => {
      const is = lstatSync(byBytes(place), { bigint: true, throwIfNoEntry: false })
      return is && idIn(is) === id
    })
    for (const { copy } of stays) rmSync(byBytes(copy), { force: true })
    // Without these, names are left only if the thing has further ones.
    if (names - stays.length > same.length - stays.length) copies.push(...same.flatMap((link) => (stays.includes(link) ? [] : link.copy)))
  }
  return copies
}
