import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import { appPath } from '@tesselwick/shared/processes/start-program.ts'
import { shellQuoted } from '@tesselwick/shared/shell-quoted.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { statsAt } from '../../../permissions/places/host-paths.ts'
import { protectFromNow, reachOf } from '../../../permissions/rules/reach.ts'
import type { Layout, ShellCommandResult } from '../../contracts.ts'
import { gitSubprocessEnv } from '../../environment/git-isolation.ts'
import { programSearchPath } from '../../launch/command-context.ts'
import { gitlinksOf } from '../../paths/gitlinks.ts'
import { gitControlFilesAt, repositoryAt, type Repository } from '../../paths/repositories.ts'
import { noteMade } from '../../paths/repositories-made.ts'
import { nativeSandboxOff } from '../../sandbox/wrap.ts'
import { changeRepositories, isProtected, mayChange } from './change-repositories.ts'
import { isAddress, valueOf, type GitLine } from './command-line.ts'
import { cutSettings, keepSubmoduleSettings, unsafeInside, type Unsafe } from './embedded-repositories.ts'
import { relayPrograms } from './relayed-programs.ts'
import { isAllowedSetting } from './settings/allowed-settings.ts'
import { judgingWorktrees } from './settings/judge-worktrees.ts'
import { GitFailure, settingsChange } from './settings/setting-commands.ts'
import { changeSettingsFile, readSettingsFile } from './settings/settings-file.ts'
import { settingsObeyed } from './settings/settings-obeyed.ts'
import { settingsOnTheWay } from './settings/settings-on-the-way.ts'
import { settingsIn } from './settings/settings-text.ts'

export type GitStart = (
  args: readonly string[],
  options?: {
    /** Settings for this run. */
    forRun?: readonly string[]
    input?: string
    /** Whether to wait for the end before the next stage of a pipeline starts. */
    isAlone?: boolean
    variables?: Record<string, string | undefined>
  },
) => Promise<ShellCommandResult>

type Work = {
  env: Record<string, string | undefined>
  layout: Layout
  line: GitLine
  repository: Repository
  start: GitStart
  signal?: AbortSignal
}

/** Changes a repository or its settings for an agent that may change the files beside it. */
export async function workInRepository(work: Work): Promise<ShellCommandResult> {
  const { layout, line, repository, start } = work
  try {
    if (line.kind === 'settings') return await changeSettings(work)
    // git itself would wait for ever for settings that are a pipe.
    const settings = readSettingsFile(path.join(repository.commonDir, 'config'))
    // If any program of the agent can change the repository, git needs no right for it.
    const isHeld = currentCall().nativeReach && nativeSandboxOff() === undefined
    if (!isHeld || !isProtected(layout.rules, repository)) return await start([...line.before, line.subcommand, ...line.rest])
    return await changeProtected(work, settings)
  } catch (error) {
    if (error instanceof GitFailure) return { exitCode: error.exitCode, stdout: '', stderr: error.message && `${error.message}\n` }
    const code = codeOf(error)
    if (code === undefined && !(error instanceof Error && error.message.startsWith('bad config'))) throw error
    const why = code === 'EEXIST' ? 'another git is changing them; try again' : (error as Error).message
    return { exitCode: 255, stdout: '', stderr: `git: the repository's settings can't be used: ${why}\n` }
  }
}

async function changeSettings(work: Work): Promise<ShellCommandResult> {
  const { line, repository } = work
  const { change, fetches, file, moved, stdout = '' } = settingsChange(line, repository)
  changeSettingsFile(file, change)
  const git = (subcommand: string, rest: string[], input?: string) =>
    workInRepository({
      ...work,
      line: { ...line, kind: 'changes', subcommand, rest, words: rest, options: [] },
      start: (args, options) => work.start(args, { ...options, isAlone: true, ...(input !== undefined && { input }) }),
    })
  if (moved) {
    const listed = await git('for-each-ref', ['--format=%(refname) %(objectname) %(symref)', `refs/remotes/${moved.from}`])
    const follow = (name: string) => name.replace(`refs/remotes/${moved.from}/`, () => `refs/remotes/${moved.to}/`)
    const references = `${listed.stdout}${Buffer.from(listed.binaryStdout ?? []).toString('utf8')}`.split('\n').filter(Boolean)
    const changes = references.map((each) => each.split(' ')).toSorted((one, other) => Number(Boolean(other[2])) - Number(Boolean(one[2])))
    const steps = changes.flatMap(([name, object, target]) => [
      ...(moved.to === undefined || target ? [] : [`create ${follow(name)} ${object}`]),
      `option no-deref\ndelete ${name}`,
    ])
    if (steps.length > 0) await git('update-ref', ['--stdin'], `${steps.join('\n')}\n`)
    for (const [name, , target] of changes) if (target && moved.to !== undefined) await git('symbolic-ref', [follow(name), follow(target)])
  }
  return fetches === undefined ? { exitCode: 0, stdout, stderr: '' } : git('fetch', [fetches])
}

/** What git says if it can't write settings that the app then writes. */
const UNWRITTEN =
  /^(?:error: could not write config file .*|error: failed to (?:set|initialize) .*|warning: Update of config-file failed|fatal: Branch is (?:copied|renamed), but update of config-file failed|fatal: failed to register url for submodule path .*)\n/gm

/** What git says when a hook tries to change the repository. */
const NO_RIGHT = /\.git\b.*(?:Read-only file system|Permission denied|Operation not permitted)/
const HOOKS_NOTE =
  "git: this repository's hooks and filters run here without the right to change what is in .git. If one of them has to, tell the person, who can run this in a terminal. Leave hooks out with `--no-verify` only if the person agrees.\n"

async function changeProtected({ env, layout, line, repository, signal, start }: Work, settings: string): Promise<ShellCommandResult> {
  const { rules } = layout
  const { commonDir, workTree } = repository
  const unsafe = unsafeInside(repository, rules)
  if (unsafe.length > 0)
    throw new GitFailure(`git: ${unsafe.map(described).join(' ')} Remove the folder, or what makes it unsafe, first.`, 1)
  const recorded = gitlinksOf(repository.gitDir)
  const way = settingsOnTheWay(line, repository)
  if (way.before) changeSettingsFile(way.file, way.before)
  const rest = way.rest ?? line.rest
  const commandAt = commandIn(line)
  const locals = localRemotes(line, settings, workTree ?? commonDir)
  const targets = line.subcommand === 'push' ? locals.flatMap(({ at }) => repositoryAt(at) ?? []) : []
  // An agent could have made the other one, so it must not start anything while git has the right to change this one, and neither the other
  // way round.
  const areHarmless = [repository, ...targets].every((each) => settingsObeyed(each).every(({ key, value }) => isAllowedSetting(key, value)))
  const changed = areHarmless ? targets.filter((each) => isProtected(rules, each) && mayChange(rules, each)) : []
  const submodules = line.subcommand === 'submodule' ? keepSubmoduleSettings(repository) : undefined
  const cwd = workTree ?? commonDir
  const isNeeded = commandAt !== undefined || locals.length > 0
  const relay = await relayPrograms({ cwd, env, isNeeded, repository, signal, subcommand: line.subcommand })
  try {
    const others = relay ? otherEnds(locals, relay.script, changed.length > 0) : undefined
    const forRun = [...(way.forRun ?? []), ...(relay?.settings ?? ['core.hooksPath=/dev/null']), ...(others?.forRun ?? [])]
    const passedOn = commandAt === undefined || !relay ? rest : withCommandPassedOn(line.subcommand, rest, commandAt, relay.script)
    const variables = safeEnvironment(env)
    const repositories = [repository, ...changed]
    const run = (args: readonly string[]) =>
      judgingWorktrees(repositories, () =>
        changeRepositories({
          repositories,
          loosened: loosenedBy(line, repository),
          more: relay?.reach,
          written: submodules?.files ?? [],
          run: () => start(args, { forRun, isAlone: true, variables }),
          signal,
        }).finally(() => submodules?.restore()),
      )
    const result = await run([...line.before, line.subcommand, ...(others?.optionsFor(line.subcommand) ?? []), ...passedOn])
    const isDone = result.exitCode === 0 || (way.isDone?.() === true && !result.stderr.replace(UNWRITTEN, '').includes('fatal:'))
    if (isDone && way.after) changeSettingsFile(way.file, way.after)
    if (isDone) for (const { change, file } of way.inSubmodules?.() ?? []) changeSettingsFile(file, change)
    const leaveOutUnsafe = async (top: string) => {
      const unsafe = unsafeInside(repository, rules, recorded)
      if (unsafe.length > 0) await run(['-C', top, 'update-index', '--force-remove', '--', ...unsafe.map(({ link }) => link)])
      return unsafe.map((each) => `git: left out ${described(each)}\n`)
    }
    let notes = ''
    if (workTree !== undefined) {
      notes += (await leaveOutUnsafe(workTree)).join('')
      const links = gitlinksOf(repository.gitDir)
      if (links.join('\n') !== recorded.join('\n')) protect(layout, workTree)
      const added = links.filter((link) => !recorded.includes(link))
      if (added.length > 0) {
        // A program keeps the rights with which it started, and could have used them since the first look.
        if (await endingWhatMayChange()(added.map((link) => path.join(workTree, link, '.git')))) notes += endedNote(added)
        notes += (await leaveOutUnsafe(workTree)).join('')
      }
    }
    const said = way.after || way.before ? result.stderr.replace(UNWRITTEN, '') : result.stderr
    const stderr = said + (!isDone && relay && NO_RIGHT.test(said) ? HOOKS_NOTE : '') + notes
    return { ...result, stderr, exitCode: isDone ? 0 : result.exitCode }
  } finally {
    await relay?.close()
  }
}

/** Ends the programs of all chats that could still change these places. Resolves to whether this session had any. */
export const endingWhatMayChange = joint('endingWhatMayChange', async (_places: readonly string[]): Promise<boolean> => false)

const endedNote = (links: readonly string[]) =>
  `git: ended the programs that you had running, since they could have changed the settings of ${links.join(', ')}. Start again those that you need.\n`

const described = ({ because, link }: Unsafe) =>
  `${link}: ${because}, and git would start programs of that repository whenever the person asks for the status of this one.`

/** Where a command begins that git is to run: its position among the subcommand's arguments. */
function commandIn({ rest, subcommand, words }: GitLine): number | undefined {
  const runs = (subcommand === 'bisect' && words[0] === 'run') || (subcommand === 'submodule' && words[0] === 'foreach')
  if (!runs) return undefined
  const at = rest.findIndex((word, index) => index > rest.indexOf(words[0]) && !word.startsWith('-'))
  return at < 0 ? undefined : at
}

function withCommandPassedOn(subcommand: string, rest: readonly string[], at: number, script: string): string[] {
  const given = rest.slice(at)
  // A single word is a whole command line.
  const command = [script, ...(given.length === 1 ? ['/bin/sh', '-c', ...given] : given)]
  return [...rest.slice(0, at), ...(subcommand === 'submodule' ? [command.map(shellQuoted).join(' ')] : command)]
}

/** Remotes on this computer. git starts another one there, which obeys the settings of that repository. */
function localRemotes({ options, subcommand, words }: GitLine, settings: string, from: string): { name?: string; at: string }[] {
  if (!['fetch', 'pull', 'push', 'remote'].includes(subcommand)) return []
  const place = (address: string) => (address.startsWith('file://') ? address.slice('file://'.length) : path.resolve(from, address))
  const isLocal = (address: string) => address.startsWith('file://') || !isAddress(address)
  const named = settingsIn(settings).flatMap(({ key, value }) => {
    const name = /^remote\.([^]+)\.(?:push)?url$/.exec(key)?.[1]
    return name !== undefined && isLocal(value) ? [{ name, at: place(value) }] : []
  })
  const isRemote = (name: string) => settingsIn(settings).some(({ key }) => key.startsWith(`remote.${name}.`))
  // Settings can name an address in the place of a remote.
  const chosen = settingsIn(settings).flatMap(({ key, value }) =>
    /^branch\.[^]+\.(?:push)?remote$|^remote\.pushdefault$/.test(key) ? value : [],
  )
  const given = subcommand === 'remote' ? [] : [words[0] ?? valueOf(options, '--repo') ?? chosen].flat()
  const others = given.filter((address) => !isRemote(address) && isLocal(address) && address !== '.')
  // A file is a bundle, for which git starts nothing.
  return [...named, ...others.map((address) => ({ at: place(address) })).filter(({ at }) => !statsAt(at)?.isFile())]
}

/**
 * How git starts the other end of a local remote. Only one that writes to a protected repository needs the right to do so, and then its
 * hooks don't run.
 */
function otherEnds(locals: readonly { name?: string }[], script: string, changesProtected: boolean) {
  const reads = `${shellQuoted(script)} git-upload-pack`
  const writes = changesProtected ? 'git -c core.hooksPath=/dev/null receive-pack' : `${shellQuoted(script)} git-receive-pack`
  return {
    forRun: locals.flatMap(({ name }) =>
      name === undefined ? [] : [`remote.${name}.uploadpack=${reads}`, `remote.${name}.receivepack=${writes}`],
    ),
    optionsFor: (subcommand: string) =>
      locals.some(({ name }) => name === undefined) ? [subcommand === 'push' ? `--receive-pack=${writes}` : `--upload-pack=${reads}`] : [],
  }
}

/**
 * Places that this command may change although they are protected: the `.git` files of worktrees and submodules that it moves or removes,
 * and those of submodules that aren't there yet.
 */
function loosenedBy({ paths, subcommand, words }: GitLine, { gitDir, workTree }: Repository): string[] {
  const removes = ['clean', 'mv', 'rm'].includes(subcommand) || /^(?:deinit|move|remove)$/.test(words[0] ?? '')
  // A folder is a whole repository, which nothing but the person may remove.
  const removed = removes ? paths.map(({ hostPath }) => path.join(hostPath, '.git')).filter((place) => statsAt(place)?.isFile()) : []
  const missing = gitlinksOf(gitDir)
    .map((link) => path.join(workTree ?? gitDir, link, '.git'))
    .filter((place) => !lstatSync(place, { throwIfNoEntry: false }))
  return [...removed, ...missing]
}

/** git finds programs only where agents can't put any, and gets none of the variables that an agent exported, except for harmless editors. */
function safeEnvironment(env: Record<string, string | undefined>): Record<string, string | undefined> {
  const { GIT_EDITOR, GIT_SEQUENCE_EDITOR, TEMP, TMP, TMPDIR, TZ } = env
  return {
    ...gitSubprocessEnv({ GIT_EDITOR, GIT_SEQUENCE_EDITOR, PATH: appPath(programSearchPath({})) }),
    LC_ALL: 'C.UTF-8',
    TEMP,
    TERM: 'dumb',
    TMP,
    TMPDIR,
    TZ,
  }
}

/** Subcommands that create a repository. */
export const MAKING = new Set(['clone', 'init'])

/** What an agent may not set in a repository is removed from a new one, wherever it came from. */
export async function makeRepository(layout: Layout, line: GitLine, run: () => Promise<ShellCommandResult>): Promise<ShellCommandResult> {
  const [first = '.', second] = line.words
  const named = first.replace(/\/+$/, '').replace(/\/?\.git$|\.bundle$/, '')
  const place = line.subcommand === 'init' ? first : (second ?? named.slice(Math.max(named.lastIndexOf('/'), named.lastIndexOf(':')) + 1))
  const top = path.resolve(line.folder, place)
  const known = repositoryAt(top)
  if (known && line.subcommand === 'init')
    return { exitCode: 0, stdout: `Reinitialized existing Git repository in ${known.gitDir}/\n`, stderr: '' }
  const result = await run()
  const made = known ? undefined : repositoryAt(top)
  if (made) {
    cutSettings(made)
    protect(layout, top)
    noteMade(layout, [top])
  }
  return result
}

/** Keeps other programs of the agent from changing what git obeys at the top of a folder, unless only the chat itself uses the folder. */
function protect({ chat, ownTemp, rules, temp, tools }: Layout, top: string): void {
  const own = [chat.hostRoot, ownTemp, ...temp.map(({ hostRoot }) => hostRoot), ...Object.values(tools ?? {})]
  if (own.some((folder) => folder !== undefined && isAtOrIn(folder, top))) return
  const places = gitControlFilesAt(top).filter((place) => reachOf(rules, place, 'write').rule?.keeps !== 'repository')
  protectFromNow(
    rules,
    places.map((place) => ({ level: 'readOnly', path: place, source: 'system', keeps: 'repository' })),
  )
}
