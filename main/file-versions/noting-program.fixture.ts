/*
 * Works on real files under one folder and tells a callback about each change, in the form that a
 * turn's journal takes. Each operation looks at the place first, secures the old content in the
 * store, notes the change and only then touches the disk, so that no change goes unnoted.
 * Operations build on each other: saving is a write to a neighbouring name followed by a move, and
 * a move onto something notes a removal first. One function ties such a program to the journal of
 * a session's running turn.
 */
import {
  chmodSync,
  copyFileSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
  type Stats,
} from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { identityNow } from '../base/files/identity.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { changesDir, journalOf, noteChange, type Original, type What } from '../shell/changes/journal.ts'
import { idOfIdentity } from './places/on-disk.ts'

/**
 * Shared by all programs of this module, so two of them with the same store never pick the same
 * name for a copy.
 */
let count = 0

/** Does what programs do in a folder, and notes it like the keeper. `store` is for the originals. */
export function createNotingProgram({ folder, note, store }: { folder: string; note: (what: What) => void; store: string }) {
  mkdirSync(store, { recursive: true })
  const at = (name: string) => path.join(folder, name)
  /** Throws if there isn't even a folder around the place. */
  const look = (place: string) => {
    // With `throwIfNoEntry: false`, `lstatSync` also returns undefined where the parent folder is
    // missing. Listing the parent first turns that case into an error.
    readdirSync(path.dirname(place))
    return lstatSync(place, { throwIfNoEntry: false })
  }
  // Something must exist at the place, so this has to run before a removal and after a write.
  const idAt = (place: string) => idOfIdentity(identityNow(place)!)
  const originalOf = (place: string, { gid, mode, mtimeMs: written, size, uid }: Stats, copy?: string): Original => ({
    id: idAt(place),
    size,
    mode,
    written,
    owner: [uid, gid],
    ...(copy !== undefined && { copy }),
  })
  const left = (place: string) => {
    const { mtimeMs: written, size } = lstatSync(place)
    note({ left: place, id: idAt(place), size, written })
  }

  // Only notes the removal and leaves it to the caller. A hard link is enough for the copy,
  // because the content outlives the name that is about to go.
  function removing(place: string, stats: Stats) {
    const copy = path.join(store, `${count++}${path.extname(place)}`)
    if (stats.isFile()) linkSync(place, copy)
    note({
      removed: place,
      original: originalOf(place, stats, stats.isFile() ? copy : undefined),
      ...(stats.isDirectory() && { isFolder: true }),
      ...(stats.isSymbolicLink() && { link: readlinkSync(place) }),
    })
  }

  const program = {
    /** `lost`: why no copy could be kept. */
    write(name: string, text: string, lost?: Original['lost']) {
      const [place, stats] = [at(name), look(at(name))]
      if (stats && !stats.isFile()) return
      const copy = path.join(store, `${count++}${path.extname(name)}`)
      // This has to be a real copy, since the write below changes the file in place and would
      // change a hard link with it.
      if (stats && !lost) copyFileSync(place, copy)
      const original = stats && (lost ? { ...originalOf(place, stats), lost } : originalOf(place, stats, copy))
      note(original ? { changed: place, original } : { made: place, isFile: true })
      writeFileSync(place, text)
      left(place)
    },
    /** As editors and `sed -i` do. */
    save(name: string, text: string) {
      if (look(at(name))?.isDirectory()) return
      program.write(`${name}~`, text)
      program.move(`${name}~`, name)
    },
    makeFolder(name: string) {
      if (look(at(name))) return
      note({ made: at(name) })
      mkdirSync(at(name))
    },
    link(name: string, target: string) {
      if (look(at(name))) return
      note({ made: at(name) })
      symlinkSync(target, at(name))
    },
    permit(name: string, mode: number) {
      // `chmodSync` follows links, so a link is left out: the change would hit its target.
      const stats = look(at(name))
      if (!stats || stats.isSymbolicLink()) return
      note({ permissions: at(name), mode: stats.mode })
      chmodSync(at(name), mode)
    },
    /** With all that is in it. */
    remove(name: string) {
      const stats = look(at(name))
      if (!stats) return
      // What is inside goes first, each with its own note, because `rmdirSync` takes only empty
      // folders.
      if (stats.isDirectory()) for (const inside of readdirSync(at(name))) program.remove(path.join(name, inside))
      removing(at(name), stats)
      if (stats.isDirectory()) rmdirSync(at(name))
      else rmSync(at(name))
    },
    move(from: string, to: string) {
      const [stats, replaced] = [look(at(from)), look(at(to))]
      if (!stats) return
      const isFree =
        !replaced || (replaced.isDirectory() === stats.isDirectory() && !(replaced.isDirectory() && readdirSync(at(to)).length))
      // A taken target is free only for the same kind of thing, and a folder there must be empty.
      // A folder can't move into itself either.
      if (!isFree || isAtOrIn(at(from), at(to))) return
      if (replaced) removing(at(to), replaced)
      note({ moved: at(from), to: at(to), id: idAt(at(from)), ...(stats.isDirectory() && { isFolder: true }) })
      renameSync(at(from), at(to))
    },
  }
  return program
}
export type NotingProgram = ReturnType<typeof createNotingProgram>

/** A program that runs for a session's turn. */
export function programOfTurn({ sessionId }: Pick<OfSession, 'sessionId'>, folder: string): NotingProgram {
  const journal = journalOf(sessionId)
  // Without a journal, changes would have nowhere to be noted.
  if (journal === undefined) throw new Error('No turn is running')
  return createNotingProgram({
    folder,
    note: (what) => noteChange(journal, 'call', what),
    store: path.join(changesDir(), 'originals', journal),
  })
}
