import { ORPCError } from '@orpc/client'
import { notifyManager, useQueryClient, type QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useCallback } from 'react'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { changeChat } from '../../../../common/chats/change-chat.ts'
import { projectsOptions, type ListedProject } from './projects-query.ts'

/** Moves a chat to a project, or with null out of its project. Its row shows this at once. */
export const setChatProject = (client: QueryClient, id: ChatId, project: string | null): Promise<boolean> =>
  changeChat(client, {
    id,
    shows: { project: project ?? undefined },
    request: () => rpcClient.workspace.chats.setProject.call({ id, project }),
    failed: 'Couldn’t file the chat',
  })

/** Returns a function that moves chats to a project, for components that have no query client at hand. */
export function useSetChatProject(): (id: ChatId, project: string | null) => void {
  const client = useQueryClient()
  return useCallback((id, project) => void setChatProject(client, id, project), [client])
}

type NewProject = Parameters<typeof rpcClient.workspace.projects.create.call>[0]

/** Creates a project and moves chats to it. The project is in the window's list before anybody can open it. */
export async function createProject(client: QueryClient, input: NewProject, chats: readonly ChatId[]): Promise<ListedProject> {
  const project = await rpcClient.workspace.projects.create.call(input)
  client.setQueryData(projectsOptions.queryKey, (all: ListedProject[] = []) => [project, ...all.filter(({ id }) => id !== project.id)])
  await Promise.all(chats.map((chat) => setChatProject(client, chat, project.id)))
  return project
}

type Change = Parameters<typeof rpcClient.workspace.projects.update.call>[0]

/**
 * Saves a change of a project, and resolves once the window shows it. The caller must show the errors for an invalid name, and for a text that
 * was changed elsewhere.
 */
export async function updateProject(client: QueryClient, change: Change): Promise<ListedProject> {
  const project = await rpcClient.workspace.projects.update.call(change)
  showProject(client, project)
  // A field that gave up its text earlier would show the former one for a moment, and lose the caret.
  await new Promise<void>((resolve) => notifyManager.schedule(resolve))
  return project
}

/** Returns what a project's instructions are by now, if a change to them was refused because somebody else had changed them. */
export const instructionsInstead = (error: unknown): string | undefined =>
  error instanceof ORPCError && error.code === 'CONFLICT' ? (error.data as { instructions: string }).instructions : undefined

/** Changes a project's instructions, whatever they are by now. */
export async function changeInstructions(client: QueryClient, id: string, change: (text: string) => string): Promise<void> {
  const changeFrom = async (was: string): Promise<unknown> =>
    updateProject(client, { id, instructions: { now: change(was), was } }).catch((error: unknown) => {
      const instead = instructionsInstead(error)
      if (instead === undefined) throw error
      return changeFrom(instead)
    })
  await changeFrom(client.getQueryData(projectsOptions.queryKey)?.find((project) => project.id === id)?.instructions ?? '')
}

const showProject = (client: QueryClient, project: ListedProject) =>
  client.setQueryData(projectsOptions.queryKey, (all: ListedProject[] = []) => all.map((each) => (each.id === project.id ? project : each)))

export async function setProjectFolder(client: QueryClient, id: string, path: string, isIn: boolean): Promise<void> {
  try {
    showProject(client, await rpcClient.workspace.projects.setFolder.call({ id, path, isIn }))
  } catch (cause) {
    toast.error('Couldn’t save the project', { cause, description: reasonOf(cause) || undefined })
  }
}

export async function deleteProject(client: QueryClient, id: string): Promise<boolean> {
  try {
    await rpcClient.workspace.projects.delete.call({ id })
    await client.invalidateQueries({ queryKey: projectsOptions.queryKey })
    return true
  } catch (cause) {
    toast.error('Couldn’t delete the project', { cause, description: reasonOf(cause) || undefined })
    return false
  }
}
