import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import type { OpenWith } from './open-with.ts'

const ofPath = z.object({ path: z.string() })

/** What windows ask about the programs of this computer. */
export const createOpenWithProcedures = (openWith: () => OpenWith) => ({
  files: {
    /** The program that a file opens in outside the app. */
    openTarget: procedure.input(ofPath).handler(({ input }) => openWith().getFileOpenTarget(input.path)),
    /** All that can open it; none where the system does not list them. */
    openCandidates: procedure.input(ofPath).handler(async ({ input }) => ({ apps: await openWith().getFileOpenCandidates(input.path) })),
  },
  utils: {
    browserOpenTarget: procedure.handler(() => openWith().programFor({ scheme: 'https' })),
    fileManagerApp: procedure.handler(() => openWith().programFor('folder')),
  },
})
