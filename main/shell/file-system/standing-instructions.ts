import { lstatSync, statSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { PROJECT_FILE_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { toldTextNow } from './told-text.ts'

// All chats follow the instructions at the top of the workspace, so it must be known which of them an agent wrote. Agents change them only
// in ways that pass through here. Their other programs can't, and whatever else changes the file is the person's doing.

export const standingInstructionsPath = (): string => path.join(getWorkspaceConfig().rootDir, PROJECT_FILE_NAME)

/** Null if there are none that agents may read. */
export function standingInstructions(): string | null {
  try {
    return toldTextNow(standingInstructionsPath()) ?? null
  } catch (error) {
    // An agent could put a pipe or a huge file there. The turn's other changes must still be shown.
    if (['EFBIG', 'EISDIR'].includes(codeOf(error) ?? '')) return null
    throw error
  }
}

export type InstructionsText = { before: string | null; after: string | null }
/** Keeps in mind what an agent has just changed in the instructions. */
export const noteAgentsInstructions = joint('noteAgentsInstructions', async (_change: InstructionsText): Promise<void> => {})

/** Runs work of an agent's that may change these places and what they contain, and notes what it did to the instructions. */
export async function notingInstructions<Answer>(places: readonly string[], work: () => Promise<Answer>): Promise<Answer> {
  if (!places.length || !hasWorkspaceConfig()) return work()
  const before = look()
  try {
    return await work()
  } finally {
    const after = stampOf(before.file) === before.stamp ? before : look()
    if (after.text !== before.text && [before, after].some((each) => places.some((place) => isAround(place, each))))
      await noteAgentsInstructions()({ before: before.text, after: after.text })
  }
}

/**
 * The same for programs in a sandbox that outlast no command, such as an app's server. A sandbox holds only a file that is there, has no other
 * name and is no link: whoever changes that is the person.
 */
export function notingUnheldInstructions<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const stats = hasWorkspaceConfig() ? lstatSync(standingInstructionsPath(), { throwIfNoEntry: false }) : undefined
  return stats?.isFile() && stats.nlink === 1 ? work() : notingInstructions([standingInstructionsPath()], work)
}

type Look = { file: string; stamp: string; real: string | null; text: string | null }
/** Spares reading the file before and after each of thousands of changes. */
let last: Look | undefined

function look(): Look {
  const file = standingInstructionsPath()
  const stamp = stampOf(file)
  if (last?.file !== file || last.stamp !== stamp)
    last = { file, stamp, real: canonicalizeThroughMissing(file), text: stamp ? standingInstructions() : null }
  return last
}

function stampOf(file: string): string {
  try {
    const stats = statSync(file, { bigint: true, throwIfNoEntry: false })
    return stats ? [stats.dev, stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join(' ') : ''
  } catch {
    // A link that leads nowhere, or a disk that is away.
    return ''
  }
}

/** Whether the instructions lie at a place or in it. The place may itself be a link, or be what such a link was replaced with. */
function isAround(place: string, { file, real }: Look): boolean {
  const own = path.join(canonicalizeThroughMissing(path.dirname(file)) ?? path.dirname(file), path.basename(file))
  const [folder, target] = [path.dirname(place), place].map((each) => canonicalizeThroughMissing(each))
  const named = folder === null ? place : path.join(folder, path.basename(place))
  return [named, target ?? named].some((around) => isAtOrIn(around, own) || (real !== null && isAtOrIn(around, real)))
}
