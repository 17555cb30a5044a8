import { z } from 'zod'
import { liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { defaultModelPreferences } from '../../providers/procedures.ts'
import {
  getMachinePreferences,
  getWorkspacePreferences,
  MachinePreferencesSchema,
  type WorkspacePreferences,
} from '../workspaces/preferences.ts'

/** What windows read: the workspace's choices on this computer, and those for the whole computer that they show. */
function preferencesForWindows() {
  const { theme, sidebarPlaces, sendErrorReportsAutomatically, runProgramsWithoutSandbox, releaseChannel } = getMachinePreferences().all()
  return {
    ...getWorkspacePreferences().all(),
    theme,
    sidebarPlaces,
    sendErrorReportsAutomatically,
    runProgramsWithoutSandbox,
    releaseChannel,
  }
}

type SidebarList = 'pinned' | 'unpinned'
function changeSidebar(place: string, { from, to }: { from: SidebarList; to: SidebarList }) {
  const { sidebarPlaces: places = { pinned: [], unpinned: [], order: [] } } = getMachinePreferences().all()
  const without = (list: readonly string[]) => list.filter((one) => one !== place)
  getMachinePreferences().set('sidebarPlaces', { ...places, [from]: without(places[from]), [to]: [...without(places[to]), place] })
}

type SwitchName = {
  [Name in keyof WorkspacePreferences]-?: WorkspacePreferences[Name] extends boolean | undefined ? Name : never
}[keyof WorkspacePreferences]
const workspaceSwitch = (name: SwitchName) =>
  procedure.input(z.object({ enabled: z.boolean() })).handler(({ input }) => getWorkspacePreferences().set(name, input.enabled))

export const preferences = {
  get: procedure.handler(preferencesForWindows),
  live: {
    ...defaultModelPreferences.live,
    get: procedure.handler(({ signal }) =>
      liveRead({
        changes: [(onChange) => publisher.subscribe('preferences.updated', onChange)],
        read: preferencesForWindows,
        signal,
      }),
    ),
  },
  /** Puts a folder among the places at the side of Files. */
  pinSidebarPlace: procedure
    .input(z.object({ path: z.string().min(1) }))
    .handler(({ input }) => changeSidebar(input.path, { from: 'unpinned', to: 'pinned' })),
  unpinSidebarPlace: procedure
    .input(z.object({ path: z.string().min(1) }))
    .handler(({ input }) => changeSidebar(input.path, { from: 'pinned', to: 'unpinned' })),
  setAgentCompletionNotifications: procedure
    .input(z.object({ mode: z.string() }))
    .handler(({ input }) => getWorkspacePreferences().set('agentCompletionNotifications', input.mode)),
  setBlockAds: workspaceSwitch('blockAds'),
  setDefaultModelURI: defaultModelPreferences.setDefaultModelURI,
  setDeveloperMode: workspaceSwitch('developerMode'),
  setReleaseChannel: procedure
    .input(z.object({ channel: z.string().optional() }))
    .handler(({ input }) => getMachinePreferences().set('releaseChannel', input.channel)),
  setRunProgramsWithoutSandbox: procedure
    .input(z.object({ enabled: z.boolean() }))
    .handler(({ input }) => getMachinePreferences().set('runProgramsWithoutSandbox', input.enabled)),
  setShareActionsWithChats: workspaceSwitch('shareActionsWithChats'),
  setSuggestNextMessage: workspaceSwitch('suggestNextMessage'),
  setTheme: procedure
    .input(z.object({ theme: MachinePreferencesSchema.shape.theme.unwrap() }))
    .handler(({ input }) => getMachinePreferences().set('theme', input.theme)),
}
