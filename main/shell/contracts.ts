import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { RuleAsker, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { IFileSystem } from 'just-bash'
import type { ToolFolders } from './environment/tool-folders.ts'

// The types shared by the shell's rooms and the agent's tools: folders, commands and callers.

/** `chat` is the chat's own session, `task` one that the chat started. A session of unknown role counts as a task. */
export type SessionRole = 'chat' | 'task'

/** A host folder and its path in the shell. The rules say what may be done in it. */
export type Mount = {
  hostRoot: string
  shellRoot: string
  /** Set if nothing may change it, whatever the rules say. */
  readOnly: boolean
}

/** The disk as one chat's shell sees it. Plain data that never changes, so that it can be sent to the worker. */
export type Layout = {
  /** The work folder, where the shell starts. */
  chat: Mount
  /** The folder of all chats' records, and that of this chat with the files that the person sent. Both are absent in the window's shell. */
  chats?: Mount
  record?: Mount
  folders: Mount[]
  skills: Mount[]
  temp: Mount[]
  /** The host path of the chat's own temporary folder, if `/tmp` stands for one. */
  ownTemp?: string
  /** Where the chat's programs keep downloads and settings. Absent in a shell without a chat. */
  tools?: ToolFolders
  rules: RuleSet
  /** Where the programs of one command find copies of git's folders for hooks. Not made before one needs it. */
  gitCopies?: string
  keepsMemory?: true
}

/** The disk as the interpreter sees it, within the chat's rules. */
export type ShellFileSystem = IFileSystem & {
  /** Replaces a file by its next version, made from what was `read` there. Returns false, without writing, if somebody else has saved it since. */
  replaceFile: (path: string, content: string, read: Uint8Array) => Promise<boolean>
}

/** A command that the app adds to the agent's shell. */
export type ShellCommand = {
  name: string
  /** Set if the command can be connected to a neighboring program through a pipe of the system. */
  acceptsPipeHandoff?: boolean
  /**
   * For a program that others can also start by its name. `system` is the computer's own, which can do more when the shell starts it.
   * `utility` comes with the app and does the same as the computer's.
   */
  program?: 'system' | 'utility'
  execute: (args: string[], context: ShellCommandContext) => Promise<ShellCommandResult>
}

export type ShellCommandContext = {
  fs: ShellFileSystem
  /** A shell path. */
  cwd: string
  /** The exported variables. */
  env: ReadonlyMap<string, string>
  stdin: Uint8Array
  signal?: AbortSignal
  /** Runs another command of this shell. The arguments are never parsed as shell code. */
  exec: (command: string, options: ShellExecOptions) => Promise<ShellCommandResult>
  getRegisteredCommands: () => string[]
  /** The interpreter's own command that this one replaces. */
  origCommand?: (args: string[]) => Promise<ShellCommandResult>
  /** Set if the next stage can read the standard output directly from the program. */
  offerPipeHandoff?: boolean
  /** The token under which the previous stage passed on its output. */
  stdinHandoff?: string
}

type ShellExecOptions = {
  args?: string[]
  cwd: string
  /** Replaces the caller's whole environment. */
  env?: Record<string, string>
  stdin?: string | Uint8Array
  signal?: AbortSignal
}

export type ShellCommandResult = {
  exitCode: number
  stdout: string
  stderr: string
  /** Standard output that isn't text. `stdout` is empty then. */
  binaryStdout?: Uint8Array
  /** Set if the output went to the next stage. The exit code and the rest are known once it settles. */
  pipeHandoff?: PipeHandoff
}

export type PipeHandoff = {
  /** Lets the next stage find the output. */
  token: string
  /** Waits for the stage to end. */
  settle: () => Promise<ShellCommandResult>
}

export function defineCommand(
  name: string,
  execute: ShellCommand['execute'],
  options: Pick<ShellCommand, 'acceptsPipeHandoff' | 'program'> = {},
): ShellCommand {
  return { name, execute, ...options }
}

/** Identifies the caller for a permission card. */
type CallAsker = RuleAsker

/** The answer to a script of the agent: what it may call, the result of a call, or why it failed. The shell only passes it on. */
export type ScriptAnswer = { capabilities: readonly object[] } | { result: unknown } | { error: { kind: string; message: string } }

/** Where a script's request came from. Passed on unchanged to the browser runner. */
export type RequestSender = unknown

export type RunBrowser = (call: {
  args: string[]
  stdin?: string | Uint8Array
  signal?: AbortSignal
  from?: RequestSender
}) => Promise<ShellCommandResult>

/** Shared by all calls of capabilities within one `bash` call. */
export type CallScope = {
  chatId: ChatId
  sessionId: SessionId
  role: SessionRole
  layout?: Layout
  model?: AIGatewayModel
  /** The message part of the `bash` call. */
  partId?: PartId
  /** The time left before the `bash` call returns and its command moves to the background. */
  remainingYieldMs?: () => number
  runBrowser?: RunBrowser
}

/** A file in an app's answer. The name may come from the app, and needn't have an extension. */
export type AnswerFile = { bytes: Uint8Array; name: string; mimeType?: string | undefined }

/** Saves the files in the answer to one call, within the chat's rules. */
export type AnswerFiles = {
  /** Whether the answer is wanted as a file. The first one that is saved becomes it, so that one has to be whole. */
  isWanted: boolean
  /** Saves a file, and returns a line that names it for the agent. */
  save: (file: AnswerFile) => Promise<string>
}

/** What a capability gets in addition to its input. */
export type CallContext = {
  asker: CallAsker
  chatId: ChatId
  sessionId: SessionId
  role: SessionRole
  surface: 'cli' | 'script'
  /** The model of the session's request, and a way to find the one selected in the chat. */
  model?: AIGatewayModel
  callingModel: () => Promise<AIGatewayModel | undefined>
  /** The part of the session that the model sees; undefined if its history can't be read. */
  modelWindow: () => Promise<SessionMessage[] | undefined>
  layout?: Layout
  /** The host path of a file that is passed to an app, which reads it outside every sandbox. Rejects if the rules close the file. */
  readableFile: (name: string) => Promise<string>
  /** Removes copies made of such files. Whoever runs the capability calls it at the end. */
  release?: () => Promise<void>
  files?: AnswerFiles
  /** Only for commands typed in the shell: reads a file, or finds out what a name stands for there. */
  readShellFile?: (name: string) => Promise<Uint8Array>
  shellPath?: (name: string) => Promise<ShellPathFound>
  browser?: (args: string[], stdin?: string | Uint8Array) => Promise<ShellCommandResult>
  /** Infinite if the call never moves to the background. */
  remainingYieldMs: () => number
  signal?: AbortSignal
}

export type ShellPathFound = { kind: 'none' | 'other' | 'file' | 'folder'; path: string }
