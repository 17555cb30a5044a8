import { lstatSync, readlinkSync, type BigIntStats } from 'node:fs'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { open, readdirSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdChild, pathOfHeld, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { rmSync } from '../../base/files/own-data.ts'
import { currentCall } from '../../base/turns/call-context.ts'
import { changesDir, noteChange, type Lost, type Original, type What } from './journal.ts'
import { isWorthKeeping } from './places-not-kept.ts'
import { idIn, Originals, statsOf, writtenIn } from './originals.ts'

/**
 * Notes what the app itself is about to change for an agent, and keeps the originals, as the keeper does for programs. Each promise resolves
 * once the change may happen. It rejects with a `NotKeptError` if the change would overwrite something of which no copy can be kept.
 */
export type OwnChanges = {
  /**
   * A file is written or created. Call what it resolves to once that is done: whoever writes there later is somebody else. Pass false if
   * nothing was written after all, so that what the next attempt finds counts as found.
   */
  writes: (place: Place) => Promise<(isWritten?: boolean) => void>
  /** Without waiting, for a small file whose place a new one takes. Call `leaves` once it is there. */
  replaces: (place: Place) => void
  /** For a file to which a program has written that got it open, if the place was let go of meanwhile. */
  leaves: (place: Place) => void
  /** A folder, a link or a further name of the file at `of` is created. */
  makes: (place: Place, of?: Place) => Promise<void>
  /** A single file, link or empty folder is removed. With `isEmptied`, the folder will be empty: what is in it has been noted. */
  removes: (place: Place, isEmptied?: boolean) => Promise<void>
  /** Also notes what is replaced at the new place. */
  moves: (from: Place, to: Place) => Promise<void>
  /** Permissions change. */
  permits: (place: Place) => Promise<void>
}

/** What is to be overwritten couldn't be kept. The message gives the reason, to be completed by whoever knows what was asked for. */
class NotKeptError extends Error {
  override readonly name = 'NotKeptError'
  constructor(lost: Lost) {
    super(WHY_NOT_KEPT[lost])
  }
}
export const WHY_NOT_KEPT: Record<Lost, string> = {
  'no room': 'there is no room to keep a copy of what it holds now',
  'too slow': 'it takes too long to keep a copy of what it holds now',
  unreadable: 'no copy of what it holds now can be kept, since it can’t be read',
}

/** For the current call. Undefined where nobody could undo anything, such as in the window's own shell. */
export function ownChanges(): OwnChanges | undefined {
  const { changes } = currentCall()
  return changes && changesOf(changes.journal, changes.call)
}

/** How this thread left what it has written, for the journals that it last wrote for. */
const journals = new Map<string, { originals: Originals; left: Map<string, string> }>()
const MOST_JOURNALS = 50
/** A file that is still being written after that time, such as a log, isn't copied again. */
const COPIED_AGAIN_WITHIN_MS = 200

function stateOf(journal: string) {
  const store = changesDir()
  const key = `${store}/${journal}`
  const known = journals.get(key)
  if (known) return known
  const made = { originals: new Originals(store, journal), left: new Map<string, string>() }
  if (journals.size >= MOST_JOURNALS) journals.clear()
  journals.set(key, made)
  return made
}

const look = ({ at }: Place) => lstatSync(at, { bigint: true, throwIfNoEntry: false })
const stampOf = ({ ctimeNs, mtimeNs, size }: BigIntStats) => `${size} ${mtimeNs} ${ctimeNs}`

function changesOf(journal: string, call: string): OwnChanges {
  const { left, originals } = stateOf(journal)
  const note = (what: What) => noteChange(journal, call, what)

  async function removes(place: Place, isEmptied = false, isReplaced = false) {
    const was = look(place)
    if (!was || !isWorthKeeping(place.real) || (was.isDirectory() && !isEmptied && !isEmpty(place))) return
    const original: Original = statsOf(was)
    if (was.isFile()) {
      // With another name elsewhere, it could still be written to. Without room for a copy, a further name is better than nothing.
      const cantStay = isReplaced && originals.wayToKeep(place.at, was) !== 'link'
      const copied = was.nlink > 1n || cantStay ? await copyOf(originals, place, was) : undefined
      if (cantStay && copied && 'lost' in copied) throw new NotKeptError(copied.lost)
      const link = copied && 'copy' in copied ? undefined : originals.link(place.at, place.name, was)
      Object.assign(original, link === undefined ? (copied ?? (await copyOf(originals, place, was))) : { copy: link })
    }
    note({
      removed: place.real,
      original,
      ...(was.isDirectory() && { isFolder: true }),
      ...(was.isSymbolicLink() && { link: readlinkSync(place.at) }),
    })
  }

  function leaves(place: Place) {
    const is = isWorthKeeping(place.real) ? look(place) : undefined
    if (!is?.isFile()) return
    left.set(idIn(is), stampOf(is))
    note({ left: place.real, id: idIn(is), size: Number(is.size), written: writtenIn(is) })
  }

  return {
    async writes(place) {
      if (!isWorthKeeping(place.real)) return () => {}
      let was = look(place)
      if (!was) note({ made: place.real, isFile: true })
      else if (was.isFile() && left.get(idIn(was)) !== stampOf(was)) {
        let kept = await copyOf(originals, place, was)
        // What somebody else saves while the copy is made would be in none.
        for (const until = performance.now() + COPIED_AGAIN_WITHIN_MS; performance.now() < until;) {
          const is = look(place)
          if (!is?.isFile() || (is.ino === was.ino && stampOf(is) === stampOf(was))) break
          if ('copy' in kept) rmSync(kept.copy, { force: true })
          was = is
          kept = await copyOf(originals, place, was)
        }
        if ('lost' in kept) throw new NotKeptError(kept.lost)
        note({ changed: place.real, original: { ...statsOf(was), ...kept } })
      }
      return (isWritten = true) => {
        if (isWritten) leaves(place)
        else if (was) note({ left: place.real, id: idIn(was), size: Number(was.size), written: writtenIn(was) })
      }
    },
    replaces(place) {
      const was = isWorthKeeping(place.real) ? look(place) : undefined
      if (was?.isFile() && left.get(idIn(was)) !== stampOf(was)) {
        const copy = originals.link(place.at, place.name, was) ?? originals.copySmall(place.at, place.name, was)?.copy
        note({ changed: place.real, original: { ...statsOf(was), ...(copy === undefined ? { lost: 'no room' } : { copy }) } })
      } else if (!was && isWorthKeeping(place.real)) note({ made: place.real, isFile: true })
    },
    leaves,
    async makes(place, of) {
      if (isWorthKeeping(place.real) && !look(place)) note({ made: place.real, ...(of && { of: of.real }) })
    },
    removes,
    async moves(from, to) {
      const [was, replaced] = [look(from), look(to)]
      if (!was || (replaced && idIn(replaced) === idIn(was))) return
      if (!isWorthKeeping(from.real) && !isWorthKeeping(to.real)) return
      // Nothing is noted that must fail, since it would read as if the thing had been removed.
      const isFolder = was.isDirectory()
      if (isFolder && isBelow(from.real, to.real)) return
      if (lstatSync(to.folder.at('')).dev !== lstatSync(from.folder.at('')).dev) return
      if (replaced && (replaced.isDirectory() !== isFolder || (isFolder && !isEmpty(to)))) return
      if (replaced) await removes(to, false, true)
      note({ moved: from.real, to: to.real, id: idIn(was), ...(isFolder && { isFolder: true }) })
    },
    async permits(place) {
      const was = isWorthKeeping(place.real) ? look(place) : undefined
      if (was) note({ permissions: place.real, mode: Number(was.mode) })
    },
  }
}

function isEmpty(place: Place): boolean {
  using folder = holdChild(place)
  return readdirSync(folder).length === 0
}

/** Copies exactly the file that is at the place now, even if another program puts something else there meanwhile. */
async function copyOf(originals: Originals, place: Place, was: BigIntStats): Promise<{ copy: string } | { lost: Lost }> {
  const opened = await open(place.at, READ_FLAGS).catch(() => undefined)
  if (!opened) return { lost: 'unreadable' }
  await using file = opened
  const { ino } = await file.stat({ bigint: true })
  return ino === was.ino ? await originals.copy(pathOfHeld(file.fd, place.real), originals.free(place.name), was) : { lost: 'unreadable' }
}
