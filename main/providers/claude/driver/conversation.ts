import type { Readable, Writable } from 'node:stream'
import type { Server } from '@modelcontextprotocol/server'
import type { ControlRequests } from './control-requests.ts'
import type { InputFrame } from './frames.ts'
import type { ClaudeCodeMessage } from './messages.ts'

/** The process to start, as the driver describes it to the app. */
export type ProcessStart = { command: string; args: string[]; cwd: string; env: Record<string, string>; signal: AbortSignal }
/** `stopped` settles once the process has ended, or couldn't be started. */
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
  /** Other names by which Claude Code may call tools, mapped to the real ones. */
  toolAliases: Readonly<Record<string, string>>
  transcript: TranscriptOptions
  /** The only MCP server. It runs in this process. */
  server: { name: string; instance: Promise<Server> }
  /** Called after each batch of tools. If it returns something, the turn ends there. */
  afterTools: () => { continue: false; stopReason: string } | undefined
  startProcess: (start: ProcessStart) => StartedProcess
  /** Called when Claude Code writes something unexpected, or with the reason why its conversation was ended. */
  onTrouble: (words: string) => void
}

/** How a conversation begins, and whether Claude Code stores it. */
export type TranscriptOptions = {
  sessionId?: string
  resume?: string
  resumeSessionAt?: string
  forkSession?: boolean
  persistSession?: boolean
}

export type Conversation = {
  /** Ends when the process does, for whatever reason. */
  messages: AsyncIterator<ClaudeCodeMessage, void>
  /** What Claude Code reported about itself on starting, including the available models. */
  started: Promise<unknown>
  control<Name extends keyof ControlRequests>(name: Name, ...input: ControlRequests[Name]): Promise<unknown>
  close(): void
}

export type OpenConversation = (input: AsyncIterable<InputFrame>, options: ConversationOptions) => Conversation
