import path from 'node:path'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { z } from 'zod'
import { workspaceSkillsDir } from '../../base/skills/skill-sources.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../../base/files/identity.ts'
import { listMemories } from '../../memories/memories.ts'
import { projectsFolderIn, readProjects } from '../../projects/projects/read-projects.ts'
import { sharedEntries } from '../../shell/file-system/shared-folder.ts'
import { standingInstructions } from '../../shell/file-system/standing-instructions.ts'

const text = z.string().optional()
const onDisk = { name: z.string(), identity: z.object({ dev: z.number(), ino: z.string(), born: text }).nullable() }
/** The person's projects, memories and skills, and the instructions for all chats. */
export const SetupSchema = z.object({
  instructions: z.string().nullable(),
  projects: z.array(z.object({ ...onDisk, id: z.string(), color: text, emoji: text, icon: text, instructions: text })),
  memories: z.array(z.object({ ...onDisk, text: z.string(), isUnread: z.literal(true).optional() })),
  skills: z.array(z.object(onDisk)),
})
export type Setup = z.infer<typeof SetupSchema>

export async function readSetup(): Promise<Setup> {
  const { rootDir } = getWorkspaceConfig()
  await untilDiskAnswers(rootDir)
  const [projects, memories, skills] = await Promise.all([readProjects(rootDir), listMemories(memoryFolder()), skillFolders()])
  return {
    instructions: standingInstructions(),
    projects: await Promise.all(
      projects.map(async ({ color, emoji, icon, id, instructions, name }) => ({
        id,
        name,
        ...(color && { color }),
        ...(emoji && { emoji }),
        ...(icon && { icon }),
        ...(instructions && { instructions }),
        identity: await known(path.join(projectsFolderIn(rootDir), name)),
      })),
    ),
    memories: await Promise.all(
      memories.map(async ({ isUnread, name, path: file, text }) => ({
        name,
        text,
        identity: await known(file),
        ...(isUnread && { isUnread }),
      })),
    ),
    skills,
  }
}

/** The workspace's own skills. */
async function skillFolders(): Promise<Setup['skills']> {
  const folder = workspaceSkillsDir(getWorkspaceConfig())
  const entries = sharedEntries(getWorkspaceConfig().rootDir, folder)
  return Promise.all(
    entries.filter((entry) => !entry.isFile()).map(async ({ name }) => ({ name, identity: await known(path.join(folder, name)) })),
  )
}

/** What can't be looked at now is known only by its name. */
async function known(place: string): Promise<FileIdentity | null> {
  const identity = await identityOf(place).catch(() => null)
  return identity && { dev: identity.dev, ino: identity.ino, ...(identity.born !== undefined && { born: identity.born }) }
}

type Thing = Setup['skills'][number] & { id?: string; isUnread?: true | undefined }
/** What a thing was before a turn and is after it. One of them is missing if the thing is new or gone. `latest` is the last that is known. */
type Pair<Of> = { was?: Of; is?: Of; latest: Of }

/**
 * Finds each thing again, whatever its name is now: by its id, or else by its file or folder. A file that was saved is a new one, so a thing
 * without an id is also known by its name. Leaves out what couldn't be read, because nobody knows whether that has changed.
 */
export function pairsOf<Of extends Thing>(before: readonly Of[], now: readonly Of[]): Pair<Of>[] {
  const left = new Set(now)
  const matches = [
    (was: Of, is: Of) => (was.id === undefined ? was.name === is.name : was.id === is.id),
    (was: Of, is: Of) => isSameFileIdentity(was.identity, is.identity),
  ]
  const found = new Map<Of, Of>()
  for (const isSame of matches)
    for (const was of before) {
      const is = found.has(was) ? undefined : Array.from(left).find((each) => isSame(was, each))
      if (is) found.set(was, is)
      if (is) left.delete(is)
    }
  const pairs: Pair<Of>[] = [
    ...before.map((was) => ({ was, is: found.get(was), latest: found.get(was) ?? was })),
    ...Array.from(left, (is) => ({ is, latest: is })),
  ]
  return pairs.filter(({ is, was }) => !is?.isUnread && !was?.isUnread)
}
