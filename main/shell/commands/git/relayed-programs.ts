import { lstatSync, type Dirent } from 'node:fs'
import path from 'node:path'
import { runProgramNow } from '@tesselwick/shared/processes/start-program.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { readdirSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdJudged } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from '../../../base/files/own-data.ts'
import { entriesNow, statsAt } from '../../../permissions/places/host-paths.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { currentCall, type NativeReach } from '../../../base/turns/call-context.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { makePipesFolder } from '../../launch/process/pipes.ts'
import { launchNative, type ProgramStart, type StartedProgram } from '../../launch/launch-native.ts'
import { HOOKS, type Repository } from '../../paths/repositories.ts'
import { readSmallFile } from '../../paths/small-file.ts'
import { fromHome, settingsObeyed } from './settings/settings-obeyed.ts'
import type { Setting } from './settings/settings-text.ts'

// git starts programs for a repository: its hooks, its filters, and what `bisect run` names. Agents can change what these do, so they must
// not get git's right to change the repository. git starts a script in their place, which only passes on what to run. A second shell, which
// is held like every program of the agent, runs it.

type Relay = {
  /** The script that runs its arguments as a program. */
  script: string
  /** Settings that put the script in the place of the repository's programs. */
  settings: string[]
  /** What git needs to reach the second shell. */
  reach: Pick<NativeReach, 'readOnly' | 'readWrite'>
  close: () => Promise<void>
}

type From = Pick<ProgramStart, 'cwd' | 'env' | 'signal'> & { repository: Repository; subcommand: string; isNeeded: boolean }

/** Takes the place of all programs that a repository's settings and hooks name; undefined if there are none. */
export async function relayPrograms({ cwd, env, isNeeded, repository, signal, subcommand }: From): Promise<Relay | undefined> {
  const { nativeReach: held } = currentCall()
  const obeyed = settingsObeyed(repository)
  const hooks = hooksOf(repository, obeyed).filter((hook) => mayCall(subcommand, path.basename(hook)))
  const programs = obeyed.filter(({ key, value }) => NAMES_PROGRAM.test(key) && value && !isOfLargeFiles(value, obeyed))
  if (!held || process.platform === 'win32' || (!isNeeded && hooks.length + programs.length === 0)) return undefined
  const { sandbox } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(sandbox, { recursive: true, mode: 0o700 })
  const folder = mkdtempSync(path.join(sandbox, 'git-'))
  const scripts = path.join(folder, 'scripts')
  mkdirSync(path.join(scripts, HOOKS), { recursive: true })
  const shared = makePipesFolder()
  const write = (name: string, text: string) => {
    const file = path.join(scripts, name)
    writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 })
    return file
  }
  const ended = new AbortController()
  const shells: Promise<StartedProgram>[] = []
  const shell = {
    cwd,
    env,
    stdout: 'ignore',
    stderr: 'ignore',
    signal: signal ? AbortSignal.any([signal, ended.signal]) : ended.signal,
  } as const
  /** Starts a second shell, and returns the script that runs its arguments there. */
  const passingOn = (name: string, more?: Promise<Partial<NativeReach>>) => {
    const requests = path.join(shared, name)
    runProgramNow('mkfifo', ['-m', '600', requests])
    // git starts at the same time. If it needs this shell earlier, it waits. What runs here can start git again, whose settings then name the
    // same scripts.
    const start = (wider?: Partial<NativeReach>) =>
      launchNative({
        program: '/bin/sh',
        args: ['-c', RUNNING, requests],
        reach: { ...held, ...wider, leavesNothing: true, readOnly: [...held.readOnly, scripts], readWrite: [...held.readWrite, shared] },
        ...shell,
      })
    shells.push(more ? more.then(start) : start())
    return write(
      name,
      PASSING_ON.replaceAll('REQUESTS', () => shellQuoted(requests)),
    )
  }
  const script = passingOn('run')
  let staging: string | undefined
  for (const hook of hooks) {
    if (isForLargeFiles(hook) && !extendsLargeFiles(obeyed)) {
      write(path.join(HOOKS, path.basename(hook)), `exec git-lfs ${path.basename(hook)} "$@"`)
      continue
    }
    const stages = STAGING_HOOKS.test(path.basename(hook))
    const passed = MESSAGE_HOOKS.test(path.basename(hook)) ? 'MESSAGE="$1" ' : stages ? 'STAGES=1 ' : ''
    if (stages) staging ??= passingOn('stage', inCopy(repository, path.join(folder, 'copy'), held, shell))
    write(path.join(HOOKS, path.basename(hook)), `${passed}exec ${shellQuoted((stages && staging) || script)} ${shellQuoted(hook)} "$@"`)
  }
  const replaced = programs.map(({ key, value }, index) => {
    const { command, given } = commandLineOf(key, value)
    const file = write(`program-${index}`, `exec ${shellQuoted(script)} /bin/sh -c ${shellQuoted(command)} sh "$@"`)
    // Only this one is a program's path. The others are command lines.
    return `${key}=${key.startsWith('gpg.') ? file : [shellQuoted(file), ...given].join(' ')}`
  })
  return {
    script,
    settings: [`core.hooksPath=${path.join(scripts, HOOKS)}`, ...replaced],
    reach: { readOnly: [scripts], readWrite: [shared] },
    async close() {
      ended.abort()
      for (const shell of await Promise.all(shells)) await shell.settle()
      for (const place of [folder, shared]) rmSync(place, { recursive: true, force: true })
    },
  }
}

/**
 * Formatters such as lint-staged keep a stash and patches in the repository while they work. They write to a copy of it, without the objects,
 * and nothing of that reaches git. A program could put a link to something closed there, so the copy is made with the agent's own rights.
 */
async function inCopy(
  { commonDir }: Repository,
  copy: string,
  held: NativeReach,
  shell: Omit<ProgramStart, 'args' | 'program'>,
): Promise<Partial<NativeReach>> {
  if (process.platform !== 'linux') return {}
  const entries = entriesOf(commonDir)
  const kept = entries.flatMap((entry) => (entry.isDirectory() && !COPIED.has(entry.name) ? entry.name : []))
  const copied = entries.flatMap(({ name }) => (kept.includes(name) ? [] : path.join(commonDir, name)))
  for (const name of ['', ...kept]) mkdirSync(path.join(copy, name), { recursive: true })
  const copying = await launchNative({
    program: '/bin/sh',
    args: ['-c', COPYING, copy, ...copied],
    reach: { ...held, leavesNothing: true, readWrite: [...held.readWrite, copy] },
    ...shell,
  })
  await copying.exited
  await copying.settle()
  return { copies: [{ at: commonDir, from: copy, kept }] }
}

function entriesOf(folder: string): Dirent[] {
  try {
    using held = holdJudged(folder)
    return readdirSync(held, { withFileTypes: true })
  } catch {
    return [] // Something else has taken its place.
  }
}

/** What is closed appears as something that nobody may open, and the copy has to be removed later. */
const COPYING = 'cp -a --reflink=auto -- "$@" "$0"; chmod -R u+rwX -- "$0"'
/** All other folders can be large. */
const COPIED = new Set([HOOKS, 'info', 'logs', 'refs', 'reftable', 'worktrees'])

/** git puts quoted values in the place of `%f` and the like, or else adds its arguments at the end. */
function commandLineOf(key: string, value: string): { command: string; given: string[] } {
  const given = [...new Set(value.match(/%[fABLOPSXY]/g))]
  if (given.length === 0) return { command: `${key.startsWith('gpg.') ? shellQuoted(value) : value} "$@"`, given }
  return { command: value.replace(/(["']?)(%[fABLOPSXY])\1/g, (_all, _quote, sign: string) => `"$${given.indexOf(sign) + 1}"`), given }
}

/** The settings whose value git runs while it changes a repository. */
const NAMES_PROGRAM =
  /^(?:filter\.[^]+\.(?:clean|process|smudge)|merge\.[^]+\.driver|diff\.[^]+\.(?:command|textconv)|diff\.external|gpg\.(?:[^]+\.)?program|interactive\.difffilter|trailer\.[^]+\.(?:cmd|command)|core\.alternaterefscommand|hook\.[^]+\.command|gc\.recentobjectshook)$/
// git-lfs keeps its files in the repository, so it needs git's right. It is found only among the computer's own programs.
const isOfLargeFiles = (value: string, obeyed: readonly Setting[]) =>
  /^git-lfs (?:clean|filter-process|smudge)(?: [\w%-]+)*$/.test(value) && !extendsLargeFiles(obeyed)
const extendsLargeFiles = (obeyed: readonly Setting[]) => obeyed.some(({ key }) => /^lfs\.(?:customtransfer|extension)\./.test(key))

/** Whether a hook is as git-lfs itself writes it. */
export function isForLargeFiles(hook: string): boolean {
  if (!lstatSync(inBytes(hook)).isFile()) return false
  const lines = readSmallFile(hook, MOST_HOOK_BYTES).toString('utf8').split('\n')
  const calls = lines.filter((line) => line.trim() && !line.startsWith('#') && !line.startsWith('command -v git-lfs '))
  return calls.length === 1 && calls[0] === `git lfs ${path.basename(hook)} "$@"`
}
const MOST_HOOK_BYTES = 50 * 1024 * 1024

/** Most repositories with hooks only have those for commits, and other commands needn't wait for a second shell. */
function mayCall(subcommand: string, hook: string): boolean {
  if (hook === 'pre-push') return subcommand === 'push'
  return !/commit|applypatch|merge|rebase|rewrite/.test(hook) || COMMITTING.has(subcommand)
}
const COMMITTING = new Set(['am', 'cherry-pick', 'commit', 'merge', 'pull', 'rebase', 'revert'])

/** git gives them a file in the repository to change. */
const MESSAGE_HOOKS = /^(?:applypatch|commit|prepare-commit)-msg$/

/** These often format files and add them again. */
const STAGING_HOOKS = /^pre-(?:merge-)?commit$/

/** The programs that git starts by itself while it works in a repository. */
export function hooksOf({ commonDir, workTree = commonDir }: Repository, obeyed: readonly Setting[]): string[] {
  const chosen = obeyed.findLast(({ key }) => key === 'core.hookspath')?.value
  const folder = chosen === undefined ? path.join(commonDir, HOOKS) : path.resolve(workTree, fromHome(chosen))
  return entriesNow(folder).flatMap(({ name }) => {
    const file = path.join(folder, name)
    const found = /^[a-z\d-]+$/.test(name) ? statsAt(file) : undefined
    return found?.isFile() && (found.mode & 0o111) !== 0 ? file : []
  })
}

/**
 * What git starts. It writes the request as a script, and connects its own input and output to that. Programs that were started before could
 * put links there, so it only writes new files.
 *
 * A hook that adds files gets a copy of the index and a folder for new objects outside the repository. Afterwards git takes these over as it
 * would take them from another repository: it computes the objects' names itself, and refuses paths that no index may contain. It works on a
 * copy of that index, since it also writes to it, and a link in its place could lead to the repository's own. Where the hook has a copy of the
 * repository, the index lies in that: hooks often start tests that make repositories, and git's relative path means another index in these.
 *
 * The hooks are for this repository only. Whatever git is started here runs none.
 */
const PASSING_ON = String.raw`
set -C
quote() { printf "'"; printf %s "$1" | sed "s/'/'\\\\''/g"; printf "' "; }
asked=$(mktemp -d REQUESTS.XXXXXX) || exit 1
mkfifo "$asked/in" "$asked/out" "$asked/err" "$asked/end"
message=$MESSAGE stages=$STAGES
unset MESSAGE STAGES
if [ "$message" ]; then
  cat "$message" >"$asked/message"
  hook=$1
  shift 2
  set -- "$hook" "$asked/message" "$@"
fi
if [ "$stages" ]; then
  objects=$(cd "$(git rev-parse --git-path objects)" && pwd)
  mkdir "$asked/objects"
  if [ -f "$GIT_INDEX_FILE" ]; then cat "$GIT_INDEX_FILE" >"$asked/index"; fi
fi
{
  export -p
  if [ "$GIT_CONFIG_PARAMETERS" ]; then
    printf 'export GIT_CONFIG_PARAMETERS='; quote "$GIT_CONFIG_PARAMETERS 'core.hooksPath=/dev/null'"
    echo
  fi
  printf 'PATH=$OWN_PATH\ncd '; quote "$PWD"
  if [ "$stages" ]; then
    printf '\nexport GIT_OBJECT_DIRECTORY='; quote "$asked/objects"
    printf '\nexport GIT_ALTERNATE_OBJECT_DIRECTORIES='; quote "$objects"
    printf '\nindex='; quote "$asked/index"
    printf '\ncp "$index" "$GIT_INDEX_FILE" 2>/dev/null || GIT_INDEX_FILE=$index'
  fi
  printf '\n(exec '; for word; do quote "$word"; done; echo ')'
  if [ "$stages" ]; then printf 'code=$?\ncp "$GIT_INDEX_FILE" "$index" 2>/dev/null\nexit $code\n'; fi
} >"$asked/script"
exec 3<&0
printf '%s\n' "$asked" >REQUESTS
cat <&3 >"$asked/in" 2>/dev/null &
input=$!
cat "$asked/out" &
output=$!
cat "$asked/err" >&2
wait $output
read -r code <"$asked/end"
kill $input 2>/dev/null
if [ "$message" ]; then cat "$asked/message" >|"$message"; fi
if [ "$stages" ] && [ "$code" = 0 ] && ! cmp -s "$asked/index" "$GIT_INDEX_FILE"; then
  (cd "$asked/objects" && find ?? -type f 2>/dev/null | tr -d /) |
    GIT_ALTERNATE_OBJECT_DIRECTORIES="$asked/objects" git pack-objects -q --stdout | git unpack-objects -q &&
    rm -f "$GIT_INDEX_FILE.hook" && cat "$asked/index" >"$GIT_INDEX_FILE.hook" &&
    tree=$(GIT_INDEX_FILE="$GIT_INDEX_FILE.hook" git write-tree) &&
    { [ "$tree" = "$(git write-tree)" ] || git read-tree --reset "$tree"; } || code=1
  rm -f "$GIT_INDEX_FILE.hook"
fi
rm -rf "$asked"
exit "$code"
`

/** Runs the requests. The pipe stays open between them. */
const RUNNING = `
export OWN_PATH="$PATH"
exec 3<>"$0"
while read -r asked <&3; do
  { /bin/sh "$asked/script" <"$asked/in" >"$asked/out" 2>"$asked/err" 3<&-; echo $? >"$asked/end"; } &
done
`
