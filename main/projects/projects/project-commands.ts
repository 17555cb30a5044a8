import type { ProjectFieldChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { foldCase } from '@tesselwick/shared/folder-names.ts'
import { z } from 'zod'
import { CapabilityFailure, defineCapability, type Where } from '../../agent-tools/capabilities/capability.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { projectsDir } from '../../permissions/places/output-folder.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { requireTurn } from '../../shell/processes/left/turn-of-call.ts'
import { recordProjectChange } from '../../base/turns/setup-changes.ts'
import { updateProjectNow } from './change-projects.ts'
import type { Project } from './project.ts'
import { readProjects } from './read-projects.ts'

// Agents create and edit projects as folders, with ordinary file operations. These commands are for what a folder can't express.

const CHATS: Where = { roles: ['chat'] }
const all = () => readProjects(getWorkspaceConfig().rootDir)

const ListedProjectSchema = z.object({
  id: z.string(),
  name: z.string(),
  about: z.string().optional(),
  retired: z.literal(true).optional(),
})

const listing = defineCapability({
  name: 'projects.list',
  summary: "The user's projects, each with what it is about.",
  input: z.object({}),
  output: z.array(ListedProjectSchema),
  where: CHATS,
  run: async () =>
    (await all()).map(({ about, id, name, retired }) => ({ id, name, ...(about && { about }), ...(retired && { retired }) })),
  text(projects) {
    if (!projects.length) return 'There are no projects.'
    return projects.map(({ about, name, retired }) => `  ${name}${about ? `: ${about}` : ''}${retired ? '  (retired)' : ''}`).join('\n')
  },
  surfaces: {
    cli: {
      words: ['projects', 'list'],
      // A getter, since the path depends on the workspace. It names the folder itself, because a path through the Files folder works only
      // once that exists.
      get help() {
        return [
          `A project is a folder in "${shellPath(projectsDir())}". Its AGENTS.md holds the instructions for`,
          'every chat filed under it: make the folder, or write the file, to make or change one.',
        ].join('\n')
      },
    },
    script: {},
  },
})

/** Removes a project from the menus, or puts it back. */
const retiredCapability = ({ summary, to, word }: { word: string; summary: string; to: boolean }) =>
  defineCapability({
    name: `projects.${word}`,
    summary,
    input: z.object({ project: z.string().describe("the project's name") }),
    output: z.string(),
    where: CHATS,
    async run({ project: named }) {
      const before = projectNamed(await all(), named, word)
      requireTurn('setup')
      updateProjectNow(before.id, { retired: to })
      return recordedChange(before, { ...before, retired: to || undefined })
    },
    text: (said) => said,
    surfaces: { cli: { words: ['projects', word], positional: ['project'] } },
  })

export const projectCapabilities = [
  listing,
  retiredCapability({ word: 'retire', summary: 'Takes a project out of the menus; its chats and its folder stay.', to: true }),
  retiredCapability({ word: 'restore', summary: 'Puts a retired project back into the menus.', to: false }),
]

function projectNamed(projects: readonly Project[], named: string, word: string): Project {
  const found =
    projects.find(({ id, name }) => name === named || id === named) ??
    projects.find(({ name }) => foldCase(name) === foldCase(named.trim()))
  if (found) return found
  const names = projects.map(({ name }) => `"${name}"`).join(', ')
  throw new CapabilityFailure(`${word}: no project named "${named}". ${names ? `The projects are ${names}.` : 'There are no projects.'}`)
}

const FIELDS = ['name', 'about', 'color', 'emoji', 'icon'] as const

/** Records a command's change in the running turn and describes it to the agent. */
function recordedChange(before: Project, after: Project): string {
  const changes: ProjectFieldChange[] = [
    ...FIELDS.map((field) => ({ field, before: before[field] ?? null, after: after[field] ?? null })),
    { field: 'retired' as const, before: before.retired === true, after: after.retired === true },
  ].filter((change) => change.before !== change.after)
  if (!changes.length) return `${after.name} already was that; nothing changed.`
  recordProjectChange({ id: after.id, before, after }, changes)
  return `Changed ${after.name}: ${changes.map(saidChange).join(', ')}.`
}

function saidChange({ after, before, field }: ProjectFieldChange): string {
  if (field === 'name') return `renamed from ${before}`
  if (field === 'retired') return after ? 'retired' : 'back in use'
  return `${field} ${before ?? 'none'} → ${after ?? 'none'}`
}
