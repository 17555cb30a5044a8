import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { ORPCError } from '@orpc/server'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { refusalWords } from '@tesselwick/shared/refusing-disk.ts'
import { leaveDeletedProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { listChats } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { codeOf, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { noteRefusal } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { startWatching } from '@tesselwick/workspace/lib/records/arrivals/start-watching.ts'
import { hearDisks, isOnSilentDisk } from '../base/disks/silent-disks.ts'
import { announcePersonsFile } from '../base/files/persons-files.ts'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { procedure, type ErrorMakers } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { endingWhatLosesFolders } from '../shell/processes/closed-folders.ts'
import { everyProjectsFolderPaths, projectsWithFolders } from '../permissions/grants/project-folders.ts'
import { makeAtHome } from '../permissions/grants/project-homes.ts'
import { readPermissionSettings, updatePermissionSettings } from '../permissions/settings.ts'
import { toSentence } from '../files/actions/file-actions.ts'
import { FileIdentitySchema } from '../base/files/identity.ts'
import { whyFailed } from '../files/actions/why-failed.ts'
import { forgetMemories, listMemories, restoreMemory } from '../memories/memories.ts'
import type { Memory } from '../memories/memory.ts'
import { listMemorySources } from '../memories/memory-sources.ts'
import {
  createProjectNow,
  followingRename,
  ProjectNameError,
  requireRead,
  UnreadProjectError,
  updateProjectNow,
} from './projects/change-projects.ts'
import type { Project } from './projects/project.ts'
import { listProjects, projectsFolderIn, readProjectFolder, readProjectsAndIds } from './projects/read-projects.ts'

/** A project as windows see it. Leaves out what other programs store in its file. */
export type ListedProject = Omit<Project, 'created' | 'folders' | 'legacyId' | 'others' | 'unsaved'> & {
  /** The folders that its chats may use on this computer. A missing one may come back, and a closed one may become readable. */
  folders?: { path: string; isClosed?: true; isMissing?: true }[]
  /** In milliseconds. */
  created: number
  /** The project's own folder on this computer. */
  folder: string
}

const listed = ({ created, folders, legacyId: _legacy, others: _others, unsaved: _unsaved, ...project }: Project): ListedProject => ({
  ...project,
  created: created.getTime(),
  ...(folders && { folders: folders.map(({ path: at }) => ({ path: at, ...stateOf(at) })) }),
  folder: path.join(projectsFolderIn(getWorkspaceConfig().rootDir), project.name),
})

const text = z.string()
const looks = { about: text.optional(), color: text.optional(), emoji: text.optional(), icon: text.optional() }
const ofProject = z.object({ id: text })
const onChange: Subscribe = (told) => publisher.subscribe('projects.changed', told)
const GONE = 'That project is no longer there'

const changing = procedure.errors({
  /** The instructions have changed since the person started editing them. */
  CONFLICT: { data: z.object({ instructions: z.string() }) },
})

async function listedProjects(): Promise<ListedProject[]> {
  // While the workspace is away, windows keep the projects that they know.
  await untilDiskAnswers(getWorkspaceConfig().rootDir)
  await stat(workspaceLayout(getWorkspaceConfig().rootDir).dataDir)
  const projects = await listProjects()
  await hearDisks(projects.flatMap(({ folders = [] }) => folders.map(({ path: at }) => at)))
  return projects.map(listed)
}

const projectOf = async (id: string) => (await listedProjects()).find((each) => each.id === id)

type Refusals = Pick<ErrorMakers, 'INVALID_INPUT' | 'STORAGE_ERROR'>

/** Runs `work`. If a name, a project or the disk refuses it, the error says why. */
async function refusable<Answer>(errors: Refusals, work: () => Answer | Promise<Answer>): Promise<Answer> {
  try {
    return await work()
  } catch (error) {
    if (error instanceof ProjectNameError || error instanceof UnreadProjectError)
      throw errors.INVALID_INPUT({ message: error.message, cause: error })
    const { dataDir } = workspaceLayout(getWorkspaceConfig().rootDir)
    // Without a file or folder of the project, the disk may still be there.
    const isOfDisk = !(error instanceof ORPCError) && !(codeOf(error) === 'ENOENT' && existsSync(dataDir))
    const why = isOfDisk ? noteRefusal(dataDir, error) : undefined
    throw why ? errors.STORAGE_ERROR({ message: `${refusalWords({ why })}.`, cause: error }) : error
  }
}

const ANSWERS_WITHIN_MS = 2000

/** Like `refusable`, for what the person has written. If the disk gives no answer, their window has to know, so that it keeps the words. */
const saving = <Answer>(errors: Refusals, work: () => Answer | Promise<Answer>): Promise<Answer> =>
  refusable(errors, async () => {
    const isSilent = () => withCode('ETIMEDOUT', 'the disk gives no answer')
    await withinTimeout(untilDiskAnswers(getWorkspaceConfig().rootDir), ANSWERS_WITHIN_MS, isSilent)
    return work()
  })

/** What projects need of the drafts' store. */
export type ProjectDrafts = {
  /** Moves a project's drafts to another project, or out of any with null. */
  moveProjectDrafts: (from: string, to: string | null) => void | Promise<void>
  /** Files the drafts of a deleted project under it again. */
  returnProjectDrafts: (project: string) => void | Promise<void>
}

export const projectProcedures = (drafts: Pick<ProjectDrafts, 'moveProjectDrafts'>) => ({
  list: procedure.handler(({ errors }) => refusable(errors, listedProjects)),
  events: {
    /** Yields a number at once and another one after every change. */
    changed: procedure.handler(async function* ({ signal }) {
      let revision = 0
      for await (const now of liveRead({ changes: [onChange], read: () => ++revision, signal })) yield { revision: now }
    }),
  },
  create: procedure.input(z.object({ name: text, ...looks, instructions: text.optional() })).handler(async ({ errors, input }) => {
    const { project, was } = await saving(errors, () => createProjectNow(input))
    if (was === 'in use') throw errors.INVALID_INPUT({ message: `There is already a project called “${project.name}”`, cause: undefined })
    announcePersonsFile({ at: path.join(projectsFolderIn(getWorkspaceConfig().rootDir), project.name) })
    return (await projectOf(project.id)) ?? listed(project)
  }),
  update: changing
    .input(ofProject.extend({ name: text.optional(), ...looks, instructions: z.object({ was: text, now: text }).optional() }))
    .handler(({ errors, input: { id, instructions, ...change } }) =>
      saving(errors, async () => {
        const before = await projectOf(id)
        // Somebody may have deleted the project while the person was writing. Its folder still takes the words.
        if (!before || (before.retired && !instructions)) throw errors.NOT_FOUND({ message: GONE, cause: undefined })
        await followingRename(id, change.name, () => {
          // Read immediately before writing, so that nothing can change in between.
          const { file, unread } = readProjectFolder(before.folder) ?? {}
          if (instructions && !unread) {
            const held = file?.instructions ?? ''
            const wanted = instructions.now.trim()
            if (held !== instructions.was.trim() && held !== wanted) {
              throw errors.CONFLICT({ message: 'These were changed elsewhere while you wrote.', data: { instructions: held } })
            }
          }
          updateProjectNow(id, { ...change, ...(instructions && { instructions: instructions.now }) })
        })
        const after = await projectOf(id)
        if (!after) throw errors.NOT_FOUND({ message: GONE, cause: undefined })
        return after
      }),
    ),
  /** Adds a folder on this computer to the project, or removes it. */
  setFolder: procedure.input(ofProject.extend({ path: text, isIn: z.boolean() })).handler(async ({ errors, input }) => {
    const project = await projectOf(input.id)
    if (!project || project.retired) throw errors.NOT_FOUND({ message: GONE, cause: undefined })
    await hearDisks([input.path])
    const refusal = refusalOf(input.path)
    if (input.isIn && refusal) throw errors.INVALID_INPUT({ message: refusal, cause: undefined })
    // The folders are granted to this id, so it must stay.
    await readProjectsAndIds(getWorkspaceConfig().rootDir, new Set([input.id]))
    if (input.isIn) await makeAtHome(project)
    await endingWhatLosesFolders(() =>
      updatePermissionSettings((settings) => {
        const held = everyProjectsFolderPaths(settings.projects).get(input.id) ?? []
        const paths = input.isIn ? [...held, input.path] : held.filter((folder) => folder !== input.path)
        return { ...settings, projects: projectsWithFolders(settings.projects, input.id, paths, new Date()) }
      }),
    )
    publisher.publish('projects.changed', null)
    return (await projectOf(input.id)) ?? project
  }),
  /**
   * Deletes the project. Its chats and drafts stay, without a project, and so does its folder. If the project is put back, so are they. If
   * this is interrupted, the project can be deleted again.
   */
  delete: procedure.input(ofProject).handler(async ({ errors, input: { id } }) => {
    const project = await projectOf(id)
    if (!project || project.retired) throw errors.NOT_FOUND({ message: GONE, cause: undefined })
    await refusable(errors, () => requireRead(project))
    await endingWhatLosesFolders(async () => {
      const chats = (await listChats()).filter((chat) => chat.project === id)
      const unfiled = await Promise.all(chats.map((chat) => leaveDeletedProject(chat.id)))
      if (unfiled.includes(false)) throw errors.STORAGE_ERROR({ message: 'Some of its chats couldn’t be changed', cause: undefined })
      await drafts.moveProjectDrafts(id, null)
      if (!everyProjectsFolderPaths(readPermissionSettings().projects).has(id)) return
      await updatePermissionSettings((settings) => ({
        ...settings,
        projects: projectsWithFolders(settings.projects, id, [], new Date()),
      }))
    })
    updateProjectNow(id, { retired: true })
  }),
})

/** What the person is told if a folder can't be added. */
function refusalOf(folder: string): string | undefined {
  if (isOnSilentDisk(folder)) return 'The disk or server with that folder isn’t responding'
  const { isClosed, isMissing } = stateOf(folder)
  if (isMissing) return 'That folder is not there'
  return isClosed && 'You don’t have permission to open that folder'
}

/** Why the project's chats can't use a folder, if they can't. */
function stateOf(folder: string): { isClosed?: true; isMissing?: true } {
  if (isOnSilentDisk(folder)) return { isMissing: true }
  try {
    if (!path.isAbsolute(folder) || !statSync(folder).isDirectory()) return { isMissing: true }
    accessSync(folder, constants.R_OK | constants.X_OK)
    return {}
  } catch (error) {
    return codeOf(error) === 'EACCES' ? { isClosed: true } : { isMissing: true }
  }
}

const MEMORIES_RECHECK_MS = 60_000
/** The person may edit memories in any program. */
const onMemoryFiles: Subscribe = (told) => startWatching(memoryFolder(), { depth: 0, recheckMs: MEMORIES_RECHECK_MS }, told)

const ForgottenSchema = z.object({
  name: text,
  at: z.number(),
  chat: ChatIdSchema.optional(),
  identity: FileIdentitySchema,
})

/** How much of a memory Settings shows. Texts written by the person can be longer. */
const SHOWN_LENGTH = 4000
const shownMemory = (memory: Memory): Memory =>
  memory.text.length > SHOWN_LENGTH ? { ...memory, text: `${startOfText(memory.text, SHOWN_LENGTH)}…` } : memory

/** What the agent remembers about the person, for Settings. */
export const memories = {
  live: {
    list: procedure.handler(({ signal }) => {
      const changes: Subscribe[] = [(told) => publisher.subscribe('memory.changed', told), onMemoryFiles]
      const read = async () => ({ dir: memoryFolder(), memories: (await listMemories(memoryFolder())).map(shownMemory) })
      return distinct(liveRead({ changes, read, signal }))
    }),
  },
  /** Moves memories to the trash, or deletes them `forGood` after that was refused. Returns them, so that they can be put back. */
  forget: procedure
    .input(z.object({ names: z.array(text), forGood: z.boolean().optional() }))
    .handler(async ({ errors, input: { forGood, names } }) => {
      try {
        return await forgetMemories(memoryFolder(), names, { forGood })
      } catch (error) {
        const noTrash = noTrashIn(error)
        if (!noTrash) throw error
        throw errors.NO_TRASH({ message: toSentence(await whyFailed(noTrash, memoryFolder())), cause: error })
      }
    }),
  /** If a name has been used again since, the newer memory stays. */
  putBack: procedure.input(z.object({ memories: z.array(ForgottenSchema) })).handler(async ({ input }) => {
    for (const memory of input.memories) await restoreMemory(memoryFolder(), memory)
  }),
  sources: procedure.handler(() => listMemorySources()),
}
