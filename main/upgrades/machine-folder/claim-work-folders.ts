import { randomBytes } from 'node:crypto'
import { mkdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync, type JsonRecordRead } from '@tesselwick/workspace/lib/files/json-record.ts'
import { namesIn } from '@tesselwick/workspace/lib/files/names-in.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { homeDataLayout, WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

const RANDOM_TRIES = 20
const SUFFIX_LENGTH = 6

type Claiming = {
  /** The folder with the workspace's chats. */
  chatsDir: string
  home?: string
  /** Returns the readable part of the name. This and `workspaceId` are only called if a new name is needed. */
  label: () => string
  machineDir: string
  random?: () => string
  workspaceId: () => string
}

/**
 * Returns this computer's folder for the work of the workspace's chats. Creating the folder reserves it, so that two workspaces or two
 * copies of the app never share one. The name is stored in the machine folder, so it stays the same if the workspace is renamed or moved.
 */
export function claimWorkFolders(given: Claiming): { done: string[]; workFoldersDir: string } {
  const { chatsDir, home, label, machineDir, random = () => randomBytes(4).toString('hex'), workspaceId } = given
  const { workDir } = homeDataLayout(home)
  const record = recordIn(machineDir)
  const read = readJsonRecordSync(record)
  const known = nameIn(read)
  if (known !== undefined) return { done: [], workFoldersDir: path.join(workDir, known) }

  const found = read.kind === 'missing' ? undefined : folderWorkedIn({ chatsDir, machineDir, workDir })
  const readable = label().replace(/\W+/g, '-')
  const named = (suffix: string) => path.join(workDir, `${readable}-${suffix}`)
  const done: string[] = []
  try {
    if (read.kind === 'unreadable') setAsideDamaged(record, read.cause)
    mkdirSync(workDir, { recursive: true })
    const suffixes = [workspaceId().slice(-SUFFIX_LENGTH).toLowerCase(), ...Array.from({ length: RANDOM_TRIES }, random)]
    const claimed = found ?? suffixes.map(named).find(isMade)
    if (claimed !== undefined) {
      updateJsonRecordSync(record, () => ({ name: path.basename(claimed) }))
      return { done: [`work folders are in ${claimed}`], workFoldersDir: claimed }
    }
  } catch (error) {
    done.push(`could not settle the work folders: ${String(error)}`)
  }
  // If the name is taken, the folder may belong to another workspace.
  const workFoldersDir = found ?? named(random())
  return { done: [...done, `work folders are in ${workFoldersDir} for now`], workFoldersDir }
}

const recordIn = (machineDir: string) => path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.workFolders)

function nameIn(read: JsonRecordRead): string | undefined {
  const name = read.kind === 'read' ? read.record.name : undefined
  return typeof name === 'string' && /^[\w-]+$/.test(name) ? name : undefined
}

/** Sets a damaged record aside. If the file merely can't be read, it may be intact, so this throws instead. */
function setAsideDamaged(record: string, cause: unknown): void {
  if (codeOf(cause) !== undefined) throw cause
  renameSync(record, `${record}.damaged`)
}

/**
 * Finds the folder in which the workspace's chats have worked, if the record was lost. Never returns another workspace's folder, nor one of
 * several candidates, because a second copy of the app may have worked for the same chats.
 */
function folderWorkedIn({ chatsDir, machineDir, workDir }: Pick<Claiming, 'chatsDir' | 'machineDir'> & { workDir: string }) {
  const machines = path.dirname(machineDir)
  const taken = new Set(namesIn(machines).map((machine) => nameIn(readJsonRecordSync(recordIn(path.join(machines, machine))))))
  const chats = new Set(namesIn(chatsDir))
  const [found, ...others] = namesIn(workDir)
    .filter((name) => !taken.has(name))
    .map((name) => path.join(workDir, name))
    .filter((folder) => namesIn(folder).some((chat) => chats.has(chat)))
  return others.length ? undefined : found
}

/** Creates a folder. Returns false if it already existed. */
function isMade(folder: string): boolean {
  try {
    mkdirSync(folder)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}
