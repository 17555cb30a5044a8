import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import type { RuleAsker } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { ScriptAnswer, RequestSender } from '../contracts.ts'
import type { StepAt } from '../file-system/original-keeping-fs.ts'
import type { ShellOptions, ShellRunOptions, ShellRunResult } from './shell-options.ts'
import type { WireError } from './wire-error.ts'
import type { SentConfig } from './worker-config.ts'

// What the main thread and the shell's worker say to each other. They share nothing else.

export type ToWorker =
  | {
      type: 'exec'
      id: number
      command: string
      bashEnv: ShellOptions
      config: SentConfig
      execOptions: Omit<ShellRunOptions, 'signal'>
      /** The main process's own. */
      path: string | undefined
      /** Whether somebody watches the output, or wants files as they were before they are written. */
      stream: boolean
      keepsOriginals: boolean
      /** Names of the commands that run on the main thread. */
      mainCommands: string[]
    }
  | { type: 'abort'; id: number }
  | { type: 'call-result'; callId: number; result: ShellRunResult }
  | { type: 'call-error'; callId: number; error: WireError }
  | { type: 'capability-reply'; callId: number; reply: ScriptAnswer }
  | { type: 'chunk-ack'; seq: number }
  | { type: 'keep-original-done'; requestId: number; more: boolean }

export type ToMain =
  /** The answer to each `exec` and `abort`, before anything else is done about it. */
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
      /** One character for each byte. */
      stdin: string
    }
  | { type: 'call-abort'; callId: number }
  | { type: 'capability'; callId: number; id: number; request: unknown; from?: RequestSender }
  | { type: 'chunk'; id: number; seq: number; text: string }
  | { type: 'tree-started' | 'tree-settled'; id: number | undefined; pid: number }
  /** A command's look waits in a folder that macOS may be asking the person about; the second ends the watch. */
  | { type: 'macos-watch'; watchId: number; asker: RuleAsker; root: string }
  | { type: 'macos-unwatch'; watchId: number }
  | { type: 'keep-original'; id: number; requestId: number; hostPath: string; bytes?: Uint8Array; step?: StepAt }
  | { type: 'exception'; error: WireError; context?: Record<string, unknown> }
