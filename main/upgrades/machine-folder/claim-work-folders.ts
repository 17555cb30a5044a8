import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { homeDataLayout, WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

const RANDOM_TRIES = 20
const SUFFIX_LENGTH = 6

type Claiming = {
  home?: string
  /** The readable part of the name. This and the next are asked only when a name must be made. */
  label: () => string
  machineDir: string
  random?: () => string
  workspaceId: () => string
}

/**
 * The folder of this computer in which the workspace's chats work. Making it is the claim: two workspaces, or two copies of the app,
 * never share one. A workspace that gets another name or place keeps it, since its machine folder names it.
 */
export function claimWorkFolders(given: Claiming): { done: string[]; workFoldersDir: string } {
  const { home, label, machineDir, random = () => randomBytes(4).toString('hex'), workspaceId } = given
  const { workDir } = homeDataLayout(home)
  const record = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.workFolders)
  const read = readJsonRecordSync(record)
  const known = read.kind === 'read' ? read.record.name : undefined
  if (typeof known === 'string' && /^[\w-]+$/.test(known)) return { done: [], workFoldersDir: path.join(workDir, known) }

  const readable = label().replace(/\W+/g, '-')
  const named = (suffix: string) => path.join(workDir, `${readable}-${suffix}`)
  const done: string[] = []
  try {
    // Nobody can say whose folders a damaged record named.
    if (read.kind === 'unreadable') throw read.cause
    mkdirSync(workDir, { recursive: true })
    const suffixes = [workspaceId().slice(-SUFFIX_LENGTH).toLowerCase(), ...Array.from({ length: RANDOM_TRIES }, random)]
    const claimed = suffixes.map(named).find(isMade)
    if (claimed !== undefined) {
      updateJsonRecordSync(record, () => ({ name: path.basename(claimed) }))
      return { done: [`work folders are in ${claimed}`], workFoldersDir: claimed }
    }
  } catch (error) {
    done.push(`could not settle the work folders: ${String(error)}`)
  }
  // A name that is taken may be another workspace's.
  const workFoldersDir = named(random())
  return { done: [...done, `work folders are in ${workFoldersDir} for now`], workFoldersDir }
}

/** Whether the folder was made now, and not there before. */
function isMade(folder: string): boolean {
  try {
    mkdirSync(folder)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}
