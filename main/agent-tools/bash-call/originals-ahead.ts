import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { publisher } from '../../base/publisher.ts'
import { isAtOrIn } from '../../permissions/places/host-paths.ts'
import { forEachCommandName } from '../../shell/commands/path-programs/command-names.ts'
import type { KeepOriginal } from '../../shell/file-system/original-keeping-fs.ts'
import { holdFiles } from './originals/file-holder.ts'
import { shellParser } from './shell-parser.ts'
import type { Watch } from './touches/file-touches.ts'
import { foldersEntered, NAMED_PATHS_CHECKED, pathsNamedIn, placesOf } from './touches/named-paths.ts'
import { wordText } from './word-text.ts'

// Programs of the computer write to the disk past the app. What they may change is read before they run, so that the person can
// have it back: the files that the command names, and those in the folders that it names or works in.

export type OriginalsAhead = {
  /** Hands over what the command changed, once it has ended. `made` are the files that it made. */
  settle: (made: readonly string[]) => Promise<void>
}

type Holding = { keep: KeepOriginal | undefined; mayRead: (hostPath: string) => boolean; sessionId: SessionId }

export async function holdOriginals(
  command: string,
  watch: Watch,
  { keep, mayRead, sessionId }: Holding,
): Promise<OriginalsAhead | undefined> {
  if (!keep) return undefined
  const { folders, named } = await placesOfCommand(command, watch)
  if (!(await mayWrite(command))) {
    // An agent looks around before it writes. What is read in the meantime keeps no later command waiting.
    if (folders.length) void holdFiles(folders).then((changedSince) => changedSince())
    return undefined
  }
  const changedSince = await holdFiles([...named, ...folders])
  // A command can outlive its turn. What has changed by then may be the person's own work, which no later turn may take for its own.
  let isTurnOver = false
  const unfollow = publisher.subscribe('session.done', (ended) => {
    if (ended.sessionId !== sessionId) return
    isTurnOver = true
    unfollow()
    void changedSince()
  })
  return {
    async settle(made) {
      unfollow()
      if (isTurnOver) return
      for (const { bytes, file } of await changedSince()) if (mayRead(file)) await keep(bytes, file)
      // What the turn made itself is never taken for the person's own, whatever is written there later.
      for (const file of made) await keep(undefined, file)
    },
  }
}

/** Outside the work folder, where all is the chat's own. */
async function placesOfCommand(command: string, watch: Watch): Promise<{ folders: string[]; named: string[] }> {
  const entered = await foldersEntered(command, watch)
  const bases = [watch.work, ...entered]
  const named = pathsNamedIn(command).flatMap((word) => placesOf(word, { ...watch, bases }))
  const of = (places: readonly string[]) =>
    [...new Set(places)].filter((place) => !isAtOrIn(watch.work, place)).slice(0, NAMED_PATHS_CHECKED)
  return { folders: of([...entered, ...watch.places]), named: of(named) }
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
