import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import type { RuleAsker } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { Call } from '../../base/turns/call-context.ts'
import type { ScriptAnswer, RequestSender } from '../contracts.ts'
import type { FetchedProgram } from '../fetched-programs.ts'
import type { InstructionsText } from '../file-system/standing-instructions.ts'
import type { ShellOptions, ShellRunOptions, ShellRunResult } from './shell-options.ts'
import type { WireError } from './wire-error.ts'
import type { SentConfig } from './worker-config.ts'

// The messages between the main thread and the shell's worker, which share nothing else.

export type ToWorker =
  | {
      type: 'exec'
      id: number
      command: string
      bashEnv: ShellOptions
      config: SentConfig
      execOptions: Omit<ShellRunOptions, 'signal'>
      /** The main process's PATH. */
      path: string | undefined
      /** See `networkVariables`. */
      network: Readonly<Record<string, string>>
      /** Whether somebody watches the output. */
      stream: boolean
      changes: Call['changes']
      /** The commands that run on the main thread. */
      mainCommands: string[]
    }
  | { type: 'abort'; id: number }
  | { type: 'call-result'; callId: number; result: ShellRunResult }
  | { type: 'call-error'; callId: number; error: WireError }
  | { type: 'capability-reply'; callId: number; reply: ScriptAnswer }
  | { type: 'chunk-ack'; seq: number }
  | { type: 'programs-ended'; requestId: number; any: boolean }
  | { type: 'fetch-progress'; requestId: number; line: string }
  /** With the reason if it failed. */
  | { type: 'program-fetched'; requestId: number; problem?: string }

export type ToMain =
  /** Sent immediately on receiving each `exec` and `abort`, before anything else is done. */
  | { type: 'heard' }
  | { type: 'ran'; id: number; rows: CommandRun[] }
  | { type: 'result'; id: number; result: ShellRunResult }
  | { type: 'error'; id: number; error: WireError }
  | {
      type: 'call'
      callId: number
      id: number
      name: string
      args: string[]
      cwd: string
      env: Record<string, string>
      /** One character per byte. */
      stdin: string
    }
  | { type: 'call-abort'; callId: number }
  | { type: 'capability'; callId: number; id: number; request: unknown; from?: RequestSender }
  | { type: 'chunk'; id: number; seq: number; text: string }
  | { type: 'tree-started' | 'tree-settled'; id: number | undefined; pid: number }
  /** A command's look is waiting in a folder about which macOS may be asking the person. The second message ends the watch. */
  | { type: 'macos-watch'; watchId: number; asker: RuleAsker; root: string }
  | { type: 'macos-unwatch'; watchId: number }
  | ({ type: 'instructions-changed'; id: number | undefined } & InstructionsText)
  /** Asks to end the programs of all chats that could still change these places. */
  | { type: 'end-programs'; id: number | undefined; requestId: number; places: readonly string[] }
  | { type: 'fetch-program'; requestId: number; name: FetchedProgram }
  | { type: 'exception'; error: WireError; context?: Record<string, unknown> }
