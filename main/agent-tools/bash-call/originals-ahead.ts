import { existsSync } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { openJudged } from '@tesselwick/workspace/lib/files/judged-file.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../../base/capture-exception.ts'
import type { TurnHook } from '../../base/turns/turn-hook.ts'
import { heldBelow, reachOf } from '../../permissions/rules/reach.ts'
import type { Layout } from '../../shell/contracts.ts'
import { type KeepOriginal, MOST_KEPT } from '../../shell/file-system/original-keeping-fs.ts'
import { statsOf } from '../seen-files.ts'
import { endHolding, holdFiles, type HeldFiles } from './originals/file-holder.ts'
import type { Changes } from './originals/held-files.ts'
import { mayWrite } from './may-write.ts'
import { startOfFile } from '../../runtimes/skills/package/start-of-file.ts'
import type { ParsedCommand } from './shell-parser.ts'
import type { Watch } from './touches/file-touches.ts'
import { NAMED_PATHS_CHECKED, pathsNamedIn, placesOf } from './touches/named-paths.ts'
import { namesOfTexts } from './touches/names-of-texts.ts'
import { writtenTargets } from './written-targets.ts'

// Programs write to the disk without the app. So files that a command may change are read before it runs, which lets the person get them
// back. These are the files that the command or one of the chat's own scripts names, and those in the folders that it names or works in.

type OriginalsAhead = {
  /**
   * Call this when the command goes on in the background. The person works on too, so from then on only files that the command names count.
   */
  goesOn: () => void
  /** Whether the command or a script that it starts names a file or folder. */
  isNamed: (place: string) => boolean
  /** Call this once the command has ended. Returns what it has touched, also outside the watched places. */
  touched: () => Promise<Changes['touched']>
  /**
   * Hands over the files that the command has changed. `made` lists files that it seems to have created, which counts only where none were
   * held. Only the first call does anything. If the turn ends before, what the command has done until then is handed over.
   */
  settle: (made: readonly string[]) => Promise<void>
}

type Holding = {
  keep: KeepOriginal | undefined
  layout: Layout
  sessionId: SessionId
  /** Aborted when the call is stopped with its turn. */
  signal: AbortSignal
}

/** What a command overwrites couldn't be kept, so it must not run. The message is for the agent. */
export class NotKeptError extends Error {
  override readonly name = 'NotKeptError'
}

/** What to do before a session's turn ends, for each of its commands that still run. */
const beforeEnds = new Map<SessionId, Set<() => Promise<void>>>()

function beforeTurnEnds(sessionId: SessionId, act: () => Promise<void>): () => void {
  const acts = beforeEnds.get(sessionId) ?? new Set()
  beforeEnds.set(sessionId, acts.add(act))
  return () => {
    acts.delete(act)
    if (!acts.size && beforeEnds.get(sessionId) === acts) beforeEnds.delete(sessionId)
  }
}

/** Lets a reply undo what its commands have done, even if they go on after it. Must come before the hook that saves the turn's originals. */
export const commandsOfTurns: TurnHook = {
  async ends({ sessionId }) {
    const acts = [...(beforeEnds.get(sessionId) ?? [])]
    beforeEnds.delete(sessionId)
    await Promise.all(acts.map((act) => act().catch(captureFor('file-versions'))))
    endHolding()
  },
}

const TOLD_AT_ONCE = 20

/** A stopped turn waits one second for its calls. Programs that have to be killed take longer than that. */
const ENDS_AFTER_STOP_MS = 400

export async function holdOriginals(
  command: ParsedCommand,
  watch: Watch,
  { keep = async () => false, layout, sessionId, signal }: Holding,
): Promise<OriginalsAhead | undefined> {
  const { placesNamed, reached, namedIn, scriptsIn } = placesOfCommand(watch, layout)
  const folders = reached([...watch.entered, ...watch.places])
  if (!mayWrite(command)) {
    // Agents usually look around before they write. Reading the folder now saves a later command the wait.
    if (folders.length) void holdFiles(folders).then((ahead) => ahead.letGo())
    return undefined
  }
  const texts = [command.text, ...(await scriptsIn(command.text))]
  const named = reached(texts.flatMap(namedIn))
  const guessed = reached(texts.flatMap((text) => foldersByVariable(text, watch)))
  const held = [...named, ...folders, ...guessed]
  const closed = held.flatMap((place) => heldBelow(layout.rules, place).map(({ at }) => at))
  const first = await holdFiles(held, { closed })
  let holding = first
  try {
    const { replaced, written } = writtenTargets(command)
    await keepTargets(reached(placesNamed(written)), { keep, watch })
    // Larger ones go to the trash when they are replaced.
    await keepTargets(reached(placesNamed(replaced)), { keep, mostBytes: MOST_KEPT.ofOne, watch })
  } catch (error) {
    await holding.letGo()
    throw error
  }
  const isIn = (places: readonly string[], file: string) => places.some((place) => isAtOrIn(place, file))
  // The rest is the chat's own, or closed to its programs.
  const looked = await holdFiles(
    watch.places.filter((place) => !isIn(held, place)),
    { isLook: true },
  )
  let isLong = false
  const isItsDoing = (file: string) => !isLong || isIn([...named, ...folders], file)
  const isNamed = namesOfTexts(texts)
  /** A file that was moved counts as named by its old name or its new one. Naming the folder around it isn't enough: others may work there. */
  const isNamedAt = (file: string, now = file) => isNamed(now) || isNamed(path.join(path.dirname(now), path.basename(file)))
  const since = watch.startedAt
  const namedThings = named.filter((place) => !folders.includes(place))
  /** What the command names, or what is gone, is kept even if somebody else may have changed it. */
  const isKeptAnyway = (file: string) => isIn(namedThings, file) || !existsSync(file)
  const tell = async ({ changes }: HeldFiles, made: readonly string[], isLate: boolean) => {
    const { changed, made: found, moved, partly } = await changes()
    for (const [index, { content, file, left, mode, now, real = file }] of changed.entries()) {
      // There can be thousands, and the app must answer in between.
      if (index % TOLD_AT_ONCE === 0) await nextTurn()
      const isUnclaimed = isLate || !isItsDoing(file)
      if ((!isUnclaimed || isKeptAnyway(file)) && watch.mayRead(file) && watch.mayRead(real))
        await keep(content, file, { isUnclaimed, isUnsure: !isNamedAt(file, now), left, mode, now, since, was: 'file' })
    }
    if (isLate) return
    const moves = moved.filter(({ from, to }) => isItsDoing(from) && isItsDoing(to))
    const { own = [], unsure = [] } = Object.groupBy(moves, ({ from, to }) => (isNamed(from) || isNamed(to) ? 'own' : 'unsure'))
    if (own.length) await keep(undefined, own[0].to, { moves: own, since, was: 'file' })
    if (unsure.length) await keep(undefined, unsure[0].to, { isUnsure: true, moves: unsure, since, was: 'file' })
    // Mark the turn's own files, so that they never count as the person's, whatever is written there later.
    const elsewhere = made.filter((file) => !isIn(held, file))
    for (const file of new Set([...found.filter(isItsDoing), ...elsewhere]))
      await keep(undefined, file, { isUnsure: !isNamed(file), since, was: 'nothing' })
    for (const folder of partly) await keep(undefined, folder, { was: 'part' })
  }
  const tellFrom = (from: HeldFiles, made: readonly string[] = []) =>
    tell(from, made, isLate).finally(() => {
      unfollow()
      return from.letGo()
    })
  // A command can outlive its turn. Changes from then on may be the person's own, and no later turn may claim them.
  let isLate = false
  let isOver = false
  let told = Promise.resolve()
  const settle = (made: readonly string[]) => {
    if (isOver) return told
    isOver = true
    signal.removeEventListener('abort', stopped)
    return (told = tellFrom(holding, made))
  }
  const unfollow = beforeTurnEnds(sessionId, async () => {
    if (isOver) return told
    const untilNow = holding
    // A server can run for hours. Large files aren't held for so long.
    const fromNow = await holdFiles(held)
    // The command may have ended meanwhile.
    if (isOver) return fromNow.letGo().then(() => told)
    holding = fromNow
    const telling = tellFrom(untilNow)
    isLate = true
    return telling
  })
  const stopped = () => void setTimeout(() => void settle([]).catch(captureFor('file-versions')), ENDS_AFTER_STOP_MS).unref()
  signal.addEventListener('abort', stopped, { once: true })
  return {
    goesOn() {
      isLong = true
      signal.removeEventListener('abort', stopped)
    },
    isNamed,
    async touched() {
      // What the command did before its turn ended comes last, since it is known best.
      const found = await Promise.all(Array.from(new Set([looked, holding, first]), (each) => each.changes()))
      return new Map(found.flatMap(({ touched }) => Array.from(touched)))
    },
    settle,
  }
}

/** Puts copies of the files that a command overwrites on the disk. Afterwards, the disk may be full. */
async function keepTargets(
  files: readonly string[],
  { keep, mostBytes = Infinity, watch }: { keep: KeepOriginal; mostBytes?: number; watch: Watch },
): Promise<void> {
  const refuseUnread = (real: string) => {
    if (!watch.mayRead(real)) throw new Error('The chat may not read it')
  }
  for (const file of files) {
    const stats = await statsOf(file)
    if (!stats?.isFile() || stats.size > mostBytes || !watch.mayRead(file)) continue
    // If the command can't read it either, it says so itself.
    await using opened = await openJudged(file, { judge: refuseUnread }).catch(() => undefined)
    if (!opened) continue
    try {
      const content = stats.size > MOST_KEPT.ofOne ? { file: opened.at } : await opened.handle.readFile()
      await keep(content, file, { mode: stats.mode, mustKeep: true, was: 'file' })
    } catch (error) {
      const reason = isDiskFull(error) ? 'the disk has too little room' : messageOf(error)
      throw new NotKeptError(
        `Nothing ran: the command overwrites “${path.basename(file)}”, and what it holds now can't be kept for the user to get back, since ${reason}. Tell the user, and write to a new file, or rename the old one first.`,
        { cause: error },
      )
    }
  }
}

/** How many of the chat's own files are read as scripts that the command may start, and how much of each. */
const MOST_SCRIPTS = 10
const SCRIPT_BYTES = 64 * 1024

function placesOfCommand(watch: Watch, { folders, rules }: Layout) {
  const bases = [watch.work, ...watch.entered]
  const isOwn = (place: string) => isAtOrIn(watch.work, place)
  const placesNamed = (words: readonly string[]) => words.flatMap((word) => placesOf(word, { ...watch, bases }))
  const namedIn = (text: string) => placesNamed(pathsNamedIn(text).map((word) => word.replace(FROM_PATTERN, '')))
  const mayChange = (place: string) => reachOf(rules, place, 'write').level === 'allow'
  const open = folders.map(({ hostRoot }) => hostRoot).filter(mayChange)
  return {
    namedIn,
    placesNamed,
    /**
     * Returns the places that the command could change outside the work folder, where everything is the chat's own. Folders that are closed
     * to the chat are skipped, because looking at them could make a Mac ask the person.
     */
    reached: (places: readonly string[]): string[] =>
      new Set(places)
        .values()
        .filter((place) => !isOwn(place))
        .flatMap((place) => (mayChange(place) ? [place] : open.filter((folder) => isAtOrIn(place, folder))))
        .take(NAMED_PATHS_CHECKED)
        .toArray(),
    /** Reads the chat's own scripts that a command names. */
    scriptsIn: (text: string): Promise<string[]> => {
      const files = [...new Set(namedIn(text))].filter(isOwn).slice(0, MOST_SCRIPTS)
      return Promise.all(files.map((file) => startOfFile(file, SCRIPT_BYTES).catch(() => '')))
    },
  }
}

/** Cuts a pattern such as `tour/*.txt` or `tour/$name` down to its folder. */
const FROM_PATTERN = /(?<=\/)[^/]*[*?[{$].*$/s

/** How programs look up the home folder. */
const ASKS_HOME = /\b(?:expanduser|home|homedir)\(/

/** Programs also build paths from environment variables. */
function foldersByVariable(text: string, { home, variables }: Watch): string[] {
  const named = Object.entries(variables).filter(([name]) => new RegExp(`\\b${name}\\b`).test(text))
  return [...named.map(([, folder]) => folder), ...(ASKS_HOME.test(text) ? [home] : [])]
}
