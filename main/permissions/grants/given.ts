import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'

// Everything that the person gave to single chats and projects.

/** The settings after the same change to each list of what a chat or a project was given. */
export const withGiven = (
  settings: PermissionSettings,
  change: <Given extends { path: string }>(given: readonly Given[]) => Given[],
): PermissionSettings => ({
  ...settings,
  chats: Object.fromEntries(Object.entries(settings.chats).map(([id, held]) => [id, { ...held, grants: change(held.grants) }])),
  projects: Object.fromEntries(Object.entries(settings.projects).map(([id, held]) => [id, { ...held, folders: change(held.folders) }])),
})

export const givenPaths = ({ chats, projects }: PermissionSettings): string[] =>
  [...Object.values(chats).flatMap(({ grants }) => grants), ...Object.values(projects).flatMap(({ folders }) => folders)].map(
    ({ path }) => path,
  )
