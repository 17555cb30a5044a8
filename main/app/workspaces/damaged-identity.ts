import { readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { readJsonRecordSync, type JsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { replaceOwnFileSync } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { identityFile, WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { logger } from '../../base/logger.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { workspaceMachineDirOf } from './machine-folder.ts'
import { readRegistry } from './registry/registry.ts'

// A power loss or a sync service can leave a workspace's identity file empty or cut off. Without it, nobody knows whose keys belong to the
// workspace, so it can't be opened.

/** While a sync service still brings files, the whole one may be among them. */
const QUIET_MS = 60_000

const textOf = (record: JsonRecord) => `${JSON.stringify(record, null, 2)}\n`
const copyIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.identityCopy)

/** Copies the identity of a workspace that has opened to this computer's part of it. */
export function keepIdentityCopy(workspace: { machineDir: string; path: string }): void {
  const copy = copyIn(workspace.machineDir)
  const [now, before] = [identityFile(workspace.path), copy].map((file) => readJsonRecordSync(file))
  if (now.kind !== 'read' || (before.kind === 'read' && isDeepStrictEqual(before.record, now.record))) return
  try {
    writeWholeFile(copy, textOf(now.record))
  } catch (error) {
    // The workspace itself is fine. The next start tries again.
    logger.warn('The workspace’s identity could not be copied', error)
  }
}

type Damaged = { folder: string; id: string; userDataDir: string }

/**
 * Writes a damaged identity again from its copy, and keeps the damaged file beside it. Without a copy, only the id is known, so the person has
 * to agree (`isAgreed`). Returns whether it was written. Leaves a file that may still arrive or that the disk doesn't let this process read.
 */
export function mendIdentity(damaged: Damaged, isAgreed = false): boolean {
  const known = whatIsKnown(damaged)
  if (!known || (known.isIdOnly && !isAgreed)) return false
  const file = identityFile(damaged.folder)
  replaceOwnFileSync(file, textOf(known.record), { setAside: `${file}.unreadable-${Date.now()}` })
  return true
}

/** Whether a damaged identity can only be written again if the person agrees. */
export const mayMendIdentity = (damaged: Damaged): boolean => whatIsKnown(damaged)?.isIdOnly === true

function whatIsKnown({ folder, id, userDataDir }: Damaged): { record: JsonRecord; isIdOnly: boolean } | undefined {
  const workspaceId = readRegistry(userDataDir).workspaces.find((entry) => entry.id === id)?.workspaceId
  if (workspaceId === undefined || !isDamaged(identityFile(folder)) || !isQuiet(workspaceLayout(folder).dataDir)) return undefined
  const copy = readJsonRecordSync(copyIn(workspaceMachineDirOf(userDataDir, id)))
  if (copy.kind === 'read' && copy.record.id === workspaceId) return { record: copy.record, isIdOnly: false }
  // The next launch then finds out how far the workspace has been upgraded.
  return { record: { id: workspaceId, name: path.basename(folder), color: 'gray' }, isIdOnly: true }
}

/** Whether the file can be read but isn't what it should be. A disk that refuses says nothing about the file. */
function isDamaged(file: string): boolean {
  let text: string
  try {
    text = readWholeNow(file).toString()
  } catch {
    return false
  }
  try {
    return !isRecord(JSON.parse(text))
  } catch {
    return true
  }
}

/** Whether nothing in a folder has changed for a while. A clock that was wrong may have dated a change in the future. */
function isQuiet(folder: string): boolean {
  try {
    const isOld = (place: string) => {
      const { ctimeMs, mtimeMs } = statSync(place)
      return [ctimeMs, mtimeMs].every((time) => Math.abs(Date.now() - time) > QUIET_MS)
    }
    const entries = readdirSync(folder, { withFileTypes: true })
    return (
      isOld(folder) &&
      entries.every((entry) => {
        const place = path.join(folder, entry.name)
        return entry.isDirectory() ? isQuiet(place) : entry.isSymbolicLink() || isOld(place)
      })
    )
  } catch {
    // Something has just gone, or can't be read.
    return false
  }
}
