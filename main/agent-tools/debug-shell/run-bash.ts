import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { ChatShell } from '../../shell/worker/shell-options.ts'

export const RUN_BASH_STREAM_LIMIT = 200_000
/** How long a stopped command may take to end before the log reports that it hasn't. */
const RUN_BASH_OVERDUE_MS = 10_000

type Run = {
  command: string
  openShell: () => Promise<ChatShell> | ChatShell
  timeoutMs: number
  overdueMs?: number
  /** The signal of the caller. */
  signal?: AbortSignal
  warn: (message: string) => void
}
type RunBashOutput = { durationMs: number; exitCode: number; stdout: string; stderr: string; truncated: boolean }

/** Runs one command for a developer. Throws only when the caller stops it; every other failure is part of the command's answer. */
export async function runBash({
  command,
  openShell,
  overdueMs = RUN_BASH_OVERDUE_MS,
  signal,
  timeoutMs,
  warn,
}: Run): Promise<RunBashOutput> {
  let began = performance.now()
  const inSeconds = (ms: number) => `${Math.round(ms / 1000)}s`
  const tellOverdue = () => warn(`Debug shell command still running ${inSeconds(overdueMs)} after its ${inSeconds(timeoutMs)} timeout`)
  let overdue: NodeJS.Timeout | undefined
  const answer = (exitCode: number, stdout: string, stderr: string): RunBashOutput => ({
    durationMs: Math.round(performance.now() - began),
    exitCode,
    stdout: clampStream(stdout),
    stderr: clampStream(stderr),
    truncated: Math.max(stdout.length, stderr.length) > RUN_BASH_STREAM_LIMIT,
  })
  try {
    const shell = await openShell()
    began = performance.now()
    overdue = setTimeout(tellOverdue, timeoutMs + overdueMs).unref()
    const timeout = AbortSignal.timeout(timeoutMs)
    const { exitCode, stderr, stdout } = await shell.exec(command, { signal: signal ? AbortSignal.any([signal, timeout]) : timeout })
    return answer(exitCode, stdout, stderr)
  } catch (error) {
    if (signal?.aborted) throw error
    return answer(1, '', messageOf(error))
  } finally {
    clearTimeout(overdue)
  }
}

const clampStream = (text: string) => startOfText(text, RUN_BASH_STREAM_LIMIT)
