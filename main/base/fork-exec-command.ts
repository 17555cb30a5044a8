import { fork } from 'node:child_process'
import { text } from 'node:stream/consumers'

/** Runs a script module in its own process, and returns its output once it has ended. Rejects if the process can't be started. */
export async function forkExecCommand(
  module: string,
  args: readonly string[] = [],
): Promise<{ exitCode: number; stdout: string; stderr: string }> {
  const child = fork(module, args, { stdio: ['ignore', 'pipe', 'pipe', 'ipc'] })
  const ended = new Promise<number>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', (code) => resolve(code ?? 1))
  })
  const read = async (stream: typeof child.stdout) => (stream ? text(stream) : '')
  const [exitCode, stdout, stderr] = await Promise.all([ended, read(child.stdout), read(child.stderr)])
  return { exitCode, stdout, stderr }
}
