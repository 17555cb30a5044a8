/** How a program is run. What it prints beyond `maxOutputBytes` is read and dropped. */
export type RunOptions = {
  timeoutMs: number
  input?: string | Uint8Array
  maxOutputBytes?: number
  /** The whole environment of the program; without it, it gets the app's own. */
  env?: Record<string, string | undefined>
  cwd?: string
  signal?: AbortSignal
  /** For work that nobody waits for: it gets what all other programs leave of the processor. */
  inBackground?: boolean
  /** On Windows: the arguments are quoted as the program wants them. */
  windowsVerbatimArguments?: boolean
  /** Hears of the process as it starts. */
  started?: (process: StartedProcess) => void
}

export type StartedProcess = { pid?: number | undefined; once(event: 'exit', listener: () => void): unknown }

export type RunOutcome = {
  /** Nothing when a signal ended the program or it never ran. */
  code: number | null
  signal: string | null
  stdout: string
  stderr: string
  timedOut: boolean
  truncated: boolean
  /** The program could not be started: there is none of that name, or it may not be run. */
  notFound?: boolean
}

/** Runs an outside program to its end. A program that fails is an outcome, never a rejection. */
export type RunProgram = (program: string, args: string[], options: RunOptions) => Promise<RunOutcome>
