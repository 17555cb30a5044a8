import type { Stats } from 'node:fs'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../base/capture-exception.ts'
import { followMoves, hasMoved } from '../base/files/moves.ts'
import { followPersonsFiles, type PersonsFile } from '../base/files/persons-files.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { isKeptAside } from '../files/renamed-places.ts'
import { agentsMayWrite } from '../permissions/places/agents-places.ts'
import { type Change, changesIn, noteChange, placesOf } from '../shell/changes/journal.ts'
import { recordsOf } from '../shell/processes/background/registry.ts'
import { isAsLeft, type Left, notedVersions, type StepBack } from './noted-versions.ts'
import { inOrder } from './places/in-order.ts'
import { foldersAround, realPathOfEntry } from './places/on-disk.ts'
import { placesFor } from './read-by-rules.ts'
import { keepText, keepTextsLeft } from './turn-end/texts-left.ts'
import { keepRemoved } from './turn-end/trash-removed.ts'
import { stepsBack } from './turn-end/steps-back.ts'

/** What a turn has changed, as far as its journal has been read. */
export type TurnChanges = OfSession & {
  journal: string
  /** The part of the journal that has been read, in bytes. */
  from: number
  end: number
  /** Up to where it has been saved to the reply. */
  saved: number
  changes: Change[]
  /** How many of these had been read when the calls last ended. */
  settled: number
  /** The files in the chat's own folder that earlier replies have handed over. */
  handedOver: ReadonlySet<string>
  /** Whether what the chat does at a place is nobody's concern. */
  isOwn: (place: string) => boolean
  /** Whether the chat might write to a place when the turn began. */
  wasOpen: (place: string) => boolean
  /** Whether the turn might write to a place at any time, even if the person has closed it since. Apps' servers also write where only they may. */
  mightWrite: (place: string) => boolean
  /** Whether the reply tells of what happened to something. Not of what apps' servers do in folders that are open to them alone. */
  isShown: (step: StepBack) => boolean
  /** The turn's reply, once it has ended. */
  reply?: MessageId
  isDone?: boolean
  stop: () => void
  /** Calls whose programs have become servers by then. What these change is the doing of whoever uses them. */
  servers: ReadonlySet<string>
  ofServers: Change[]
}

const followed = new Map<string, TurnChanges>()

/** Follows a turn's journal from a byte on. */
export async function followChanges({ chatId, sessionId }: OfSession, journal: string, from = 0): Promise<TurnChanges> {
  const given = (await notedVersions(chatId)).flatMap(({ files, shown = [] }) => [...files.map(({ hostPath }) => hostPath), ...shown])
  const handedOver = new Set(given.map(realPathOfEntry))
  const checks = await checksFor({ chatId, sessionId }, handedOver)
  const turn: TurnChanges = {
    chatId,
    sessionId,
    journal,
    from,
    end: from,
    saved: from,
    changes: [],
    settled: 0,
    handedOver,
    ...checks,
    servers: new Set(),
    ofServers: [],
    stop: () => {},
  }
  const stops = [
    followPersonsFiles((file) => void noteOthers(turn, file, Date.now()).catch(captureFor('file-versions'))),
    followMoves({
      after: ({ by, from, kind, to }, isUndone) => {
        if (by === 'person' && kind === 'moved' && !isUndone) noteChange(journal, 'others', { renamed: from, to })
      },
    }),
  ]
  turn.stop = () => stops.forEach((stop) => stop())
  followed.set(journal, turn)
  return turn
}
/** Those whose turns or programs can still change something. */
export const followedTurns = (): TurnChanges[] => Array.from(followed.values()).filter(({ isDone }) => !isDone)

/** Other turns that ran at the same time may still need to know what this one has found in their files. */
export function unfollow(turn: TurnChanges): void {
  turn.isDone = true
  turn.stop()
  if (!followedTurns().length) followed.clear()
}

/** The original with exactly what a turn has left in a file, if another turn was the next to write there. */
export async function foundNext({ id, size, written }: Left): Promise<string | undefined> {
  for (const turn of followed.values()) {
    await readOn(turn)
    for (const change of turn.changes)
      if ('original' in change && change.original.id === id && change.original.size === size && change.original.written === written)
        return change.original.copy
  }
  return undefined
}

/** What agents have replaced in a file that is written to by several, with when they did. */
export async function replacedAt(place: string): Promise<{ call: string; copy: string; until: number }[]> {
  const replaced = []
  for (const turn of followed.values()) {
    await readOn(turn)
    for (const change of turn.changes)
      if ('original' in change && change.original.copy !== undefined && ('changed' in change ? change.changed : change.removed) === place)
        replaced.push({ call: change.call, copy: change.original.copy, until: change.time })
  }
  return replaced
}

/** How a program has left a file is only looked up once it is quiet. The person can have saved there before. */
const noteOthers = (turn: TurnChanges, { at: file, saved }: PersonsFile, since: number): Promise<void> =>
  inTurn(`others ${turn.journal}`, async () => {
    const place = realPathOfEntry(file)
    await readOn(turn)
    // Going through all of thousands would hold up the app at each save.
    const around = new Set(foldersAround(place))
    if (!turn.changes.some((change) => ('renamed' in change ? [change.to] : placesOf(change)).some((each) => around.has(each)))) return
    const step = (await stepsBack(turn.changes)).find(({ at, to, was }) => at === place && (to === undefined || was?.size !== undefined))
    if (!step) return
    if (saved?.had && saved.was) await noteReplaced(turn, place, { had: saved.had, was: saved.was })
    noteChange(turn.journal, 'others', { others: place, since })
  })

/** What the person's save has replaced is what the turn had left, unless others had saved there before. */
async function noteReplaced({ changes, journal }: TurnChanges, place: string, { had, was }: { had: Uint8Array; was: Stats }) {
  const idOf = (change: Change) => ('original' in change ? change.original.id : 'id' in change ? change.id : undefined)
  // The time of its creation, which is part of an id, is only known in part. By now the turn may have replaced what the person has saved.
  const isIt = (change: Change) => idOf(change)?.split(/[@:]/).includes(String(was.ino))
  const last = changes.findLast((change) => ('others' in change ? change.others === place : placeLeft(change) === place && isIt(change)))
  const id = last && idOf(last)
  if (!last || id === undefined) return
  const now = { id, size: was.size, written: was.mtimeMs }
  if (!('left' in last)) noteChange(journal, 'others', { left: place, ...now })
  else if (!isAsLeft(last, now)) return
  await keepText(journal, 'left' in last ? last : now, had)
}
const placeLeft = (change: Change) =>
  'left' in change ? change.left : 'changed' in change ? change.changed : 'moved' in change ? change.to : undefined

/** Takes in what has been noted since. */
const readOn = (turn: TurnChanges): Promise<void> =>
  inTurn(`changes ${turn.journal}`, async () => {
    const { changes, end } = await changesIn(turn.journal, turn.end)
    for (const change of changes) (turn.servers.has(change.call) ? turn.ofServers : turn.changes).push(change)
    turn.end = end
  })

/**
 * Called when commands have ended: tells the app what they have moved, and puts what they have removed where it can come back from. While one
 * of them goes on in the background, it may still be removing a folder, which is to be one thing in the trash.
 */
export async function settleChanges(turn: TurnChanges, { isLast = false } = {}): Promise<void> {
  // What the person has saved is still being noted.
  await inTurn(`others ${turn.journal}`, () => readOn(turn))
  if (!turn.changes.length) return
  // The person may have opened a folder to the chat since.
  Object.assign(turn, await checksFor(turn, turn.handedOver, turn.wasOpen))
  const steps = await stepsBack(turn.changes.slice(turn.settled))
  turn.settled = turn.changes.length
  // `sed -i.bak` moves a file aside and saves a new one in its place, where people go on with it.
  const anew = new Set(steps.flatMap(({ at, isFolder, to }) => (to === undefined && !isFolder ? [at] : [])))
  const moved = steps.flatMap(({ at, isRemoved, to }) =>
    at === undefined || to === undefined || at === to || isRemoved || (anew.has(to) && isKeptAside(at, to)) ? [] : [{ from: to, to: at }],
  )
  for (const move of inOrder(moved)) await hasMoved({ ...move, kind: 'moved', by: 'agent' })
  await keepTextsLeft(turn, steps.filter(turn.isShown))
  if (!isLast && recordsOf(turn.sessionId).some(({ status }) => status === 'running')) return
  await keepRemoved(turn)
  await readOn(turn)
}

const IN_REPOSITORY = /[\\/]\.git(?:[\\/].*)?$/

type Checks = Pick<TurnChanges, 'isOwn' | 'isShown' | 'mightWrite' | 'wasOpen'>

async function checksFor(of: OfSession, handedOver: ReadonlySet<string>, openBefore?: Checks['wasOpen']): Promise<Checks> {
  const places = await placesFor(of)
  const wasOpen = openBefore ?? places.mayWrite
  const mightWrite = (place: string) => wasOpen(place) || places.mayWrite(place) || agentsMayWrite(place)
  const isOwn = (place: string) => places.isOwn(place) && !handedOver.has(place)
  const isShown = ({ at, isRemoved, to }: StepBack) => {
    const [now, found] = [isRemoved ? undefined : at, to]
    // What git keeps is closed to agents, but not to their git.
    if (!mightWrite((now ?? found ?? '').replace(IN_REPOSITORY, ''))) return false
    // What was only ever in the chat's own folder doesn't count, but what the chat takes out of there does.
    return (found !== undefined && !isOwn(found)) || (now !== undefined && !isOwn(now))
  }
  return { isOwn, isShown, mightWrite, wasOpen }
}
