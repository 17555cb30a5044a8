import type { Readable, Writable } from 'node:stream'
import type { Server } from '@modelcontextprotocol/server'
import type { ControlRequests } from './control-requests.ts'
import type { InputFrame } from './frames.ts'
import type { ClaudeCodeMessage } from './messages.ts'

/** The process to start, as the app gets it from the driver. */
export type ProcessStart = { command: string; args: string[]; cwd: string; env: Record<string, string>; signal: AbortSignal }
/** `stopped` settles once the process has ended or could not be started. */
export type StartedProcess = { stdin: Writable; stdout: Readable; stopped: Promise<void> }

export type ConversationOptions = {
  executable: string
  cwd: string
  environment: Record<string, string>
  model: string
  effort?: string
  systemPrompt: string
  builtInTools: readonly string[]
  allowedTools: readonly string[]
  /** Names that Claude Code may call tools by, with their own names. */
  toolAliases: Readonly<Record<string, string>>
  transcript: TranscriptOptions
  /** The one MCP server, which lives in this process. */
  server: { name: string; instance: Promise<Server> }
  /** Asked after each batch of tools. An answer ends the turn there. */
  afterTools: () => { continue: false; stopReason: string } | undefined
  startProcess: (start: ProcessStart) => StartedProcess
  /** Told what Claude Code should not have written, or why its conversation was ended. */
  onTrouble: (words: string) => void
}

/** How a conversation begins and whether Claude Code keeps it. */
export type TranscriptOptions = {
  sessionId?: string
  resume?: string
  resumeSessionAt?: string
  forkSession?: boolean
  persistSession?: boolean
}

export type Conversation = {
  /** Ends once the process has, for whatever reason. */
  messages: AsyncIterator<ClaudeCodeMessage, void>
  /** What Claude Code said of itself as it started: the models, among other things. */
  started: Promise<unknown>
  control<Name extends keyof ControlRequests>(name: Name, ...input: ControlRequests[Name]): Promise<unknown>
  close(): void
}

export type OpenConversation = (input: AsyncIterable<InputFrame>, options: ConversationOptions) => Conversation
