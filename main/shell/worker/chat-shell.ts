import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { isThere } from '@tesselwick/shared/processes/is-there.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { broughtCommands } from '../brought-commands.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { nativeReachFor } from '../sandbox/native-reach.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { chatCommands } from '../commands/chat-commands.ts'
import { ensureFilesFolder } from '../../permissions/places/output-folder.ts'
import type { Layout, ShellCommand } from '../contracts.ts'
import { shellFs } from '../file-system/shell-fs.ts'
import { createNodeCommand } from '../launch/node.ts'
import { createPathProgramCommand } from '../launch/path-programs/program-command.ts'
import { createWhichCommand } from '../launch/path-programs/which.ts'
import { fileOpener } from '../launch/redirected-files.ts'
import { openProgramNotes } from '../launch/noted-programs.ts'
import type { AnswerScript } from '../launch/script-channel.ts'
import { filterShellOutput } from '../output/filter-shell-output.ts'
import { folderVariables } from '../paths/folder-variables.ts'
import { normalizePath, shellPath } from '../paths/spelling.ts'
import { nativeSandboxOff } from '../sandbox/wrap.ts'
import { isShells } from './interpreter/command-kinds.ts'
import { createInterpreter } from './interpreter/interpreter.ts'
import { createProgramFinder, recorded } from './interpreter/program-finder.ts'
import { withoutMarks } from './interpreter/run-words.ts'
import { commandNames, foldersNamedIn, isShort, ownBashFor } from './interpreter/whole-script.ts'
import type { ChatShell, ShellOptions, ShellRunOptions } from './shell-options.ts'
import { standingInstructionsPath } from '../file-system/standing-instructions.ts'
import { canonicalPathInChat, hostPathIn } from '../paths/layout.ts'
import { appDataBounds } from '../paths/layout-rules.ts'
import { pathRefusal } from '../paths/refusals.ts'

type ChatShellParts = {
  /** The app's own commands. They replace programs and commands of the interpreter with the same names. */
  commands?: readonly ShellCommand[]
  /** Answers requests that scripts send to the `tesselwick` program. */
  answerScript?: AnswerScript | undefined
}

/** Builds the shell for one call in this thread: the interpreter with the chat's disk, its commands and the computer's programs. */
export async function createChatShell(
  { chatId, layout, projectDir, skillDir }: ShellOptions,
  { answerScript, commands = [] }: ChatShellParts = {},
): Promise<ChatShell> {
  await ensureFilesFolder()
  const { fs, refusals } = await shellFs(layout)
  const nativeReach = getWorkspaceConfig().nativeSandbox ? nativeReachFor(layout.rules, layout) : undefined
  const own = new Map<string, ShellCommand>()
  const onComplaints = (written: string, cwd: string) => closedPathNotes(layout, written, cwd).forEach((note) => refusals.add(note))
  const finder = createProgramFinder({ answerScript, chatId, commands: own, fs, layout, onComplaints })
  const { openFile, wrote } = fileOpener(layout, fs)
  const which = createWhichCommand({ isShells: (name) => isShells(name, own), programs: finder.programs })
  const brought = await broughtCommands()({ answerScript, chatId, layout, onComplaints })
  const node = createNodeCommand(chatId, answerScript)
  for (const command of [node, which, ...chatCommands(chatId, layout), ...brought, ...commands])
    own.set(command.name, recorded(command, sourceOf(command)))

  const shellEnv = {
    HOME: shellPath(layout.rules.home),
    TMPDIR: layout.temp[0]?.shellRoot ?? '/tmp',
    // The default folder belongs to the person's own tmux.
    ...(process.platform === 'linux' && { TMUX_TMPDIR: '/var/tmp' }),
    ...folderVariables(layout, skillDir, projectDir),
  }

  async function run(
    command: string,
    { args, cwd = layout.chat.shellRoot, env, signal, stdin }: ShellRunOptions & { env: Record<string, string> },
  ) {
    let fault: Error | undefined
    refusals.clear()
    if (command.includes('/dev/shm')) refusals.add(SHARED_MEMORY_NOTE)
    // Checking for a sandbox starts a program, which isn't worth it for a short command.
    const isHeld = !args && !isShort(command) && Boolean(nativeReach) && nativeSandboxOff() === undefined
    // Remove a final `&`. The call itself takes care of programs that keep running, and the interpreter would hold back the output until
    // the end.
    const script = command.replace(/(?<![\\&])&\s*$/, '')
    const ownBash = isHeld ? await ownBashFor(script, { commands: own, cwd, env, fs, layout }) : undefined
    if (ownBash && nativeReach) {
      const worksIn = foldersNamedIn(script, { cwd, env, layout })
      return withinCall({ nativeReach: { ...nativeReach, worksIn } }, () =>
        runInOwnBash(ownBash, script, { cwd, env, ...(signal && { signal }), ...(stdin && { stdin }) }),
      )
    }
    const interpreter = createInterpreter({
      isHeld,
      commands: own,
      cwd,
      env,
      finder,
      fs,
      onFault: (error) => (fault = error),
      openFile,
      wrote,
    })
    const options = {
      ...(args && { args }),
      ...(signal && { signal }),
      ...(stdin && { stdin: Buffer.from(stdin).toString('latin1'), stdinKind: 'bytes' as const }),
    }
    const {
      env: left,
      exitCode,
      metadata,
      stderr,
      stdout,
    } = await interpreter.exec(command, options).catch((error: unknown) => ({
      exitCode: 1,
      stdout: '',
      stderr: `bash: ${messageOf(error)}\n`,
      metadata: undefined,
      env: undefined,
    }))
    if (fault) throw fault
    const names = metadata?.['commands']
    return {
      exitCode,
      stdout,
      stderr: withoutMarks(stderr) + notesOn(stderr + stdout, left?.['PWD'] ?? cwd),
      commands: Array.isArray(names) ? names.map(String) : [],
    }
  }

  async function runInOwnBash(program: string, command: string, { cwd, env, signal, stdin }: OwnBashOptions) {
    const bash = recorded(createPathProgramCommand(chatId, 'bash', program), 'path')
    const context = {
      cwd,
      env: new Map(Object.entries({ ...env, [SCRIPT_VARIABLE]: command })),
      fs,
      stdin: stdin ?? new Uint8Array(),
      ...(signal && { signal }),
    }
    const { binaryStdout, exitCode, stderr, stdout } = await bash.execute(RUN_SCRIPT, { ...context, ...NO_INTERPRETER })
    // One invalid byte must not spoil the rest of the text.
    const text = binaryStdout ? filterShellOutput(Buffer.from(binaryStdout).toString()) : stdout
    return { exitCode, stdout: text, stderr: stderr + notesOn(stderr + text, cwd), commands: commandNames(command) }
  }

  /** Adds the messages of the rules. The commands' own messages only say that something is missing. */
  function notesOn(written: string, folder: string) {
    const notes = new Set([...refusals, ...closedPathNotes(layout, written, folder)])
    return toldNotes([...notes].filter((note) => !written.includes(note)))
  }

  return {
    exec: (command, options = {}) =>
      withinCall({ nativeReach }, async () => {
        const notes = await openProgramNotes()
        try {
          return await run(command, { ...options, env: { ...(options.env ?? shellEnv), ...notes?.env } })
        } finally {
          notes?.close()
        }
      }),
  }
}

function sourceOf({ acceptsPipeHandoff, program }: ShellCommand) {
  if (program === 'system') return 'system'
  return acceptsPipeHandoff ? 'bundled' : 'tesselwick'
}

type OwnBashOptions = Omit<ShellRunOptions, 'args'> & Required<Pick<ShellRunOptions, 'cwd' | 'env'>>

/**
 * The script is passed in a variable. Everybody on the computer can read a command line, and a script may contain secrets. A script that
 * searches for processes by name would also find itself. Line numbers stay the same.
 */
const SCRIPT_VARIABLE = 'TESSELWICK_SCRIPT'
const RUN_SCRIPT = ['-c', `eval "unset ${SCRIPT_VARIABLE}; $${SCRIPT_VARIABLE}"`, 'bash']

const SHARED_MEMORY_NOTE = 'What a program writes to /dev/shm is gone once it has ended. Keep files in your work folder.'

/** Used for a program, which never calls the interpreter. */
const NO_INTERPRETER = {
  exec: () => Promise.reject(new Error('This shell runs no further command')),
  getRegisteredCommands: () => [],
}

/** A command that walks through a closed folder is refused at each file. The first few messages say everything. */
const NOTES_TOLD = 12

function toldNotes(notes: readonly string[]) {
  const more = notes.length - NOTES_TOLD
  const told = [...notes.slice(0, NOTES_TOLD), ...(more > 0 ? [`${more} more paths were refused.`] : [])]
  return told.map((note) => `${note}\n`).join('')
}

const MAX_NOTES = 3
/** How many paths to collect before sorting. Those that the person can do something about come first. */
const MAX_FOUND = 20
const LAST = 2
/** How much of the end of the output to search, since programs complain at the end. */
const LOOKED_AT = 100_000
const DENIED = /permission denied|operation not permitted/i
/** A file that programs only read can't be removed or replaced either. */
const READ_ONLY = /read-only file system|device or resource busy/i
/** A program can't see closed places in a folder that is only open for something else in it, and reports them as missing. */
const MISSING = /no such file or directory/i
/** Programs that continue without settings that they can't read, and their messages about it. */
const WITHOUT_SETTINGS = [
  {
    complaint: /could not (?:be resolved|find artifact|resolve|transfer artifact)|no plugin found for prefix/i,
    settings: '.m2/settings.xml',
  },
]
/** A path in quotes, or up to a character that ends one in an error message. */
const NAMED_PATH = /'([^'\n]+)'|"([^"\n]+)"|‘([^’\n]+)’|((?:[A-Za-z]:)?[\w.~/\\][^\s:'"‘’]*)/g

/**
 * What the rules say about the paths in a program's errors. A program only learns that access was denied. The agent has to know whether it
 * can ask the person for the folder.
 */
function closedPathNotes(layout: Layout, written: string, cwd: string): string[] {
  const notes = new Map<string, number>()
  const ownData = appDataBounds(layout).closed
  for (const line of written.slice(-LOOKED_AT).split('\n')) {
    const isMissing = MISSING.test(line)
    const operation = READ_ONLY.test(line) ? 'write' : isMissing || DENIED.test(line) ? 'read' : undefined
    if (!operation) continue
    // An error message starts with the program's name, and has the refused path right before the reason.
    const names = [...line.matchAll(NAMED_PATH)].map(([, ...each]) => shellPath(each.find((name) => name !== undefined) ?? ''))
    const placeOf = (name: string) => normalizePath(name.startsWith('/') ? name : `${cwd}/${name}`)
    const name = names.findLast((each) => each.includes('/') || isThere(hostPathIn(layout, placeOf(each))))
    if (name && isMissing && !isThere(hostPathIn(layout, placeOf(name)))) continue
    const note =
      name &&
      (pathRefusal(layout, placeOf(name), operation) ??
        refusalBehindLinks(layout, placeOf(name), operation) ??
        standingNote(layout, placeOf(name), operation))
    const isOwnData = name && ownData.includes(hostPathIn(layout, placeOf(name)))
    if (note) notes.set(note, note.includes(TOOL_NAMES.askPermission) ? 0 : isOwnData ? LAST : 1)
    if (notes.size === MAX_FOUND) break
  }
  for (const { complaint, settings } of WITHOUT_SETTINGS) {
    const file = path.join(layout.rules.home, settings)
    const note = complaint.test(written.slice(-LOOKED_AT)) && isThere(file) && pathRefusal(layout, shellPath(file), 'read')
    if (note) notes.set(note, 0)
  }
  const found = [...notes].toSorted(([, one], [, other]) => one - other)
  // The app's own data is in the way of every walk through the home folder. Mention it only if there is nothing else to say.
  return found.flatMap(([note, rank], index) => (index < MAX_NOTES && (rank < LAST || found[0][1] === LAST) ? [note] : []))
}

function standingNote(layout: Layout, place: string, operation: 'read' | 'write') {
  const [real, standing] = [hostPathIn(layout, place), standingInstructionsPath()].map((each) => canonicalPathInChat(layout, each))
  return operation === 'write' && real !== null && real === standing
    ? `Programs only read ${place}, since every chat follows it. Change it with edit_file.`
    : undefined
}

function refusalBehindLinks(layout: Layout, place: string, operation: 'read' | 'write') {
  const real = canonicalPathInChat(layout, hostPathIn(layout, place))
  return real === null ? undefined : pathRefusal(layout, shellPath(real), operation)
}
