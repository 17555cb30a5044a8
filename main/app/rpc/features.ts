import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { FeatureNameSchema } from '../../base/preferences.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { runProgram } from '../../base/run-program.ts'
import { getWorkspacePreferences } from '../workspaces/preferences.ts'

const OPENS_WITHIN_MS = 10_000

const flags = () => getWorkspacePreferences().get('features')

/** The app's experiments and its system permissions, below `features`. */
export const features = {
  live: {
    /** The experiments that the person turned on or off, by name. */
    getAll: procedure.handler(({ signal }) =>
      distinct(liveRead({ changes: [(onChange) => publisher.subscribe('preferences.updated', onChange)], read: flags, signal })),
    ),
  },
  setEnabled: procedure
    .input(z.object({ feature: FeatureNameSchema, enabled: z.boolean() }))
    .handler(({ input: { enabled, feature } }) => getWorkspacePreferences().change({ features: { ...flags(), [feature]: enabled } })),
  /** Opens the macOS settings for what the app may access. Other systems have no such settings. */
  openPrivacySettings: procedure.input(z.object({ pane: z.enum(['FilesAndFolders']) })).handler(async ({ input }) => {
    if (process.platform !== 'darwin') return
    const address = `x-apple.systempreferences:com.apple.preference.security?Privacy_${input.pane}`
    await runProgram('/usr/bin/open', [address], { isPersons: true, timeoutMs: OPENS_WITHIN_MS })
  }),
}
