import { z } from 'zod'
import { publisher } from '../../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { PlatformApiServerSchema } from '../launch/platform-api.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { workspaceMachineDir } from './run.ts'

/** What the person chose for a workspace on this computer. */
export const WorkspacePreferencesSchema = z.object({
  agentCompletionNotifications: z.string().optional(),
  blockAds: z.boolean().default(true),
  defaultModelURI: z.string().optional(),
  developerMode: z.boolean().default(false),
  /** Experiments by name. */
  features: z.record(z.string(), z.boolean()).default({}),
  /** On unless it is false; the same holds for the next two. */
  offerFeedback: z.boolean().optional(),
  shareActionsWithChats: z.boolean().optional(),
  suggestNextMessage: z.boolean().optional(),
  unpinnedExtensions: z.array(z.string()).default([]),
})
export type WorkspacePreferences = z.infer<typeof WorkspacePreferencesSchema>

const paths = z.array(z.string())

/** What the person chose for this computer, whichever workspace is open. */
export const MachinePreferencesSchema = z.object({
  platformApiServer: PlatformApiServerSchema.optional(),
  /** None is the default channel. */
  releaseChannel: z.string().optional(),
  runProgramsWithoutSandbox: z.boolean().default(false),
  sendErrorReportsAutomatically: z.boolean().default(false),
  sidebarPlaces: z.object({ pinned: paths, unpinned: paths, order: paths }).optional(),
  systemSidebarAdopted: z.boolean().default(false),
  theme: z.enum(['system', 'light', 'dark']).default('system'),
})
export type MachinePreferences = z.infer<typeof MachinePreferencesSchema>

export const MACHINE_PREFERENCES_NAME = 'machine-preferences'
export const MACHINE_STATE_NAME = 'machine-state'

/** The store of the machine folder in use: a first launch's choices stay with the workspace that is placed there. */
export const getWorkspacePreferences = storeIn(() => workspaceMachineDir(), {
  name: 'preferences',
  schema: WorkspacePreferencesSchema,
  title: 'workspace preferences',
})
export const getMachinePreferences = storeIn(() => getUserDataDir(), {
  name: MACHINE_PREFERENCES_NAME,
  schema: MachinePreferencesSchema,
  title: 'machine preferences',
})

/** The release channel that the updater follows; none is the default. */
export const getChannel = (): string | undefined => getMachinePreferences().get('releaseChannel')
export const getDefaultModelURI = (): string | undefined => getWorkspacePreferences().get('defaultModelURI')
export const setDefaultModelURI = (uri: string): void => getWorkspacePreferences().set('defaultModelURI', uri)

type Kind<Value extends object> = { name: string; schema: z.ZodType<Value>; title: string }

/** A store that is made at its first use, when its folder is known, and is the same from then on. */
function storeIn<Value extends object>(folder: () => string, kind: Kind<Value>): () => SettingsStore<Value> {
  let store: SettingsStore<Value> | undefined
  return () => {
    if (!store) {
      store = createSettingsStore({ folder: folder(), ...kind })
      store.onChange(() => publisher.publish('preferences.updated', null))
    }
    return store
  }
}
