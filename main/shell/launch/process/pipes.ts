import { spawnSync } from 'node:child_process'
import { closeSync, constants, mkdirSync, mkdtempSync, openSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'

// Node.js joins itself to a program by sockets, and gives no pipe to join two programs with. On a socket a script's
// `> /dev/stderr` fails; and whatever passes through this process is paid for twice. A named pipe whose name is
// gone once it is open is a pipe like any other.

export type Pipe = { read: number; write: number }

/** As many as one run of the program that makes them costs next to nothing for each. */
const MADE_AT_ONCE = 64

let made: { folder: string; names: string[] } | undefined
let count = 0

/** Whether this system has pipes that two programs can be joined by. */
export const hasPipes = process.platform !== 'win32'

export function openPipe(): Pipe {
  const name = nextName()
  // Holds the pipe open for a moment: either end alone would wait for the other.
  const both = openSync(name, constants.O_RDWR | constants.O_NONBLOCK)
  try {
    const read = openSync(name, constants.O_RDONLY)
    return { read, write: openSync(name, constants.O_WRONLY) }
  } finally {
    closeSync(both)
    rmSync(name)
  }
}

function nextName(): string {
  // No program of the agent reaches this folder.
  const { sandbox } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  const ready = made && path.dirname(made.folder) === sandbox ? made.names.pop() : undefined
  if (ready) return ready
  mkdirSync(sandbox, { recursive: true, mode: 0o700 })
  const folder = made && path.dirname(made.folder) === sandbox ? made.folder : makeFolder(sandbox)
  const names = Array.from({ length: MADE_AT_ONCE }, () => path.join(folder, String(count++)))
  const { error, status, stderr } = spawnSync('mkfifo', ['-m', '600', ...names], { encoding: 'utf8' })
  if (status !== 0) throw new Error(`No pipe could be made for a program: ${error?.message ?? stderr}`)
  made = { folder, names }
  return nextName()
}

/** Makes a folder for this thread's pipes, and removes those of ended runs of the app. */
function makeFolder(sandbox: string): string {
  for (const name of readdirSync(sandbox)) {
    const isLeft = name.startsWith('pipes-') && !isProcessAlive(Number(name.split('-')[1]))
    if (isLeft) rmSync(path.join(sandbox, name), { recursive: true, force: true })
  }
  return mkdtempSync(path.join(sandbox, `pipes-${process.pid}-`))
}

// The shell's own thread ends with the app before it hears of it.
process.on('exit', () => {
  if (made) rmSync(made.folder, { recursive: true, force: true })
})
