import { z } from 'zod'
import { MACHINE_PREFERENCES } from '../../base/preferences.ts'
import { procedure } from '../../base/procedures.ts'
import { relaunchWith } from '../workspaces/placing/relaunch-with.ts'
import { getMachinePreferences } from '../workspaces/preferences.ts'

const { dictationMicrophone, dictationSounds } = MACHINE_PREFERENCES

/** Dictation settings of this computer, whoever is signed in. */
export const dictation = {
  access: {
    /** Restarts the app, because a new microphone permission only takes effect then. */
    reopen: procedure.handler(async () => ({ outcome: await relaunchWith(() => {}) })),
  },
  setMicrophone: procedure
    .input(z.object({ microphone: dictationMicrophone.chosen.value }))
    .handler(({ input }) => getMachinePreferences().change({ dictationMicrophone: input.microphone })),
  setSounds: procedure
    .input(z.object({ on: dictationSounds.chosen.value }))
    .handler(({ input }) => getMachinePreferences().change({ dictationSounds: input.on })),
}
