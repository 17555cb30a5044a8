import type { ChildProcessByStdio } from 'node:child_process'
import { closeSync, existsSync, openSync } from 'node:fs'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { startProgram } from '@tesselwick/shared/processes/start-program.ts'
import { openPipe, type Pipe } from './pipes.ts'

// A program may open its input a second time through /dev/stdin. With a named pipe, it would then wait for a writer, even if the program
// before it ended long ago. Pipes that never had a name don't have this problem, but only a shell can create them.

const SHELL = '/bin/bash'
/** For each line that it reads, creates a pipe and prints its number, or closes the pipe that the line names. */
const MAKER = 'while read -r made; do if [ "$made" ]; then exec {made}<&-; else exec {pipe}< <(:); echo "$pipe"; fi; done'

type Maker = { child: ChildProcessByStdio<Writable, Readable, null>; waiting: ((pipe: string | undefined) => void)[] }
let maker: Maker | undefined

/** A pipe between two programs. */
export async function openJoiningPipe(): Promise<Pipe> {
  if (process.platform !== 'linux' || !existsSync(SHELL)) return openPipe()
  const { child, waiting } = (maker ??= startMaker())
  const number = await new Promise<string | undefined>((resolve) => {
    waiting.push(resolve)
    child.stdin.write('\n')
  })
  if (!number) return openPipe()
  const openEnd = (flags: 'r' | 'w') => openSync(`/proc/${child.pid}/fd/${number}`, flags)
  const read = openEnd('r')
  try {
    return { read, write: openEnd('w') }
  } catch (error) {
    closeSync(read)
    throw error
  } finally {
    child.stdin.write(`${number}\n`)
  }
}

function startMaker(): Maker {
  const child = startProgram(SHELL, ['--norc', '-c', MAKER], { env: {}, stdio: ['pipe', 'pipe', 'ignore'] }) as Maker['child']
  const started: Maker = { child, waiting: [] }
  const end = () => {
    if (maker === started) maker = undefined
    for (const resolve of started.waiting.splice(0)) resolve(undefined)
  }
  child.on('error', end)
  child.on('exit', end)
  child.stdin.on('error', end)
  createInterface({ input: child.stdout })
    .on('line', (line) => started.waiting.shift()?.(line))
    .on('error', end)
  // The shell ends when this process closes its input, and mustn't keep this process running.
  child.unref()
  for (const stream of [child.stdin, child.stdout]) (stream as unknown as { unref: () => void }).unref()
  return started
}
