import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import type { Layout } from '../../shell/contracts.ts'
import type { KeepOriginal } from '../../shell/file-system/original-keeping-fs.ts'
import { holdFiles } from './originals/file-holder.ts'
import { mayWrite } from './may-write.ts'
import { startOfFile } from '../../runtimes/skills/package/start-of-file.ts'
import type { Watch } from './touches/file-touches.ts'
import { foldersEntered, NAMED_PATHS_CHECKED, pathsNamedIn, placesOf } from './touches/named-paths.ts'

// Programs of the computer write to the disk past the app. What they may change is read before they run, so that the person can
// have it back: the files that the command names, be it in a script of the chat's own, and those in the folders that it names or
// works in.

type OriginalsAhead = {
  /** The command goes on in the background, and so does the person: what it might reach, but does not name, no longer counts. */
  goesOn: () => void
  /** Hands over what the command has changed. `made` are the files that it made. Only the first time does anything. */
  settle: (made: readonly string[]) => Promise<void>
}

type Holding = {
  keep: KeepOriginal | undefined
  layout: Pick<Layout, 'folders' | 'rules'>
  sessionId: SessionId
  /** Of the call, which is stopped with its turn. */
  signal: AbortSignal
}

/** A stopped turn waits a second for its calls, and programs take longer that have to be ended by force. */
const ENDS_AFTER_STOP_MS = 400

export async function holdOriginals(
  command: string,
  watch: Watch,
  { keep, layout, sessionId, signal }: Holding,
): Promise<OriginalsAhead | undefined> {
  if (!keep) return undefined
  const { entered, reached, namedIn, scriptsIn } = await placesOfCommand(command, watch, layout)
  const folders = reached([...entered, ...watch.places])
  if (!(await mayWrite(command))) {
    // An agent looks around before it writes. What is read in the meantime keeps no later command waiting.
    if (folders.length) void holdFiles(folders).then((changedSince) => changedSince(true))
    return undefined
  }
  const texts = [command, ...(await scriptsIn(command))]
  const named = reached(texts.flatMap(namedIn))
  const guessed = reached(texts.flatMap((text) => foldersByVariable(text, watch)))
  const changedSince = await holdFiles([...named, ...folders, ...guessed])
  let isLong = false
  const isItsDoing = (file: string) => !isLong || [...named, ...folders].some((place) => isAtOrIn(place, file))
  let isOver = false
  const end = () => {
    isOver = true
    unfollow()
    signal.removeEventListener('abort', stopped)
    return changedSince()
  }
  // A command can outlive its turn. What has changed by then may be the person's own work, which no later turn may take for its own.
  const unfollow = publisher.subscribe('session.done', (ended) => {
    if (ended.sessionId === sessionId) void end()
  })
  const settle = async (made: readonly string[]) => {
    if (isOver) return
    const { changed, made: found, moved, partly } = await end()
    for (const { bytes, file, mode, real = file } of changed)
      if (isItsDoing(file) && watch.mayRead(file) && watch.mayRead(real)) await keep(bytes, file, { mode, was: 'file' })
    const moves = moved.filter(({ from, to }) => isItsDoing(from) && isItsDoing(to))
    if (moves.length) await keep(undefined, moves[0].to, { moves, was: 'file' })
    // What the turn made itself is never taken for the person's own, whatever is written there later.
    for (const file of new Set([...found.filter(isItsDoing), ...made])) await keep(undefined, file, { was: 'nothing' })
    for (const folder of partly) await keep(undefined, folder, { was: 'part' })
  }
  const stopped = () => void setTimeout(() => void settle([]).catch(captureFor('file-versions')), ENDS_AFTER_STOP_MS).unref()
  signal.addEventListener('abort', stopped, { once: true })
  return {
    goesOn() {
      isLong = true
      signal.removeEventListener('abort', stopped)
    },
    settle,
  }
}

/** So many files of the chat's own are taken for scripts that the command starts, and so much of each is read. */
const MOST_SCRIPTS = 10
const SCRIPT_BYTES = 64 * 1024

async function placesOfCommand(command: string, watch: Watch, { folders, rules }: Holding['layout']) {
  const entered = await foldersEntered(command, watch)
  const bases = [watch.work, ...entered]
  const isOwn = (place: string) => isAtOrIn(watch.work, place)
  const namedIn = (text: string) => pathsNamedIn(text).flatMap((word) => placesOf(word.replace(FROM_PATTERN, ''), { ...watch, bases }))
  const mayChange = (place: string) => reachOf(rules, place, 'write').level === 'allow'
  const open = folders.map(({ hostRoot }) => hostRoot).filter(mayChange)
  return {
    entered,
    namedIn,
    /**
     * What of some places the command could change, outside the work folder, where all is the chat's own. In what is closed to the
     * chat a Mac would ask the person about a look.
     */
    reached: (places: readonly string[]): string[] =>
      new Set(places)
        .values()
        .filter((place) => !isOwn(place))
        .flatMap((place) => (mayChange(place) ? [place] : open.filter((folder) => isAtOrIn(place, folder))))
        .take(NAMED_PATHS_CHECKED)
        .toArray(),
    /** The texts of the chat's own scripts that a command names. */
    scriptsIn: (text: string): Promise<string[]> => {
      const files = [...new Set(namedIn(text))].filter(isOwn).slice(0, MOST_SCRIPTS)
      return Promise.all(files.map((file) => startOfFile(file, SCRIPT_BYTES).catch(() => '')))
    },
  }
}

/** Of `tour/*.txt` and `tour/$name`, the folder is left. */
const FROM_PATTERN = /(?<=\/)[^/]*[*?[{$].*$/s

/** What programs ask for the home folder. */
const ASKS_HOME = /\b(?:expanduser|home|homedir)\(/

/** Programs put paths together from what their environment says. */
function foldersByVariable(text: string, { home, variables }: Watch): string[] {
  const named = Object.entries(variables).filter(([name]) => new RegExp(`\\b${name}\\b`).test(text))
  return [...named.map(([, folder]) => folder), ...(ASKS_HOME.test(text) ? [home] : [])]
}
