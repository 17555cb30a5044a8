import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { RuleAsker, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { IFileSystem } from 'just-bash'
import type { ToolFolders } from './environment/tool-folders.ts'

// What the shell's rooms and the agent's tools say to each other: folders, commands, and who calls.

/** `chat`: the chat's own session. `task`: one that the chat started; a session of unknown role counts as one. */
export type SessionRole = 'chat' | 'task'

/** A host folder at the path by which the shell reaches it. What may be done in it is the rules' to say. */
export type Mount = {
  hostRoot: string
  shellRoot: string
  /** Nothing changes it, whatever the rules say. */
  readOnly: boolean
}

/** The disk as one chat's shell sees it. Plain data that never changes, so that it can go to the worker. */
export type Layout = {
  /** The work folder, in which the shell starts. */
  chat: Mount
  /** Every chat's records, and this chat's own with what the person sent. The window's shell has neither. */
  chats?: Mount
  record?: Mount
  folders: Mount[]
  skills: Mount[]
  temp: Mount[]
  /** The chat's own temporary folder on this computer, where one stands for `/tmp`. */
  ownTemp?: string
  /** Where the chat's programs keep what they fetch and what they are set to; no chat's shell has none. */
  tools?: ToolFolders
  rules: RuleSet
  keepsMemory?: true
}

/** The interpreter's view of the disk, held to the chat's rules. */
export type ShellFileSystem = IFileSystem

/** A command that the app adds to the agent's shell. */
export type ShellCommand = {
  name: string
  /** A native neighbour in a pipeline may be joined to it by a pipe of the system. */
  acceptsPipeHandoff?: boolean
  /**
   * For a program that others can start by its name as well: `system` is the computer's own and does more when the shell
   * starts it, `utility` comes with the app and does what the computer's does.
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
  /** Runs another command of this shell; its words are never read as shell text. */
  exec: (command: string, options: ShellExecOptions) => Promise<ShellCommandResult>
  getRegisteredCommands: () => string[]
  /** The interpreter's own command of this name, where this one stands in for it. */
  origCommand?: (args: string[]) => Promise<ShellCommandResult>
  /** The next stage can take the standard output straight from the program. */
  offerPipeHandoff?: boolean
  /** The token of the stage before, which handed its output on. */
  stdinHandoff?: string
}

type ShellExecOptions = {
  args?: string[]
  cwd: string
  /** In place of the caller's whole environment. */
  env?: Record<string, string>
  stdin?: string | Uint8Array
  signal?: AbortSignal
}

export type ShellCommandResult = {
  exitCode: number
  stdout: string
  stderr: string
  /** Standard output that is no text; `stdout` is then empty. */
  binaryStdout?: Uint8Array
  /** The output went to the next stage; the exit code and the rest are known once it settles. */
  pipeHandoff?: PipeHandoff
}

export type PipeHandoff = {
  /** By which the next stage finds the output. */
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

/** Who raises a card that a call needs. */
type CallAsker = RuleAsker

/** What a script of the agent's is told: what it may call, the result of a call, or why there is none. The shell only carries it. */
export type ScriptAnswer = { capabilities: readonly object[] } | { result: unknown } | { error: { kind: string; message: string } }

/** Where a script's request came from, handed on as it is to the browser runner. */
export type RequestSender = unknown

export type RunBrowser = (call: {
  args: string[]
  stdin?: string | Uint8Array
  signal?: AbortSignal
  from?: RequestSender
}) => Promise<ShellCommandResult>

/** What all calls of one `bash` call share. */
export type CallScope = {
  chatId: ChatId
  sessionId: SessionId
  role: SessionRole
  layout?: Layout
  model?: AIGatewayModel
  /** The part of the `bash` call. */
  partId?: PartId
  /** The time left before the `bash` call returns without its command. */
  remainingYieldMs?: () => number
  runBrowser?: RunBrowser
}

/** What a capability gets with its input. */
export type CallContext = {
  asker: CallAsker
  chatId: ChatId
  sessionId: SessionId
  role: SessionRole
  surface: 'cli' | 'script'
  /** The model of the session's request, and an operation that tells the one the chat's picker is on. */
  model?: AIGatewayModel
  callingModel: () => Promise<AIGatewayModel | undefined>
  /** What the model sees of the session, or nothing where its history cannot be read. */
  modelWindow: () => Promise<SessionMessage[] | undefined>
  layout?: Layout
  /** The host path of a file named for an app, which reads it outside every sandbox; rejects what the rules close. */
  readableFile: (name: string) => Promise<string>
  /** Removes what such files were copied to; whoever runs the capability calls it at the end. */
  release?: () => Promise<void>
  /** Of a command typed in the shell only: a file's bytes, and what a name is there. */
  readShellFile?: (name: string) => Promise<Uint8Array>
  shellPath?: (name: string) => Promise<ShellPathFound>
  browser?: (args: string[], stdin?: string | Uint8Array) => Promise<ShellCommandResult>
  /** Infinite where nothing yields. */
  remainingYieldMs: () => number
  signal?: AbortSignal
}

export type ShellPathFound = { kind: 'none' | 'other' | 'file' | 'folder'; path: string }
