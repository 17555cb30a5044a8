import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { currentCall, withinCall, type NativeReach } from '../../../base/turns/call-context.ts'
import { runProgram } from '../../../base/run-program.ts'
import { statsAt } from '../../../permissions/places/host-paths.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import { gitSubprocessEnv } from '../../environment/git-isolation.ts'
import type { Layout, ShellCommandResult } from '../../contracts.ts'
import { definedOnly } from '../../launch/launch-native.ts'
import { inheritedEnv } from '../../launch/inherited-env.ts'
import { HOOKS } from '../../paths/repositories.ts'
import { isBlockedConfigKey } from './unsafe-args.ts'

type Run = { layout: Layout; program: string; run: () => Promise<ShellCommandResult>; signal?: AbortSignal | undefined }

/**
 * Runs git with access to change repositories, which are closed to all other programs. Some repositories keep their hooks among their own
 * files, where an agent can have written them. So everything that the run starts ends with it, and new settings that name programs are
 * removed afterwards.
 */
export async function changeRepositories({ layout, program, run, signal }: Run): Promise<ShellCommandResult> {
  const { nativeReach: reach } = currentCall()
  const { rules } = layout
  const isOpenAround = (place: string) => reachOf(rules, path.dirname(place), 'write').level === 'allow'
  const places = rules.rules.flatMap(({ keeps, path: place }) => (keeps === 'repository' && path.basename(place) !== HOOKS ? place : []))
  const opened = places.filter(isOpenAround)
  if (!reach || opened.length === 0) return run()
  const folders = opened.flatMap(gitFoldersIn)
  const hooks = folders.map((folder) => path.join(folder, HOOKS))
  // The sandbox can only protect folders that exist.
  for (const folder of hooks) mkdirSync(folder, { recursive: true })
  const settings = [...opened.filter((place) => path.basename(place) === 'config'), ...folders.flatMap(settingsIn)]
  const before = new Map(settings.map((file) => [file, textOf(file)]))
  const unlocked = folders.map((folder) => path.join(folder, 'index.lock')).filter((lock) => !existsSync(lock))
  const widened: NativeReach = {
    ...reach,
    leavesNothing: true,
    readOnly: [...reach.readOnly, ...hooks],
    readWrite: [...reach.readWrite, ...opened],
  }
  const result = await withinCall({ nativeReach: widened }, run)
  // If git was killed, its lock file is left over. Nothing else that the agent can run could remove it.
  if (signal?.aborted) for (const lock of unlocked) rmSync(lock, { force: true })
  const taken = await Promise.all([...before].map(([file, text]) => takeOut({ before: text, file, program })))
  const keys = [...new Set(taken.flat())]
  if (keys.length === 0) return result
  const note = `git: ${keys.join(', ')}: put back as it was before this command, since something that git ran here changed what it starts.\n`
  return { ...result, stderr: `${result.stderr}${note}` }
}

/** The git folders of a repository and of its submodules, whose names can contain slashes. */
function gitFoldersIn(folder: string): string[] {
  if (!statsAt(folder)?.isDirectory() || !existsSync(path.join(folder, 'HEAD'))) return []
  const modules = path.join(folder, 'modules')
  const inside = (around: string): string[] =>
    namesIn(around).flatMap((name) => {
      const own = gitFoldersIn(path.join(around, name))
      return own.length > 0 ? own : inside(path.join(around, name))
    })
  return [folder, ...inside(modules)]
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []))
  } catch {
    // Most repositories have no submodules.
    return []
  }
}

/** The files that tell git what to do. Without a valid `HEAD`, git ignores the folder and looks for a repository around it. */
const OBEYED = ['config', 'config.worktree', 'commondir', 'HEAD'] as const
const settingsIn = (folder: string) => OBEYED.map((name) => path.join(folder, name))

function textOf(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    // Two of these files are missing in most repositories.
    return undefined
  }
}

type Changed = { before: string | undefined; file: string; program: string }

/** Returns the names of the settings that were removed from a file. */
async function takeOut({ before, file, program }: Changed): Promise<string[]> {
  const after = textOf(file)
  const name = path.basename(file)
  // The submodule may have been removed as a whole.
  if (after === before || !existsSync(path.dirname(file))) return []
  // This file makes git look for its settings elsewhere.
  if (before === undefined && name === 'commondir') {
    rmSync(file, { force: true })
    return [name]
  }
  if (before !== undefined && (after === undefined || (name === 'HEAD' && !/^(?:ref: refs\/|[\da-f]{40})/.test(after)))) {
    writeFileSync(file, before)
    return [name]
  }
  return after === undefined || !name.startsWith('config') ? [] : takeOutKeys({ before, file, program })
}

const CONFIG_TIMEOUT_MS = 10_000

async function takeOutKeys({ before = '', file, program }: Changed): Promise<string[]> {
  const env = definedOnly({ ...inheritedEnv(), ...gitSubprocessEnv() })
  const git = (args: readonly string[], input?: string) =>
    runProgram(program, ['config', ...args], { cwd: '/', env, timeoutMs: CONFIG_TIMEOUT_MS, ...(input !== undefined && { input }) })
  const entriesOf = ({ stdout }: { stdout: string }) => stdout.split('\0').filter(Boolean)
  const known = new Set(entriesOf(await git(['--file', '-', '--null', '--list'], before)))
  const came = entriesOf(await git(['--file', file, '--null', '--list'])).filter((entry) => !known.has(entry))
  const taken: string[] = []
  for (const entry of came) {
    const [key = '', ...value] = entry.split('\n')
    if (!isBlockedConfigKey(key)) continue
    const { code } = await git(['--file', file, '--unset-all', ...(value.length > 0 ? ['--fixed-value', key, value.join('\n')] : [key])])
    // An older git doesn't know the option, so restore the whole file.
    if (code !== 0) writeFileSync(file, before)
    taken.push(key)
  }
  return taken
}
