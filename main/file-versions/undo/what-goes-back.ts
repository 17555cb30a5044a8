import { isAtOrIn, isBelow } from '@tesselwick/shared/host-path-within.ts'
import type { Moved, Noted, OwnVersion } from '../noted-versions.ts'
import type { Change, changesIn, ComesBack, Content, Move } from './reply-changes.ts'
import type { Stays } from './why-it-stays.ts'

// Each turn noted how it found things and how it left them. What a file holds now therefore tells which turns' changes are still in it, and
// so which can be undone. No turn is judged alone, and undone or restored versions need no rules of their own.

/** Something that goes back with a reply's changes. */
export type Back = {
  /** Where it is now. */
  file: string
  /** Where it goes; null for the trash, since nothing was there before. */
  to: string | null
  /** The content that it gets, if that changes. */
  version?: OwnVersion
  /** Set if the thing moves or goes to the trash. Otherwise only its content changes, wherever it is by then. */
  id?: string
  /** The id that the turns noted for the thing. Removing and restoring it gave it another one. */
  notedId?: string
  isFolder?: boolean
}
export type UndoOfReply = {
  reply: string
  back: Back[]
  stay: { file: string; why: Stays }[]
  /** Moves of things that are gone. What comes back of them is where they were. */
  vanished: Moved[]
  /** Folders in which programs may have changed more. */
  unseen: readonly string[]
  /** The person undid all of it. */
  isUndone: boolean
}

/** What is at a place, with the hashes that may identify its content; null if nothing is there. */
export type Seen = { hashes: readonly string[]; id: string; isFolder: boolean } | null

type Changes = ReturnType<typeof changesIn>

/** What of each reply can be undone and what stays, oldest reply first. */
export function whatGoesBack(notes: readonly Noted[], changes: Changes, seen: ReadonlyMap<string, Seen>): UndoOfReply[] {
  const { contents, gone, lastAt, moved } = changes
  const at = (place: string) => seen.get(place) ?? null
  const undos = new Map<string, UndoOfReply>()
  const undoOf = (note: number) => {
    const { reply } = notes[note]
    const undo = undos.get(reply) ?? { reply, back: [], stay: [], vanished: [], unseen: [], isUndone: false }
    undos.set(reply, undo)
    return undo
  }
  for (const [note, { kind, unseen }] of notes.entries()) if (kind === 'original' && unseen) undoOf(note).unseen = unseen

  const things = Map.groupBy(moved, ({ id }) => id)
  const placesNow = placesOfThings(things, changes, at)
  const thingsNow = new Map(Array.from(placesNow, ([id, place]) => [place, id] as const))
  const idOfMoveBack = (reply: string, id: string) => `${reply} ${id}`
  const movesBack = new Map<string, { each: Back; move: Move }>()
  const goesBack = ({ reply }: UndoOfReply, id: string) => movesBack.has(idOfMoveBack(reply, id))
  const removed = contents.filter(({ left, version }) => left === null && version?.copy !== undefined)
  /** Where moved things were when later turns removed them, as long as an undo can bring them back. */
  const removedFrom = new Map(
    Array.from(lastAt).flatMap(([id, { after, place }]) =>
      !at(place) && removed.some((each) => each.note >= after && isAtOrIn(place, each.place)) ? [[id, place] as const] : [],
    ),
  )
  /** Why something can't come back yet: because of other things there, or around it, that don't go back with the same undo. */
  const whyTaken = (undo: UndoOfReply, to: string, { others }: ComesBack): 'later' | 'taken' | undefined => {
    const staying = Array.from(others ?? []).filter((id) => !goesBack(undo, id))
    const isThere = (place: string | undefined) => place !== undefined && isAtOrIn(place, to)
    if (staying.some((id) => isThere(placesNow.get(id)))) return 'taken'
    return staying.some((id) => isThere(removedFrom.get(id))) ? 'later' : undefined
  }
  for (const [id, ofThing] of things) {
    const place = placesNow.get(id)
    const standing = standingIn(ofThing, place === undefined ? [] : [place])
    for (const move of ofThing) {
      const { back, stay, vanished } = undoOf(move.note)
      const state = standing(move)
      // A folder can't go into itself. It waits there until what lies in between has gone back.
      if (place === undefined && !at(move.left) && !isBelow(move.left, move.found)) vanished.push({ from: move.left, id, to: move.found })
      if (state === 'stands' && place !== undefined) {
        const each = { file: place, to: move.found, id: at(place)?.id ?? id, notedId: id, isFolder: at(place)?.isFolder ?? false }
        back.push(each)
        movesBack.set(idOfMoveBack(notes[move.note].reply, id), { each, move })
      } else stay.push({ file: move.left, why: state === 'already' ? 'already' : 'moved' })
    }
  }
  for (const { each, move } of Array.from(movesBack.values())) {
    const undo = undoOf(move.note)
    // A folder can't go into itself.
    const why = isBelow(each.file, move.found) ? 'taken' : whyTaken(undo, move.found, move)
    if (!why) continue
    movesBack.delete(idOfMoveBack(undo.reply, move.id))
    undo.back.splice(undo.back.indexOf(each), 1)
    undo.stay.push({ file: each.file, why })
  }
  for (const [place, ofPlace] of Map.groupBy(contents, (content) => content.place)) {
    const now = at(place)
    const standing = standingIn(ofPlace, now ? now.hashes : [null])
    const trashed = ofPlace.filter(({ made = '' }) => gone.has(made))
    for (const content of ofPlace) {
      const undo = undoOf(content.note)
      const { back, stay } = undo
      const { holder = '', isFolder, made, note, version } = content
      // If its folder doesn't go back with it, the file comes back into that folder, wherever it is.
      const isWithFolder = placesNow.get(holder) !== undefined && !goesBack(undo, holder)
      const stood = isWithFolder ? place : (content.stood ?? place)
      // An undo has put it into the trash, with all that turns had done to it.
      const isTrashed = trashed.some((each) => each.note <= note && note < (gone.get(each.made ?? '') ?? 0))
      // A folder is removed only if nothing else is left in it, even if somebody has recreated it since.
      const state = isFolder ? (now?.isFolder && !isTrashed ? 'stands' : 'already') : standing(content)
      const why = whyTaken(undo, stood, content)
      const isGone = !now && (made !== undefined || state === 'changed')
      if (state !== 'stands') stay.push({ file: place, why: trashed.length ? 'already' : isGone ? 'moved' : state })
      else if (!now && (isTrashed || made !== undefined)) stay.push({ file: place, why: 'already' })
      else if (made !== undefined) back.push({ file: place, to: null, id: now?.id ?? made, notedId: made, isFolder })
      else if (version?.copy === undefined) stay.push({ file: place, why: 'no copy' })
      else if (why) {
        stay.push({ file: stood, why })
        // If what took its place is gone, that has to come back there first. Then both go back together.
        undo.vanished = undo.vanished.filter(({ id }) => !content.others?.has(id))
      } else {
        const along = stood === place ? undefined : back.find((each) => each.file === place && each.to === stood)
        if (along) along.version = version
        else {
          const thing = now ? thingsNow.get(place) : undefined
          const isOther = thing !== undefined && (goesBack(undo, thing) || content.others?.has(thing))
          back.push({ file: now ? place : stood, to: stood, version, notedId: isOther ? undefined : thing })
        }
      }
    }
  }
  markUndone(Array.from(undos.values()), notes, changes, at)
  return Array.from(undos.values()).filter(({ back, isUndone, stay }) => isUndone || back.length + stay.length > 0)
}

/** Says which replies the person has undone, and leaves out of their lists what needs no telling any more. */
function markUndone(
  undos: readonly UndoOfReply[],
  notes: readonly Noted[],
  { contents, restored }: Changes,
  at: (place: string) => Seen,
): void {
  /** Changed files that never got back what they held. If they are gone, the reply has to say so even when the rest is undone. */
  const neverBack = new Set(contents.flatMap(({ place, version }) => (version && !restored.has(place) ? [place] : [])))
  for (const undo of undos) {
    // A file that the person changed between two steps of the turn goes back to that.
    const goesBack = new Set(undo.back.map(({ file }) => file))
    undo.stay = undo.stay.filter(({ file }) => !goesBack.has(file))
    const last = notes.findLastIndex(({ kind, reply }) => kind === 'original' && reply === undo.reply)
    const isUndone = notes.some(({ kind, reply }, note) => note > last && kind === 'undone' && (reply === undo.reply || !undo.back.length))
    if (!isUndone) continue
    undo.stay = undo.stay.filter(({ file, why }) => why !== 'already' && !(why === 'moved' && at(file) === null && !neverBack.has(file)))
    // What only waits for a later reply's undo is not undone yet.
    const isWaiting = undo.back.length > 0 || undo.stay.some(({ why }) => why === 'later' || why === 'taken')
    undo.isUndone = !isWaiting && (!undo.stay.length || notes.some(({ kind, reply }) => kind === 'undone' && reply === undo.reply))
  }
}

/** Where everything that replies have moved is now, by id. Undefined for what is gone. */
function placesOfThings(
  things: ReadonlyMap<string, readonly Move[]>,
  { contents, lastAt, marks }: Changes,
  at: (place: string) => Seen,
): Map<string, string | undefined> {
  /** Rewriting or restoring a file changes its identity. So it is known by its content, and a folder by the files in it. */
  const isOfTurns = (place: string): boolean => {
    const now = at(place)
    if (now?.isFolder) return contents.some((each) => isBelow(place, each.place) && isOfTurns(each.place))
    return now?.hashes.some((hash) => marks.get(place)?.has(hash)) ?? false
  }

  const withSameId = (id: string, ofThing: readonly Move[] = []) =>
    ofThing.flatMap(({ found, left }) => [left, found]).findLast((each) => at(each)?.id === id)
  /** Whether a file is where a turn had moved it, but with words that no turn wrote. Editors save by replacing the file. */
  const isEdited = ({ after, others = new Set(), place }: ComesBack & { place: string; after: number }) =>
    !isOfTurns(place) &&
    !contents.some((each) => each.place === place && each.left === null && each.note >= after) &&
    !Array.from(others).some((id) => {
      const other = withSameId(id, things.get(id))
      return other !== undefined && isAtOrIn(other, place)
    })
  /** Where a moved thing is now. If it was removed and restored, or saved by an editor, it has another identity. */
  const placeOf = (id: string, ofThing: readonly Move[]) => {
    const place = withSameId(id, ofThing)
    const last = lastAt.get(id)
    const now = last && at(last.place)
    if (place !== undefined || !now || things.has(now.id)) return place
    // The file that it replaced there may be back instead.
    const isOwn = ({ found, left, note, place: of, version }: Content) =>
      of === last.place &&
      note >= last.after &&
      [left, ...(note === last.after && version?.found === undefined ? [] : [found])].some(
        (mark) => mark !== null && now.hashes.includes(mark),
      )
    return (now.isFolder ? isOfTurns(last.place) : contents.some(isOwn) || isEdited(last)) ? last.place : undefined
  }
  return new Map(Array.from(things, ([id, ofThing]) => [id, placeOf(id, ofThing)] as const))
}

/** The turns that led to a content, and what was there before each of them. */
type State = { by: readonly Change[]; past: readonly (string | null)[] }
const UNTOUCHED: State = { by: [], past: [] }

/** Returns a check for whether a change is still in effect. `now` holds the marks by which the thing may be known. */
function standingIn(changes: readonly Change[], now: readonly (string | null)[]) {
  const states = new Map<string | null, State>()
  for (const change of changes) {
    const { found, left } = change
    // Content that no turn left is the person's own. Undo never goes back past it.
    const before = states.get(found) ?? UNTOUCHED
    states.set(found, before)
    // A file that the turn changed and then moved onto another one: both are to be restored.
    const replaced = states.get(left)?.by.filter(({ note, stood }) => note === change.note && stood !== change.stood) ?? []
    states.set(left, { by: [...before.by, ...replaced, change], past: [...before.past, found] })
  }
  const mark = now.find((each) => states.has(each))
  const state = mark === undefined ? undefined : states.get(mark)
  return (change: Change): 'stands' | 'already' | 'changed' => {
    if (mark === undefined || !state) return 'changed'
    if (state.by.includes(change)) return 'stands'
    const { found } = change
    return mark === found || states.get(found)?.past.includes(mark) ? 'already' : 'changed'
  }
}
