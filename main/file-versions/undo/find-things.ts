import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { placesAfter } from '../../base/files/moves.ts'
import { linkHash, rememberedHash, statHash } from '../keep-version.ts'
import { FILLED_BY_PROGRAMS, foldersAround, idOf, type Seen } from '../places/on-disk.ts'
import { unitHash } from '../places/units.ts'
import { FOLDER, type Place, Thing, type Things } from './things.ts'

const AT_ONCE = 8

/**
 * Looks where all things are now. A thing is known by its id, wherever turns have had it. A file that somebody has saved or restored has got
 * another one, and is known by its place. What the person has moved with the app is followed.
 */
export async function findThings(things: Things): Promise<void> {
  const all = Map.groupBy(things.all, ({ path: at }) => foldersAround(at).length)
  const atPath = new Map<string, Thing>()
  const pathOf = ({ in: around, name }: Place): string => path.join(around.now?.path ?? around.path, name)
  /** If another folder has taken the place of the one around a thing, what is in that one says nothing of the thing. */
  const isAround = ({ in: around }: Place) => !around.place || around.now?.id !== undefined
  /** The folder at a path that is around a thing. If the notes know only the thing itself there, a new folder has taken its name. */
  const holderAt = (around: string, thing: Thing): Thing => {
    const holder = atPath.get(around) ?? things.at(around)
    for (let each: Thing | undefined = holder.self; each; each = (each.now?.place ?? each.place)?.in.self)
      if (each === thing) return new Thing({ in: holderAt(path.dirname(around), thing), name: path.basename(around) })
    return holder
  }
  const isOther = (thing: Thing, id: string) => (things.withId(id) ?? thing) !== thing

  const whereIs = async (thing: Thing): Promise<Seen | undefined> => {
    const { contents, ids, paths, place, places } = thing
    if (!place) return undefined
    const expected = isAround(place) ? await look(pathOf(place)) : undefined
    if (expected && ids.has(expected.id)) return expected
    if (ids.size) {
      const others = new Set(places.toReversed().flatMap(({ found: before, left }) => [pathOf(left), pathOf(before)])).union(paths)
      for (const other of others) {
        const seen = await look(other)
        if (seen && ids.has(seen.id)) return seen
      }
    }
    if (expected && !isOther(thing, expected.id)) {
      if (thing.isThere) return expected
      const marks = await hashesAt(expected, thing)
      return contents.some(({ found: before, left }) => marks.some((mark) => mark === before || mark === left)) ? expected : undefined
    }
    if (!thing.isThere) return undefined
    for (const to of placesAfter(thing.path, latest(thing))) {
      const seen = await look(to)
      if (seen && !isOther(thing, seen.id)) return seen
    }
    return undefined
  }

  for (const depth of Array.from(all.keys()).toSorted((one, other) => one - other)) {
    const looked = await fewAtOnce(all.get(depth) ?? [], AT_ONCE, async (thing) => ({ thing, seen: await whereIs(thing) }))
    // What is there as far as the notes tell goes before what is only known by its content.
    for (const { seen, thing } of looked.toSorted((one, other) => Number(other.thing.isThere) - Number(one.thing.isThere))) {
      const place = thing.place ?? { in: thing, name: '' }
      const at = pathOf(place)
      const known = seen && atPath.get(seen.path)
      if (seen && !(known && !(known.isThere && thing.isThere))) {
        atPath.set(seen.path, known ?? thing)
        if (known) thing.turnsOutAs(known)
        const around = path.dirname(seen.path)
        const isExpected = seen.path === at
        thing.now = {
          place: isExpected ? place : { in: holderAt(around, thing.self), name: path.basename(seen.path) },
          path: seen.path,
          id: seen.id,
          isFolder: seen.stats.isDirectory(),
          mode: seen.stats.mode & 0o7777,
          contents: await hashesAt(seen, known ?? thing),
        }
        if (known) known.now = thing.now
      } else {
        const other = atPath.has(at) || !isAround(place) || !thing.contents.length ? undefined : await look(at)
        thing.now = { place, path: at, isFolder: false, contents: other ? await hashesAt(other, thing) : [null] }
      }
    }
  }
  const isMade = ({ contents }: Thing) => contents.some(({ left, made }) => made !== undefined && left === FOLDER)
  for (const folder of Array.from(things.all)) {
    const { id, path: around = '' } = folder.now ?? {}
    if (id === undefined || folder.self !== folder || !isMade(folder) || FILLED_BY_PROGRAMS.has(path.basename(around))) continue
    // What others have put into a new folder keeps it where it is.
    for (const name of await readdir(around).catch(() => [])) {
      const seen = atPath.has(path.join(around, name)) ? undefined : await look(path.join(around, name))
      if (!seen) continue
      const other = new Thing({ in: folder, name })
      other.now = { ...seen, place: { in: folder, name }, isFolder: seen.stats.isDirectory(), contents: [] }
      things.all.add(other)
    }
  }
}

async function look(at: string): Promise<Seen | undefined> {
  const [id, stats] = await Promise.all([idOf(at), lstat(at).catch(() => undefined)])
  return stats && id !== undefined ? { path: at, id, stats } : undefined
}

async function hashesAt({ path: at, stats }: Seen, { contents }: Thing): Promise<string[]> {
  const marks = new Set(contents.flatMap(({ found, left }) => [found, left]))
  if (stats.isDirectory()) return marks.difference(new Set([FOLDER, null])).size ? [FOLDER, await unitHash(at)] : [FOLDER]
  if (!marks.size) return []
  // Earlier builds knew links by their time, too.
  if (stats.isSymbolicLink()) return [linkHash(at), statHash(stats)]
  // A match by size and time saves reading the file.
  if (marks.has(statHash(stats))) return [statHash(stats)]
  const hash = await rememberedHash(at)
  return hash === undefined ? [] : [hash]
}

/** When a note last told of a thing or a folder around it. */
const latest = ({ at, place }: Thing): number | undefined => {
  const around = place && latest(place.in)
  return at === undefined || around === undefined ? (at ?? around) : Math.max(at, around)
}
