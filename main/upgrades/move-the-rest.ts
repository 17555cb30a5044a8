import { lstatSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { codeOf, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { asBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import {
  MEMORY_FOLDER_NAME,
  PRIVATE_FOLDER_NAME,
  PROJECT_FILE_NAME,
  SKILLS_FOLDER_NAME,
} from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { whyNameRefused } from '../files/finder-placing/disk-names.ts'
import { measureTree, type LeftBehind } from '../files/finder-placing/trees.ts'
import { isMemoryFileName } from '../memories/memories.ts'
import { PROJECT_ID_FILE_NAME, PROJECTS_FOLDER_NAME } from '../projects/projects/project.ts'
import { copyChecked, isCopyElsewhere } from './copy-checked.ts'
import { databaseOf, logsFirst, moveEntrySync, removeEmptyFolder, renameRetrying, setAside, temporaryCopyOf } from './move-entries.ts'
import { whyLeft } from './report.ts'
import type { Move } from './stored-paths.ts'

/** In a moved workspace's old folder, the prefix for originals that were copied to another disk. */
const ASIDE_PREFIX = `${PRIVATE_FOLDER_NAME}.moved-`
export const asideFolderIn = (folder: string, time: number): string => path.join(folder, `${ASIDE_PREFIX}${time}`)

/** Something of a workspace that a move couldn't bring over. It stays untouched in the old folder. */
type Unmoved = {
  /** Its path below the old folder, with one character for each byte, because some names are no valid text. Empty for all of that folder. */
  at: string
  /** Why, in a short sentence for the person. */
  reason: string
  /** Whether another attempt would read or write much in vain, such as on a damaged disk. Only the person starts one then. */
  isCostly?: boolean | undefined
  /** If the new disk was full, how much room it needs there. */
  bytes?: number | undefined
}

type Moving = {
  from: string
  to: string
  /** Receives the originals of whatever had to be copied. */
  aside: string
  /** Whether everything beside the data folder stays with the person. Of what the app knows there, the new folder gets copies. */
  isDataOnly?: boolean
  /** What an earlier move left. Without it, everything beside the data folder is moved. */
  only?: readonly Unmoved[]
  /** Called before files move under new names, because others in the new folder have theirs. */
  noteMoves: (moves: readonly Move[]) => void
}

const FULL: ReadonlySet<string | undefined> = new Set(['EDQUOT', 'ENOSPC'])

const bytesOf = (place: string) => Buffer.from(place, 'latin1')
/** The path of something `Unmoved`, for people and other programs. */
export const unmovedPath = (from: string, { at }: Pick<Unmoved, 'at'>): string => path.join(from, bytesOf(at).toString())

const found = (place: string) => lstatSync(bytesOf(place), { throwIfNoEntry: false })
const isFolder = (place: string) => found(place)?.isDirectory() ?? false

/**
 * Moves what is beside a workspace's data folder to its new folder, in which that already is. If a name is taken there, the arriving file
 * gets a free one. Returns what couldn't be moved. Throws only if the new folder isn't there any more, for the next launch to continue.
 */
export function moveTheRest({ aside, from, isDataOnly = false, noteMoves, only, to }: Moving): Unmoved[] {
  const unmoved: Unmoved[] = []
  const [source, target, gone] = [from, to, aside].map(asBytes)
  const leave = (at: string, reason: string, code: string | undefined) => {
    const isFull = FULL.has(code)
    unmoved.push({
      at,
      reason,
      ...((isFull || code === 'EIO') && { isCostly: true }),
      ...(isFull && { bytes: bytesIn(path.join(source, at)) }),
    })
  }
  // A disk can be unplugged at any time. Without this, its files would land in the empty folder where it was.
  const checkTarget = () => {
    if (!isFolder(path.join(target, PRIVATE_FOLDER_NAME))) throw new GoneError(`${to} isn't there any more`)
  }
  const leaveFailed = (at: string, error: unknown) => {
    if (error instanceof GoneError) throw error
    checkTarget()
    const refused = whyNameRefused(to, bytesOf(path.basename(at)).toString())
    leave(at, refused ? unsuitable(refused) : whyLeft(error), codeOf(error))
  }

  /** Moves some of a folder's entries to the same folder below the target. */
  function moveEntries(folder: string, names: string[]) {
    const own = new Set(names)
    const newNames = new Map<string, string>()
    // A database and its logs keep a common name.
    for (const [name, members] of Map.groupBy(names, (each) => databaseOf(each) ?? each)) {
      const endings = members.map((member) => member.slice(name.length))
      const canArrive = (free: string) => (ending: string) => {
        const [leaving, arrived] = [path.join(source, folder, name + ending), path.join(target, folder, free + ending)]
        if (!found(arrived)) return true
        // An earlier move was interrupted after copying it, or both are folders, which are merged.
        return isCopyElsewhere(bytesOf(leaving), bytesOf(arrived)) || (free === name && isFolder(leaving) && isFolder(arrived))
      }
      const isFree = (free: string) =>
        (free === name || !own.has(free)) &&
        (endings.includes('') || !found(path.join(target, folder, free))) &&
        endings.every(canArrive(free))
      try {
        let free = name
        for (let number = 2; !isFree(free); number++) free = numbered(name, number, isFolder(path.join(source, folder, name)))
        for (const ending of endings) newNames.set(name + ending, free + ending)
      } catch (error) {
        // For example, a number would make the name too long.
        for (const member of members) leaveFailed(path.join(folder, member), error)
      }
    }
    const renamed = Array.from(newNames).filter(([name, free]) => name !== free)
    const spelled = (...parts: string[]) => bytesOf(path.join(...parts)).toString()
    if (renamed.length)
      noteMoves(renamed.map(([name, free]) => ({ from: spelled(source, folder, name), to: spelled(target, folder, free) })))
    const failures = new Map<string, unknown>()
    for (const name of logsFirst(Array.from(newNames.keys()))) {
      const database = databaseOf(name) ?? name
      try {
        // Without its log, a database would lose its newest rows.
        if (failures.has(database)) throw failures.get(database)
        checkTarget()
        moveEntry(path.join(folder, name), path.join(folder, newNames.get(name) ?? name))
      } catch (error) {
        leaveFailed(path.join(folder, name), error)
        failures.set(database, error)
      }
    }
  }

  function moveEntry(at: string, newAt: string) {
    const [leaving, arriving, copied] = [path.join(source, at), path.join(target, newAt), path.join(gone, at)]
    const isTaken = found(arriving) !== undefined
    if (isTaken && isFolder(leaving)) {
      moveEntries(at, namesIn(leaving, at))
      return removeEmptyFolder(bytesOf(leaving))
    }
    if (isTaken) return setAside(bytesOf(leaving), bytesOf(copied))
    const inside: LeftBehind[] = []
    try {
      moveEntrySync(bytesOf(leaving), bytesOf(arriving), bytesOf(copied), (left) => inside.push(left))
      for (const { at: below, code, name, why } of inside)
        leave(path.join(at, below), why ? unsuitable(why) : whyLeft(withCode(code, name)), code)
    } catch (error) {
      // An incomplete copy would take up room.
      const partial = temporaryCopyOf(arriving)
      if (found(partial)) removeHeld(bytesOf(partial))
      throw error
    }
  }

  /** Lists what has to be moved. File managers make their own files anew. */
  function namesIn(folder: string, at: string): string[] {
    const names = readdirSync(bytesOf(folder), 'buffer').map((name) => name.toString('latin1'))
    return names.filter((name) => {
      if (!isFileManagerRecord(name)) return at !== '' || (name !== PRIVATE_FOLDER_NAME && !name.startsWith(ASIDE_PREFIX))
      if (at === '' || found(path.join(target, at, name))) rmSync(bytesOf(path.join(folder, name)), { force: true })
      return false
    })
  }

  /** Moves what is at these paths. The person may have moved or deleted some of it. */
  function moveSome(places: readonly string[]) {
    const there = places.filter((at) => found(path.join(source, at)))
    for (const [folder, its] of Map.groupBy(there, (at) => path.dirname(at))) {
      moveEntries(
        folder,
        its.map((at) => path.basename(at)),
      )
      for (let above = folder; above !== '.'; above = path.dirname(above)) removeEmptyFolder(bytesOf(path.join(source, above)))
    }
  }

  /** What is there already stays as it is. */
  function copySome(places: readonly string[]) {
    for (const at of places) {
      const arriving = path.join(target, at)
      if (found(arriving)) continue
      try {
        checkTarget()
        mkdirSync(bytesOf(path.dirname(arriving)), { recursive: true })
        const partial = bytesOf(temporaryCopyOf(arriving))
        copyChecked(bytesOf(path.join(source, at)), partial)
        renameRetrying(partial, bytesOf(arriving))
      } catch (error) {
        leaveFailed(at, error)
      }
    }
  }

  checkTarget()
  // The disk of the old folder may be unplugged.
  if (!isReachable(from)) return only ? [...only] : [{ at: '', reason: whyLeft(withCode('ENODEV', from)) }]
  if (!only || only.some(({ at }) => at === '')) {
    try {
      if (isDataOnly) copySome(knownBeside(source))
      else moveEntries('', namesIn(source, ''))
      moveSome(uncopiedAttachments(from, to).map((at) => path.join(PRIVATE_FOLDER_NAME, at)))
    } catch (error) {
      leaveFailed('', error)
    }
    return unmoved
  }
  const isStaying = ({ at }: Unmoved) => isDataOnly && !at.startsWith(PRIVATE_FOLDER_NAME + path.sep)
  copySome(only.filter(isStaying).map(({ at }) => at))
  moveSome(only.filter((each) => !isStaying(each)).map(({ at }) => at))
  return unmoved
}

const namesBelow = (folder: string, at: string): string[] => {
  try {
    return readdirSync(bytesOf(path.join(folder, at)), 'buffer').map((name) => path.join(at, name.toString('latin1')))
  } catch {
    // It isn't there, or can't be read.
    return []
  }
}

/** What the app reads beside the data folder: memories, skills, and the two files that make a folder a project. */
function knownBeside(folder: string): string[] {
  const memories = namesBelow(folder, MEMORY_FOLDER_NAME).filter((at) => isMemoryFileName(path.basename(at)))
  const skills = namesBelow(folder, SKILLS_FOLDER_NAME).filter((at) => found(path.join(folder, at, 'SKILL.md')))
  const projects = namesBelow(folder, PROJECTS_FOLDER_NAME).flatMap((at) =>
    [PROJECT_ID_FILE_NAME, PROJECT_FILE_NAME].map((name) => path.join(at, name)),
  )
  return [...memories, ...skills, ...projects].filter((at) => found(path.join(folder, at)))
}

/** Whether something in the data folder may come later than the rest. Without anything else in there, chats would be lost or wrong. */
export const isAttachment = (at: string): boolean => /^chats\/[^/]+\/attachments(\/|$)/.test(at)

/** The attachments that the data folder's copy lacks, by their paths below that folder, with one character for each byte. */
export function uncopiedAttachments(from: string, to: string): string[] {
  const [source, target] = [from, to].map((folder) => path.join(asBytes(folder), PRIVATE_FOLDER_NAME))
  // What can't be read wasn't copied either.
  const namesAt = (at: string) => namesBelow(source, at)
  const missingAt = (at: string): string[] => {
    if (!found(path.join(target, at))) return [at]
    return isFolder(path.join(source, at)) ? namesAt(at).flatMap(missingAt) : []
  }
  // Chats that are gone from the new place have been deleted there.
  const chats = namesAt('chats').filter((chat) => found(path.join(target, chat)))
  return chats.flatMap(namesAt).filter(isAttachment).flatMap(missingAt)
}

class GoneError extends Error {}

function isReachable(folder: string) {
  try {
    return statSync(folder).isDirectory()
  } catch {
    return false
  }
}

function bytesIn(place: string) {
  try {
    return measureTree({ at: bytesOf(place) }).bytes
  } catch {
    // Part of it can't be read.
    return undefined
  }
}

/** `why` is the second half of a sentence. */
const unsuitable = (why: string) => `It can’t be in the new folder: ${why}.`

function numbered(name: string, number: number, isWhole: boolean): string {
  const { ext, name: stem } = isWhole ? { ext: '', name } : path.parse(name)
  return `${stem} ${number}${ext}`
}
