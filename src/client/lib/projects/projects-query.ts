import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ListedProject } from '../../../../main/projects/procedures.ts'
import { liveOptions } from '../../rpc/client.ts'
import { rpcClient } from '../../rpc/client.ts'

export type { ListedProject }

export const projectsOptions = rpcClient.workspace.projects.list.queryOptions()
const NONE: ListedProject[] = []

/** Every project, those in use first. */
export const useProjects = (): readonly ListedProject[] => useQuery(projectsOptions).data ?? NONE

export function useProject(id: string | undefined): ListedProject | undefined {
  return useProjects().find((project) => project.id === id)
}

/** Once for each window: whatever changes a project, the inbox, the chats' heads and open details show it at once. */
export function useRefreshProjectsOnChange(): void {
  const client = useQueryClient()
  const revision = useQuery(liveOptions(rpcClient.workspace.projects.events.changed)()).data?.revision
  useEffect(() => {
    if (revision !== undefined) void client.invalidateQueries({ queryKey: rpcClient.workspace.projects.list.key() })
  }, [client, revision])
}

/** The projects in the order in which the inbox lists them: the one worked in last comes first. */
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
