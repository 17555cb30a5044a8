import { closeSync, constants } from 'node:fs'
import path from 'node:path'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { runProgramNow } from '@tesselwick/shared/processes/start-program.ts'
import { mkdirSync, mkdtempSync, openSync, readdirSync, rmSync } from '../../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'

// Node.js connects to programs through sockets, and can't create a pipe between two programs. With a socket, a script's `> /dev/stderr`
// fails, and data that passes through this process costs twice as much. So this creates a named pipe and removes its name once it is open.
// After that it is an ordinary pipe.

export type Pipe = { read: number; write: number }

/** How many pipes to create in one run of the program that makes them. This makes the cost of each negligible. */
const MADE_AT_ONCE = 64

let made: { folder: string; names: string[] } | undefined
let count = 0

/** Whether this system has pipes that can connect two programs. */
export const hasPipes = process.platform !== 'win32'

export function openPipe(): Pipe {
  const name = nextName()
  // Open both ends for a moment: opening only one would block until the other is opened.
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
  // Agents' programs can't reach this folder.
  const { sandbox } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  const ready = made && path.dirname(made.folder) === sandbox ? made.names.pop() : undefined
  if (ready) return ready
  mkdirSync(sandbox, { recursive: true, mode: 0o700 })
  const folder = made && path.dirname(made.folder) === sandbox ? made.folder : makeFolder(sandbox)
  const names = Array.from({ length: MADE_AT_ONCE }, () => path.join(folder, String(count++)))
  const { error, status, stderr } = runProgramNow('mkfifo', ['-m', '600', ...names])
  if (status !== 0) throw new Error(`No pipe could be made for a program: ${error?.message ?? stderr}`)
  made = { folder, names }
  return nextName()
}

/** Creates a folder for this thread's pipes, and removes those of earlier runs of the app. */
function makeFolder(sandbox: string): string {
  for (const name of readdirSync(sandbox)) {
    const isLeft = name.startsWith('pipes-') && !isProcessAlive(Number(name.split('-')[1]))
    if (isLeft) rmSync(path.join(sandbox, name), { recursive: true, force: true })
  }
  return mkdtempSync(path.join(sandbox, `pipes-${process.pid}-`))
}

// The shell's own thread ends together with the app, without a chance to clean up.
process.on('exit', () => {
  if (made) rmSync(made.folder, { recursive: true, force: true })
})
