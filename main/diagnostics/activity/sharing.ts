import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { z } from 'zod'
import { workspacePreferences, workspacePreferencesIn } from '../../base/preferences.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'

const SharingSchema = z.object({
  /** Marks the workspace's actions in the log, which all workspaces share. */
  mark: z.string().optional(),
  /** When the person kept what they do from chats, in milliseconds. The last time has no end while they still do. */
  hidden: z.array(z.object({ since: z.number(), until: z.number().optional() })).default([]),
})
type Sharing = z.infer<typeof SharingSchema>

let sharing: SettingsStore<Sharing> | undefined

/** Whether the person allows chats to read what they do in the app. */
export const mayShareActions = (): boolean => workspacePreferences().get('shareActionsWithChats') !== false

/** Undefined until a workspace is open. */
export const markOfWorkspace = (): string | undefined => sharing?.get('mark')

/** Whether the person shared what they did at that time, and not only what they do now. */
export const wasSharedAt = (at: number): boolean =>
  sharing?.get('hidden').every(({ since, until = Infinity }) => at < since || at >= until) ?? false

/** Notes from when to when the person shares what they do, for as long as the workspace is open. */
export function followSharing({ workspaceMachineDir: folder }: Pick<WorkspaceConfig, 'workspaceMachineDir'>): () => void {
  const preferences = workspacePreferencesIn(folder)
  const store = createSettingsStore({
    folder,
    name: path.parse(WORKSPACE_MACHINE_ENTRIES.activitySharing).name,
    schema: SharingSchema,
    title: 'activity sharing',
  })
  function note() {
    const now = Date.now()
    const isHidden = preferences.get('shareActionsWithChats') === false
    store.hold(({ hidden, mark }) => {
      // Nobody noted whether the person shared what they did before.
      if (mark === undefined) return { mark: randomUUID(), hidden: [{ since: 0, ...(!isHidden && { until: now }) }] }
      const last = hidden.at(-1)
      const wasHidden = last !== undefined && last.until === undefined
      if (isHidden === wasHidden) return { hidden, mark }
      return { mark, hidden: isHidden ? [...hidden, { since: now }] : hidden.with(-1, { ...last!, until: now }) }
    })
  }
  note()
  sharing = store
  return preferences.onChange(note)
}
