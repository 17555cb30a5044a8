import { closeSync, constants } from 'node:fs'
import path from 'node:path'
import { makePrivate } from '@tesselwick/desktop/launches/claim-place.ts'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { runProgramNow } from '@tesselwick/shared/processes/start-program.ts'
import { mkdtempSync, openSync, placesOutsideHome, readdirSync, rmSync } from '../../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'

// Node.js connects to programs through sockets, and can't create a pipe between two programs. With a socket, a script's `> /dev/stderr`
// fails, and data that passes through this process costs twice as much. So this creates a named pipe and removes its name once it is open.
// After that it is an ordinary pipe.

export type Pipe = { read: number; write: number }

/** How many pipes to create in one run of the program that makes them. This makes the cost of each negligible. */
const MADE_AT_ONCE = 64

/** `sandbox` is the folder for which they were made, although it may not hold them itself. */
let made: { sandbox: string; place: string; folder: string; names: string[] } | undefined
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
  const now = madeNow()
  now.names = now.names.length > 0 ? now.names : makePipes(now.folder)
  return now.names.pop() ?? nextName()
}

/** A folder of its own for more pipes. */
export const makePipesFolder = (): string => makeFolder(madeNow().place)

/** Some home folders on servers can't hold pipes. Agents' programs reach none of these places. */
function madeNow(): NonNullable<typeof made> {
  const { sandbox } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  if (made?.sandbox === sandbox) return made
  let first: unknown
  for (const place of [sandbox, ...placesOutsideHome()]) {
    let folder: string | undefined
    try {
      makePrivate(place)
      folder = makeFolder(place)
      made = { sandbox, place, folder, names: makePipes(folder) }
      return made
    } catch (error) {
      first ??= error
      if (folder !== undefined) rmSync(folder, { recursive: true, force: true })
    }
  }
  throw first
}

function makePipes(folder: string): string[] {
  const names = Array.from({ length: MADE_AT_ONCE }, () => path.join(folder, String(count++)))
  const { error, status, stderr } = runProgramNow('mkfifo', ['-m', '600', ...names])
  if (status !== 0) throw new Error(`No pipe could be made for a program: ${error?.message ?? String(stderr).split('\n', 1)[0]}`)
  return names
}

/** Creates a folder for this thread's pipes, and removes those of earlier runs of the app. */
function makeFolder(place: string): string {
  for (const name of readdirSync(place)) {
    const isLeft = name.startsWith('pipes-') && !isProcessAlive(Number(name.split('-')[1]))
    if (isLeft) rmSync(path.join(place, name), { recursive: true, force: true })
  }
  return mkdtempSync(path.join(place, `pipes-${process.pid}-`))
}

// The shell's own thread ends together with the app, without a chance to clean up.
process.on('exit', () => {
  if (made) rmSync(made.folder, { recursive: true, force: true })
})
