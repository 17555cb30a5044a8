import { readFile } from 'node:fs/promises'
import type { FileTouch } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { isAtOrIn } from '../../permissions/places/host-paths.ts'
import { forEachCommandName } from '../../shell/commands/path-programs/command-names.ts'
import type { KeepOriginal } from '../../shell/file-system/original-keeping-fs.ts'
import { shellParser } from './shell-parser.ts'
import type { Watch } from './touches/file-touches.ts'
import { snapshotPlaces, statsOf, type SeenFile } from './touches/look.ts'
import { foldersEntered, NAMED_PATHS_CHECKED, pathsNamedIn, placesOf } from './touches/named-paths.ts'
import { wordText } from './word-text.ts'

// Programs of the computer write to the disk past the app. What they may change is read before they run, so that the person can
// have it back: the files that the command names, and those in the folders that it names or works in.

const MOST_FILES = 1000
const MOST_BYTES = 32 * 1024 * 1024
const MOST_OF_ONE = 10 * 1024 * 1024

type Held = Map<string, SeenFile & { bytes: Uint8Array }>

export type OriginalsAhead = {
  /** Hands over what the command changed, once it has ended. */
  settle: (touched: readonly FileTouch[]) => Promise<void>
}

export async function holdOriginals(
  command: string,
  watch: Watch,
  keep: KeepOriginal | undefined,
  mayRead: (hostPath: string) => boolean,
): Promise<OriginalsAhead | undefined> {
  if (!keep || !(await mayWrite(command))) return undefined
  const held = await readPlaces(await placesOfCommand(command, watch), mayRead)
  return {
    async settle(touched) {
      for (const [file, { bytes, mtimeMs, size }] of held) {
        const now = await statsOf(file)
        if (now?.mtimeMs !== mtimeMs || now.size !== size) await keep(bytes, file)
      }
      // What the turn made itself is never taken for the person's own, whatever is written there later.
      for (const { change, path } of touched) if (change === 'created') await keep(undefined, path)
    },
  }
}

/** Outside the work folder, where all is the chat's own. */
async function placesOfCommand(command: string, watch: Watch): Promise<string[]> {
  const entered = await foldersEntered(command, watch)
  const bases = [watch.work, ...entered]
  const named = pathsNamedIn(command).flatMap((word) => placesOf(word, { ...watch, bases }))
  const all = [...new Set([...named, ...entered, ...watch.places])].filter((place) => !isAtOrIn(watch.work, place)).toSorted()
  const apart: string[] = []
  for (const place of all) if (!apart.some((folder) => isAtOrIn(folder, place))) apart.push(place)
  return apart.slice(0, NAMED_PATHS_CHECKED)
}

async function readPlaces(places: readonly string[], mayRead: (hostPath: string) => boolean): Promise<Held> {
  const { files } = await snapshotPlaces(places)
  const held: Held = new Map()
  let room = MOST_BYTES
  // The smallest first: those are what people write themselves.
  for (const [file, seen] of Array.from(files).toSorted(([, one], [, other]) => one.size - other.size)) {
    if (held.size === MOST_FILES || seen.size > Math.min(room, MOST_OF_ONE)) break
    const bytes = mayRead(file) ? await readFile(file).catch(() => undefined) : undefined
    if (!bytes) continue
    held.set(file, { ...seen, bytes })
    room -= bytes.length
  }
  return held
}

/** They only look, whatever their arguments. */
const READERS = new Set(
  '[ basename cat cd column comm cut date df diff dirname du echo egrep env false fgrep file free grep head hostname id join less ls md5sum nl od paste pdftotext printenv printf ps pwd readlink realpath rg seq sha256sum stat strings tac tail test tr tree true type uname uniq uptime wc which whoami xxd'.split(
    ' ',
  ),
)
/** They only look, unless they are told to write by one of these. */
const WRITES_BY: Readonly<Record<string, RegExp>> = {
  awk: /(?!)/,
  find: /^-(?:delete|exec|execdir|fls|fprint|fprintf|ok|okdir)/,
  jq: /(?!)/,
  sed: /^(?:-[a-zA-Z]*i|--in-place)|(?:^|[;}/])w\s/,
  sort: /^(?:-[a-zA-Z]*o|--output)/,
}
/** Redirections that write no file. */
const TO_NOWHERE = /&?\d?>{1,2}\s*(?:\/dev\/(?:null|stderr|stdout)\b|&\d)/g

/** Only running it tells which program that is. */
const RUNS_A_VARIABLE = /(?:^|[\n;|&({`]|\b(?:do|else|then)\b)[ \t]*["']?\$(?!\()/

async function mayWrite(command: string): Promise<boolean> {
  if (command.replace(TO_NOWHERE, '').includes('>') || RUNS_A_VARIABLE.test(command)) return true
  const parse = await shellParser()
  let writes = false
  try {
    forEachCommandName(parse(command), (name, { args }) => {
      const option = name === undefined ? undefined : WRITES_BY[name]
      if (option) writes ||= args.some((arg) => option.test(wordText(arg) ?? '-i'))
      else writes ||= name === undefined || !READERS.has(name)
    })
  } catch {
    return true
  }
  return writes
}
