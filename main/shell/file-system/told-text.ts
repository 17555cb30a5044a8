import { closeSync } from 'node:fs'
import path from 'node:path'
import { codeOf, openFileNow, openToRead, READ_FLAGS, whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readFileSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { textToShow } from '../../../src/shared/text-encodings.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { isOpenToAgents } from './shared-folder.ts'

// Reads texts that agents get without asking, such as a project's instructions. These files are in the workspace, where agents can write
// too, and could be replaced with links. So agents must never be told anything from a file that their own tools can't read.

/** More than any text has that agents are told. */
const MOST_BYTES = 16 * 1024 * 1024

/**
 * A file's text; undefined if there is none or agents may not read it. Reads only the first `startBytes` if given, and otherwise throws if
 * the file is too large to be such a text.
 */
export async function toldText(file: string, startBytes?: number): Promise<string | undefined> {
  const handle = await openToRead(file, READ_FLAGS, startBytes === undefined ? MOST_BYTES : Infinity).catch(undefinedIfMissing)
  if (!handle) return undefined
  try {
    if (!mayBeTold(file, handle.fd)) return undefined
    if (startBytes === undefined) return textToShow(await handle.readFile())
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(startBytes), 0, startBytes, 0)
    return textToShow(buffer.subarray(0, bytesRead), true)
  } finally {
    await handle.close()
  }
}

/** The synchronous form. */
export function toldTextNow(file: string): string | undefined {
  let descriptor: number | undefined
  try {
    descriptor = openFileNow(file, READ_FLAGS, MOST_BYTES)
    return mayBeTold(file, descriptor) ? textToShow(readFileSync(descriptor)) : undefined
  } catch (error) {
    return undefinedIfMissing(error)
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
}

export function undefinedIfMissing(error: unknown): undefined {
  if (codeOf(error) !== 'ENOENT') throw error
}

function mayBeTold(file: string, descriptor: number): boolean {
  // Until a workspace is open, no agent is told anything.
  if (!hasWorkspaceConfig()) return true
  // Check the file that is already open, since it can't be swapped any more.
  const place = whereIsOpen(descriptor, file)
  const { rootDir } = getWorkspaceConfig()
  const realRoot = canonicalizeThroughMissing(rootDir)
  if (realRoot !== null && place === path.join(realRoot, path.relative(rootDir, file))) return true
  return isOpenToAgents(place, 'read')
}
