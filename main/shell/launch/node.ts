/*
 * Provides the shell's `node` command and the stub programs that explain why a name can't be run
 * from a script. The command prefers a Node.js from folders the agent added to `PATH`; otherwise
 * it resolves folder, environment and arguments and hands them to `execNode`. That function writes
 * the stubs first, opens a channel to the app if scripts may use one, and starts the app's own
 * executable through `runNative`. Which stubs exist is remembered for the life of the process, so
 * later runs don't write them again.
 */
import { pathToFileURL } from 'node:url'
import path from 'node:path'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { chmodSync, mkdirSync } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { nodeStartModule } from '../environment/script-modules/script-modules.ts'
import { defineCommand, type ShellCommand, type ShellCommandContext, type ShellCommandResult } from '../contracts.ts'
import { foldersAdded, resolveCommandContext } from './command-context.ts'
import { commandResult } from './command-result.ts'
import { hostPathArgs } from './host-path-args.ts'
import { createPathProgramCommand } from './path-programs/program-command.ts'
import { programsOnPath } from './path-programs/search.ts'
import { programInput, runNative } from './run-native.ts'
import { openScriptChannel, scriptSurfaceOpen, type AnswerScript } from './script-channel.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

type NodeRun = {
  chatId: ChatId | typeof WINDOW_ID
  args: readonly string[]
  context: ShellCommandContext
  /**
   * Without it, the program runs in the chat's work folder.
   */
  cwd?: string
  /**
   * Laid over the `nodeExecEnv` of the workspace, so a name in both has the value from here.
   */
  env?: Record<string, string | undefined>
  /**
   * Takes the place of the input from the shell's context. An empty array still counts as input;
   * only a missing one falls back.
   */
  input?: Uint8Array | undefined
  answerScript?: AnswerScript | undefined
}

/** Runs the app's own Node.js for a shell command. */
export async function execNode({ answerScript, args, chatId, context, cwd, env, input }: NodeRun): Promise<ShellCommandResult> {
  // Having an answerer isn't enough: the script surface has to be open as well. Both the stubs and
  // the channel depend on this.
  const reachesApp = answerScript !== undefined && scriptSurfaceOpen()
  ensureAppStubs(reachesApp ? ['agent-browser', 'tesselwick'] : ['agent-browser'])
  // The start module is loaded ahead of the script, except when only the version is asked for.
  // `--import` gets a URL because Node.js would read the drive letter of a Windows path as a URL
  // scheme.
  const start = args[0] === '--version' ? [] : ['--import', pathToFileURL(nodeStartModule()).href]
  const scriptChannel = reachesApp ? await openScriptChannel(answerScript, context.signal) : undefined
  const options = {
    cancelSignal: context.signal,
    cwd: cwd ?? workDir(chatId),
    env: { ...getWorkspaceConfig().nodeExecEnv, ...env },
    ...(input ? { input } : programInput(context)),
    scriptChannel,
  }
  try {
    // Options for Node.js itself have to precede the script's name; whatever follows the name
    // belongs to the script.
    return await runNative(context, process.execPath, [...start, ...args], options, (finished) => commandResult(finished, 'node'))
  } catch (error) {
    // If the run throws, nothing else here would close the channel that was opened for it.
    scriptChannel?.close()
    throw error
  }
}

export function createNodeCommand(chatId: ChatId | typeof WINDOW_ID, answerScript?: AnswerScript): ShellCommand {
  return defineCommand(
    'node',
    async (args, context) => {
      // The person's own Node.js, if the agent put it first.
      const [chosen] = await programsOnPath('node', { path: foldersAdded(context.env.get('PATH')).join(path.delimiter) })
      // Such a Node.js runs like any other program on the path, so it gets neither the start
      // module nor the script channel from here.
      if (chosen) return createPathProgramCommand(chatId, 'node', chosen).execute(args, context)
      const { env, hostCwd } = await resolveCommandContext(chatId, context)
      return execNode({ answerScript, args: hostPathArgs(args), chatId, context, cwd: hostCwd, env })
    },
    { acceptsPipeHandoff: true },
  )
}

/** Adds a program to the app's own that only prints why there is none with this name, and fails. */
export function writeStub(name: string, message: string, platform: NodeJS.Platform = process.platform): void {
  const { bin } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  mkdirSync(bin, { recursive: true })
  // Windows finds a program by its ending, other systems by its bare name and the right to
  // execute, which is set below.
  const file = path.join(bin, platform === 'win32' ? `${name}.cmd` : name)
  writeWholeFile(file, platform === 'win32' ? batchText(message) : scriptText(message))
  if (platform !== 'win32') chmodSync(file, 0o755)
}

/**
 * The quotes around `EOF` keep the shell from expanding `$(...)` and backticks in the message. No
 * line of the message may be just `EOF`, since that would end the text early. 127 is the shell's
 * code for a command that isn't found.
 */
const scriptText = (message: string) => `#!/bin/sh\ncat >&2 <<'EOF'\n${message}\nEOF\nexit 127\n`

/** A percent sign has to be doubled: a caret before it would be printed. */
function batchText(message: string) {
  // Turns `100% & more` into `ECHO 100%% ^& more 1>&2`. The redirection is added after the
  // escaping, so that its own `>` and `&` keep their meaning.
  const echoed = message.split('\n').map((line) => `ECHO ${line.replace(/[&|<>^]/g, '^$&').replaceAll('%', '%%')} 1>&2`)
  return ['@ECHO OFF', ...echoed, 'EXIT /B 127', ''].join('\r\n')
}

/**
 * Stubs that this process has already written. One that is deleted meanwhile isn't written again
 * until the app restarts.
 */
const made = new Set<string>()

/** For scripts, which look for programs by name and can't use the shell's commands. */
function ensureAppStubs(names: readonly string[]): void {
  for (const name of names) {
    // The runtime folder is part of the key, so another folder gets stubs of its own. A path can't
    // contain `\0`, so two pairs never make the same key.
    const key = `${getWorkspaceConfig().runtimeDir}\0${name}`
    if (made.has(key)) continue
    writeStub(name, STUB_MESSAGES[name] ?? `${name} is a command of the agent's shell. Run it there, not from a program or a script.`)
    // Only after the write: if that throws, the next run tries again.
    made.add(key)
  }
}

const STUB_MESSAGES: Partial<Record<string, string>> = {
  'agent-browser':
    'agent-browser is a command of the agent\'s shell, and no program finds it. In a Python script, "import tesselwick" and use tesselwick.call("browser.run", words=["open", "<url>"]); in a Node.js script, await tesselwick.call("browser.run", { words: ["open", "<url>"] }). Or run it as a shell command of its own.',
  tesselwick:
    'tesselwick is a command of the agent\'s shell, and no program finds it. In a Python script, "import tesselwick" and use tesselwick.call("<capability>", ...); in a Node.js script, await tesselwick.call("<capability>", { ... }). Or run it as a shell command of its own.',
}
