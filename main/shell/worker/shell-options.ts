import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Layout, SessionRole } from '../contracts.ts'

/** Whose shell it is, and what it can see. Plain data, which can be sent to the worker. */
export type ShellOptions = {
  chatId: ChatId
  sessionId: SessionId
  role?: SessionRole
  layout: Layout
  /** The message part of the `bash` call. */
  partId?: PartId
  model?: AIGatewayModel
  /** The folder of the skill that the session loaded last, and the folder of the chat's project. */
  skillDir?: string
  projectDir?: string
}

export type ShellRunOptions = {
  signal?: AbortSignal
  /** Arguments for the command. They are never parsed as shell code. */
  args?: string[]
  cwd?: string
  /** Replaces the shell's whole environment. */
  env?: Record<string, string>
  stdin?: Uint8Array
}

export type ShellRunResult = {
  exitCode: number
  stdout: string
  stderr: string
  /** The names of the commands in the text, as the agent wrote them. */
  commands: string[]
}

/** A shell for one call of the agent. */
export type ChatShell = { exec: (command: string, options?: ShellRunOptions) => Promise<ShellRunResult> }
