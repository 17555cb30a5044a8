import { closeSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { codeOf, openFileNow, openToRead, READ_FLAGS, whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { isOpenToAgents } from './shared-folder.ts'

// What agents are told without asking, such as the instructions of a project, lies in files of the workspace. Agents write there too, and
// can put a link in the place of such a file or of a folder around it: it must tell them nothing that their own tools don't read.

/** A file's text, up to `mostBytes`; nothing where there is none, or none for agents. */
export async function toldText(file: string, mostBytes = Infinity): Promise<string | undefined> {
  const handle = await openToRead(file).catch(undefinedIfMissing)
  if (!handle) return undefined
  try {
    if (!mayBeTold(file, handle.fd)) return undefined
    if (mostBytes === Infinity) return await handle.readFile('utf8')
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(mostBytes), 0, mostBytes, 0)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await handle.close()
  }
}

/** The same at once. */
export function toldTextNow(file: string): string | undefined {
  let descriptor: number | undefined
  try {
    descriptor = openFileNow(file, READ_FLAGS)
    return mayBeTold(file, descriptor) ? readFileSync(descriptor, 'utf8') : undefined
  } catch (error) {
    return undefinedIfMissing(error)
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
}

function undefinedIfMissing(error: unknown): undefined {
  if (codeOf(error) !== 'ENOENT') throw error
}

function mayBeTold(file: string, descriptor: number): boolean {
  // Nobody is told of anything yet.
  if (!hasWorkspaceConfig()) return true
  // What is open stays what it is.
  const place = whereIsOpen(descriptor, file)
  const { rootDir } = getWorkspaceConfig()
  const realRoot = canonicalizeThroughMissing(rootDir)
  if (realRoot !== null && place === path.join(realRoot, path.relative(rootDir, file))) return true
  return isOpenToAgents(place, 'read')
}
