import path from 'node:path'
import { statSync } from 'node:fs'
import type { NativeReach } from '../../base/turns/call-context.ts'
import type { Narrowed } from '../sandbox/bubblewrap/plan.ts'
import { narrowedNotes, type Asked } from '../sandbox/bubblewrap/narrowed-notes.ts'
import { packageScopeNote } from '../sandbox/package-scope-note.ts'
import type { ProgramEnd } from './launch-native.ts'

export type FinishedProgram = ProgramEnd & {
  /** The path with which the program was started. */
  file: string
  stdout: Buffer
  stderr: string
  /** The program's standard error, even if the script discards it. */
  complaints?: string
  isMaxBuffer: boolean
}

type Noted = Pick<FinishedProgram, 'exitCode' | 'file' | 'stderr'> & {
  stdout: string
  reach?: NativeReach | undefined
  narrowed?: readonly Narrowed[] | undefined
  asked?: Asked
  /** The command with which the agent shows something to the person. */
  windowCommand?: string
  platform?: NodeJS.Platform
}

/** Adds notes to the program's standard error that say why the sandbox refused something. */
export function withShimNotes(program: Noted): { exitCode: number | undefined; stderr: string } {
  const notes = notesFor(program)
  const { exitCode, stderr } = program
  const isXcodeSelect = path.basename(program.file) === 'xcode-select'
  return {
    exitCode: exitCode === 0 && isXcodeSelect && NO_DEVELOPER_TOOLS.test(stderr + program.stdout) ? 1 : exitCode,
    stderr:
      notes.length > 0 ? `${stderr}${stderr && !stderr.endsWith('\n') ? '\n' : ''}${notes.map((note) => `${note}\n`).join('')}` : stderr,
  }
}

const SIGNAL_PROGRAMS = ['kill', 'pkill', 'killall']
/** What git says if it needs an editor. */
const NO_EDITOR = /problem with the editor 'false'|could not edit '.*git-rebase-todo'/
const EDITOR_NOTE =
  'Nobody can type into an editor here, and no program can edit for git. `GIT_EDITOR=true` before the command takes the text as git made it (`GIT_EDITOR=true git rebase --continue`), `-m` gives a new message, and `git commit --fixup` with `GIT_EDITOR=true git rebase -i --autosquash` joins commits.'
const NO_DEVELOPER_TOOLS = /no install could be requested/
/** Messages of programs that can't create a sandbox of their own. */
const SELF_SANDBOXING: Partial<Record<NodeJS.Platform, RegExp>> = {
  darwin: /sandbox_apply: Operation not permitted|log: Cannot run/,
  linux: /No usable sandbox!|Failed to move to new namespace|bwrap: (?:No permissions to create|Creating) new namespace|unshare failed/,
}

function notesFor({
  asked,
  exitCode,
  file,
  narrowed = [],
  platform = process.platform,
  reach,
  stderr,
  stdout,
  windowCommand = 'tesselwick window',
}: Noted): string[] {
  const name = path.basename(file)
  const output = `${stderr}\n${stdout}`
  const developerNote = exitCode !== 0 || name === 'xcode-select' ? commandLineToolsNote(output) : undefined
  // A script may continue after a refused change, and even succeed. So add these notes in any case.
  const held = narrowedNotes(narrowed, output, asked)
  if (exitCode === 0) return [...held, ...(developerNote ? [developerNote] : [])]

  const isRefused = platform === 'darwin' && reach && stderr.includes(file) && stderr.includes('Operation not permitted')
  const advice = PROCESS_LISTER_ADVICE[name]
  const setuidNote =
    isRefused && isSetuidProgram(file)
      ? `\`${name}\` can't run here: it runs as another user, which the sandbox refuses.${advice ? ` ${advice}` : ''}`
      : undefined

  const reachesNone = /Operation not permitted/.test(output) || (platform === 'linux' && /No such process|no process found/.test(output))
  const signalNote =
    SIGNAL_PROGRAMS.includes(name) && reachesNone
      ? `${name} reaches only processes started in this same command. Stop one you started earlier with the shell's \`kill <pid>\` or \`kill bg_1\`; any other process belongs to the person.`
      : undefined

  const sandboxNote = SELF_SANDBOXING[platform]?.test(output) ? selfSandboxingNote(name, output, platform) : undefined
  const cannotOpen =
    (platform === 'darwin' && name === 'open' && output.includes('_LSOpen')) || (platform === 'linux' && name === 'xdg-open')
  const openerNote =
    !sandboxNote && cannotOpen
      ? `\`${name}\` can't start apps from here. To show the person a file, folder or page, use \`${windowCommand} show <path or url>\`.`
      : undefined
  return [
    ...held,
    NO_EDITOR.test(output) ? EDITOR_NOTE : undefined,
    packageScopeNote(output),
    setuidNote,
    signalNote,
    sandboxNote,
    openerNote,
    developerNote,
  ].filter((note) => note !== undefined)
}

/** The placeholder for a missing tool doesn't say how to get the tool. */
const commandLineToolsNote = (output: string): string | undefined =>
  NO_DEVELOPER_TOOLS.test(output)
    ? "This command, or a program it started, needs Apple's Command Line Tools, which aren't installed on this Mac. Ask the person whether they want to install them (they run `xcode-select --install` in Terminal), and run the command again once they have."
    : undefined

function selfSandboxingNote(name: string, output: string, platform: NodeJS.Platform) {
  return platform === 'darwin' && output.includes('log: Cannot run')
    ? "Run `log` as a shell command of its own (`log show --last 1h`), where it reads the system log; a program, a script or `/usr/bin/log` can't start it."
    : `\`${name}\` (or a program it started) can't run here: it won't run inside another sandbox, and every command here runs in one, so trying again or asking the person won't help. Use another program for the same work.`
}

/**
 * The result of a program's command. For a program that never ran, gives a reason with the command's name in place of the program's path.
 */
export function shimOutput(
  { exitCode, file, shortMessage = '', stderr, stdout }: Omit<FinishedProgram, 'isMaxBuffer'>,
  command: string,
): { stdout: Buffer; stderr: string } {
  if (exitCode !== undefined || stdout.length > 0 || stderr) return { stdout, stderr }
  const reason = shortMessage.split('\n').slice(1).join('\n').replaceAll(file, command).trim()
  return { stdout, stderr: reason ? `${command} could not start.\n${reason}\n` : `${command} failed without diagnostic output.\n` }
}

const SETUID = 0o4000

/** Whether a program runs as another user than the one who started it. */
function isSetuidProgram(file: string): boolean {
  const stats = statSync(file, { throwIfNoEntry: false })
  return stats !== undefined && (stats.mode & SETUID) !== 0 && stats.uid !== process.getuid?.()
}

/** What to use instead if the system's process listers aren't allowed. */
const PROCESS_LISTER_ADVICE: Partial<Record<string, string>> = {
  ps: 'Run `ps` as a shell command of its own; a program or a script can’t start it.',
  top: 'Run `top -l 1` as a shell command of its own; a program or a script can’t start it.',
}
