import { existsSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { spawnSync } from 'node:child_process'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import type { Layout } from '../../contracts.ts'
import { launchNative, type ProgramStart } from '../../launch/launch-native.ts'
import { HOOKS, type Repository } from '../../paths/repositories.ts'
import { pathInSandbox } from '../../paths/sandbox-paths.ts'
import { settingsIn } from './settings/settings-text.ts'

// git starts programs for a repository: its hooks, its filters, and what `bisect run` names. Agents can change what these do, so they must
// not get git's right to change the repository. git starts a script in their place, which only passes on what to run. A second shell, which
// is held like every program of the agent, runs it.

type Relay = {
  /** The script that runs its arguments as a program. */
  script: string
  /** Settings that put the script in the place of the repository's programs. */
  settings: string[]
  /** The folder with the scripts. git must be able to read it. */
  folder: string
  close: () => Promise<void>
}

type From = Pick<ProgramStart, 'cwd' | 'env' | 'signal'> & { layout: Layout; repository: Repository; settings: string; isNeeded: boolean }

/** Takes the place of all programs that a repository's settings and hooks name; undefined if there are none. */
export async function relayPrograms({ cwd, env, isNeeded, layout, repository, settings, signal }: From): Promise<Relay | undefined> {
  const hooks = hooksOf(repository, settings)
  const programs = settingsIn(settings).filter(({ key, value }) => NAMES_PROGRAM.test(key) && value && !OF_LARGE_FILES.test(value))
  if (process.platform === 'win32' || (!isNeeded && hooks.length + programs.length === 0)) return undefined
  const { sandbox } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(sandbox, { recursive: true, mode: 0o700 })
  const folder = mkdtempSync(path.join(sandbox, 'git-'))
  const shared = mkdtempSync(path.join(layout.ownTemp ?? layout.temp[0]?.hostRoot ?? layout.chat.hostRoot, 'git-'))
  const script = path.join(folder, 'run')
  const write = (name: string, text: string) => writeFileSync(path.join(folder, name), `#!/bin/sh\n${text}`, { mode: 0o755 })
  const requests = quoted(pathInSandbox(path.join(shared, 'requests')))
  write(
    'run',
    PASSING_ON.replaceAll('REQUESTS', () => requests),
  )
  mkdirSync(path.join(folder, HOOKS))
  for (const hook of hooks) {
    const passed = MESSAGE_HOOKS.test(path.basename(hook)) ? 'MESSAGE="$1" ' : ''
    write(path.join(HOOKS, path.basename(hook)), `${passed}exec ${quoted(script)} ${quoted(hook)} "$@"\n`)
  }
  spawnSync('mkfifo', ['-m', '600', path.join(shared, 'requests')])
  const ended = new AbortController()
  const server = await launchNative({
    program: '/bin/sh',
    args: ['-c', RUNNING.replaceAll('REQUESTS', () => requests)],
    cwd,
    env,
    stdout: 'ignore',
    stderr: 'ignore',
    signal: signal ? AbortSignal.any([signal, ended.signal]) : ended.signal,
  })
  return {
    script,
    folder,
    settings: [`core.hooksPath=${path.join(folder, HOOKS)}`, ...programs.map(({ key, value }) => `${key}=${quoted(script)} ${value}`)],
    async close() {
      ended.abort()
      await server.settle()
      for (const place of [folder, shared]) rmSync(place, { recursive: true, force: true })
    },
  }
}

/** The settings whose value git runs while it changes a repository. */
const NAMES_PROGRAM =
  /^(?:filter\.[^]+\.(?:clean|process|smudge)|merge\.[^]+\.driver|diff\.[^]+\.(?:command|textconv)|diff\.external|gpg\.(?:[^]+\.)?program|interactive\.difffilter|trailer\.[^]+\.(?:cmd|command)|core\.alternaterefscommand|hook\.[^]+\.command|gc\.recentobjectshook)$/
/** Keeps its files in the repository, so it needs git's right. It is found only among the computer's own programs. */
const OF_LARGE_FILES = /^git-lfs (?:clean|filter-process|smudge)(?: [\w%-]+)*$/
/** git gives them a file in the repository to change. */
const MESSAGE_HOOKS = /^(?:applypatch|commit|prepare-commit)-msg$/

/** The programs that git starts by itself while it works in a repository. */
export function hooksOf({ commonDir, workTree = commonDir }: Repository, settings: string): string[] {
  const chosen = settingsIn(settings).findLast(({ key }) => key === 'core.hookspath')?.value
  const folder = chosen === undefined ? path.join(commonDir, HOOKS) : path.resolve(workTree, chosen)
  if (!existsSync(folder)) return []
  return readdirSync(folder).flatMap((name) => {
    const file = path.join(folder, name)
    const isRun = /^[a-z\d-]+$/.test(name) && (lstatSync(file).mode & 0o111) !== 0
    return isRun ? file : []
  })
}

const quoted = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`

/** What git starts. It writes the request as a script, and connects its own input and output to that. */
const PASSING_ON = String.raw`
quote() { printf "'"; printf %s "$1" | sed "s/'/'\\\\''/g"; printf "' "; }
asked=$(mktemp -d REQUESTS.XXXXXX) || exit 1
mkfifo "$asked/in" "$asked/out" "$asked/err" "$asked/end"
message=$MESSAGE
unset MESSAGE
if [ "$message" ]; then
  cp "$message" "$asked/message"
  hook=$1
  shift 2
  set -- "$hook" "$asked/message" "$@"
fi
{
  export -p
  printf 'PATH=$OWN_PATH\ncd '; quote "$PWD"
  printf '\nexec '; for word; do quote "$word"; done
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
if [ "$message" ]; then cat "$asked/message" >"$message"; fi
rm -rf "$asked"
exit "$code"
`

/** Runs the requests. The pipe stays open between them. */
const RUNNING = `
export OWN_PATH="$PATH"
exec 3<>REQUESTS
while read -r asked <&3; do
  { /bin/sh "$asked/script" <"$asked/in" >"$asked/out" 2>"$asked/err" 3<&-; echo $? >"$asked/end"; } &
done
`
