import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { runProgram } from '../../base/run-program.ts'

const OPENS_WITHIN_MS = 10_000

/** What windows ask about what the system lets the app do, below `features`. */
export const features = {
  /** Shows where macOS keeps what the app may reach. Other systems have no such place. */
  openPrivacySettings: procedure.input(z.object({ pane: z.enum(['FilesAndFolders']) })).handler(async ({ input }) => {
    if (process.platform !== 'darwin') return
    const address = `x-apple.systempreferences:com.apple.preference.security?Privacy_${input.pane}`
    await runProgram('/usr/bin/open', [address], { timeoutMs: OPENS_WITHIN_MS })
  }),
}
