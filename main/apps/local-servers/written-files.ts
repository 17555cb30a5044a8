import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { readdir } from '../../base/files/own-data.ts'
import type { NativeReach } from '../../base/turns/call-context.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { runToEnd } from '../../runtimes/python/run-uv.ts'

// Some servers store data next to their own code, in the very folder that the next version replaces. These functions carry such files over.

/** Where the files wait for the next version, inside the server's folder. */
export const WRITTEN_FOLDER = 'written'

type Package = { folder: string; name: string; reach: NativeReach | null }

export const packageHome = (folder: string, name: string): string => path.join(folder, 'node_modules', ...name.split('/'))
const waitingPlace = ({ folder, name }: Package) => path.join(folder, WRITTEN_FOLDER, ...name.split('/'))

/** The current files of a package, without its dependencies. */
export const packageFiles = (folder: string, name: string): Promise<string[]> => filesIn(folder, packageHome(folder, name))

async function filesIn(folder: string, place: string): Promise<string[]> {
  if (!existsSync(place)) return []
  const [root, home] = [await realpath(folder), await realpath(place)]
  // The server put a link there.
  if (!isAtOrIn(root, home)) return []
  return (await filesBelow(home)).map((file) => path.relative(home, file))
}

async function filesBelow(folder: string): Promise<string[]> {
  const found = (await readdir(folder, { withFileTypes: true })).map(async (entry) => {
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) return entry.name === 'node_modules' ? [] : filesBelow(place)
    return entry.isFile() ? [place] : []
  })
  return (await Promise.all(found)).flat()
}

/** Puts aside the files that a server wrote into its package. `shipped` lists those that came with it. */
export async function keepWritten(server: Package, shipped: readonly string[]): Promise<void> {
  const { folder, name } = server
  const own = new Set(shipped)
  const written = (await packageFiles(folder, name)).filter((file) => !own.has(file))
  // Files put aside earlier have since been returned to this package.
  await forgetWritten(folder)
  await copyFiles(server, written, packageHome(folder, name), waitingPlace(server))
}

/** Copies the files into the version now installed, without replacing any of its own. */
export async function returnWritten(server: Package): Promise<void> {
  const place = waitingPlace(server)
  await copyFiles(server, await filesIn(server.folder, place), place, packageHome(server.folder, server.name))
}

export const forgetWritten = (folder: string): Promise<void> => removeTree(path.join(folder, WRITTEN_FOLDER))

/** Limits the copy to what the server may reach: a server that is still running can replace a file or folder by a link. */
async function copyFiles({ folder, name, reach }: Package, files: readonly string[], from: string, to: string): Promise<void> {
  if (!files.length) return
  const { combined, exitCode } = await runToEnd(process.execPath, {
    args: ['-e', COPY_NEW, from, to],
    cwd: folder,
    env: getWorkspaceConfig().nodeExecEnv,
    input: JSON.stringify(files),
    reach,
  })
  if (exitCode !== 0) throw new Error(`Could not take along what ${name} saved beside its code: ${combined.trim()}`)
}

const COPY_NEW = `
const { constants, copyFileSync, mkdirSync, readFileSync } = require('node:fs')
const { dirname, join } = require('node:path')
const [from, to] = process.argv.slice(1)
for (const file of JSON.parse(readFileSync(0, 'utf8'))) {
  try {
    mkdirSync(dirname(join(to, file)), { recursive: true })
    copyFileSync(join(from, file), join(to, file), constants.COPYFILE_EXCL)
  } catch (error) {
    // Another file has taken the name, or this one has gone.
    if (!['EEXIST', 'ENOENT', 'ENOTDIR'].includes(error.code)) throw error
  }
}
`
