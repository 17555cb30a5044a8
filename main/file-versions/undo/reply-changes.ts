import type { Noted, OwnVersion } from '../noted-versions.ts'
import { carried, holderOf, movesFrom } from '../places/carried.ts'
import { foldersAround } from '../places/turn-places.ts'

/** `stood` is where a file was before the turn. */
export type Change = { note: number; found: string | null; left: string | null; stood?: string }
/** `others` are things that this or a later turn put where something has to come back, or around it. */
export type ComesBack = { others?: ReadonlySet<string> }
/** `holder` is the folder that the turn moved with the file in it. */
export type Content = Change & ComesBack & { place: string; version?: OwnVersion; made?: string; isFolder: boolean; holder?: string }
export type Move = Change & ComesBack & { id: string; found: string; left: string }

/** What each reply changed, at the places to which later turns and undos have moved things. */
export function changesIn(notes: readonly Noted[]) {
  const moves = notes.map(({ moved = [] }) => movesFrom(moved))
  const arrivals = notes.map(({ moved = [] }) => movesFrom(moved.map(({ from, id, to }) => ({ from: to, id, to: from }))))
  const everMoved = new Set(notes.flatMap(({ moved = [] }) => moved.map(({ id }) => id)))
  const newcomers = notes.map(({ made = [], moved = [] }) => {
    const movedLater = made.filter(({ id }) => everMoved.has(id))
    return new Map([...movedLater.map(({ id, real }) => [real, id] as const), ...moved.map(({ id, to }) => [to, id] as const)])
  })
  /** What a turn put where a place is or around it, up to a folder. It takes nothing along that was there before. */
  const newAround = (note: number, place: string, upTo?: string) => {
    const around = newcomers[note].size ? foldersAround(place) : []
    return around.slice(0, upTo === undefined ? undefined : around.indexOf(upTo)).flatMap((each) => newcomers[note].get(each) ?? [])
  }
  /** Where a place is now. Ignores the moves of the things with the given ids, and of those that later turns put there. */
  const follow = (note: number, place: string, but: readonly string[] = []) => {
    const others = new Set(but)
    let at = place
    for (let later = note + 1; later < notes.length; later++) {
      const holder = holderOf(at, moves[later], others)
      at = carried(at, moves[later], others)
      for (const id of newAround(later, at, holder?.to)) others.add(id)
    }
    return { at, others }
  }
  const since = (note: number, place: string, but?: readonly string[]) => follow(note, place, but).at
  const sinceFound = (note: number, place: string, ...but: string[]) => follow(note, place, [...but, ...newAround(note, place)])
  /** Where a file that the turn removed would be now: in its folder, even if the turn then moved that one. */
  const sinceRemoved = (note: number, from: string, stood: string) => {
    const holder = holderOf(from, moves[note])
    const isReplaced = newAround(note, carried(from, moves[note]), holder?.to).length > 0
    return isReplaced ? stood : since(note - 1, from)
  }
  /** What undos have put into the trash, and when. */
  const gone = new Map(notes.flatMap((each, note) => (each.gone ?? []).map((id) => [id, note] as const)))
  const contents: Content[] = []
  /** Where files have got back an earlier content. */
  const restored = new Set<string>()
  const moved: Move[] = []
  /** Where turns and undos last moved each thing. `after` is the first turn whose notes can tell its content there. */
  const lastAt = new Map<string, ComesBack & { place: string; after: number }>()
  for (const [note, { files, kind, made = [], moved: ofTurn = [] }] of notes.entries()) {
    for (const { id, to } of ofTurn) {
      const { at: place, others } = follow(note, to, [id])
      lastAt.set(id, { place, after: kind === 'original' ? note : -1, others })
    }
    if (kind === 'restored') for (const { hostPath, real = hostPath } of files) restored.add(since(note, real))
    if (kind !== 'original') continue
    const back = arrivals[note]
    for (const version of files) {
      const { found, hash, hostPath, left = '', real = hostPath } = version
      // Whatever took its place is another thing, and moves on its own.
      const there = holderOf(real, back)
      const other = carried(real, back) === (found ?? real) ? undefined : there?.id
      const { at: stood, others } = sinceFound(note, found ?? real)
      const place = left === null ? sinceRemoved(note, found ?? real, stood) : since(note, real, other === undefined ? [] : [other])
      const holder = holderOf(found ?? real, moves[note])?.id
      contents.push({ note, found: hash, left, place, stood, version, isFolder: false, others, holder })
    }
    for (const { id, left, real } of made)
      contents.push({ note, found: null, left, place: since(note, real), made: id, isFolder: left === null })
    for (const { from, id, to } of ofTurn)
      if (!gone.has(id)) {
        const { at: found, others } = sinceFound(note, from, id)
        moved.push({ note, id, found, left: since(note, to, [id]), others })
      }
  }
  /** The hashes by which the content of each place may be known. Empty where only the thing's identity counts. */
  const marks = new Map<string, Set<string>>()
  for (const place of [...moved.flatMap(({ found, left }) => [found, left]), ...Array.from(lastAt.values(), ({ place }) => place)])
    marks.set(place, new Set())
  for (const { found, left, place } of contents) {
    const own = marks.get(place) ?? new Set()
    for (const mark of [found, left]) if (mark) own.add(mark)
    marks.set(place, own)
  }
  return { contents, gone, lastAt, marks, moved, restored }
}
