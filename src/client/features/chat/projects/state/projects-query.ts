import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ListedProject } from '../../../../../../main/projects/procedures.ts'
import { liveOptions } from '../../../../common/base/rpc/client.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'

export type { ListedProject }

export const projectsOptions = rpcClient.workspace.projects.list.queryOptions()
const NONE: ListedProject[] = []

/** All projects, those in use first. */
export const useProjects = (): readonly ListedProject[] => useQuery(projectsOptions).data ?? NONE

export function useProject(id: string | undefined): ListedProject | undefined {
  return useProjects().find((project) => project.id === id)
}

/** Updates the inbox, the chats' headers and open details when anything changes a project. Use it once in each window. */
export function useRefreshProjectsOnChange(): void {
  const client = useQueryClient()
  const revision = useQuery(liveOptions(rpcClient.workspace.projects.events.changed)()).data?.revision
  useEffect(() => {
    if (revision !== undefined) void client.invalidateQueries({ queryKey: rpcClient.workspace.projects.list.key() })
  }, [client, revision])
}

/** Sorts the projects as in the inbox: the most recently used one first. */
export function byNewestChat(
  projects: readonly ListedProject[],
  chats: readonly { project?: string; lastUserMessageAt: number }[],
): ListedProject[] {
  const newest = new Map<string, number>()
  for (const { lastUserMessageAt, project } of chats) {
    if (project !== undefined) newest.set(project, Math.max(newest.get(project) ?? 0, lastUserMessageAt))
  }
  const at = ({ id }: ListedProject) => newest.get(id) ?? 0
  return projects.toSorted((one, other) => at(other) - at(one) || other.created - one.created)
}

export const inUse = (projects: readonly ListedProject[]): ListedProject[] => projects.filter(({ retired }) => !retired)
