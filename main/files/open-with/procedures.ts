import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { appBundleId } from '../../permissions/mac/app-bundle-id.ts'
import type { OpenWith } from './open-with.ts'

const ofPath = z.object({ path: z.string() })

/** What windows ask about the computer's programs. */
export const createOpenWithProcedures = (openWith: () => OpenWith) => ({
  files: {
    /** The program that a file opens in outside the app. */
    openTarget: procedure.input(ofPath).handler(({ input }) => openWith().getFileOpenTarget(input.path)),
    /** All programs that can open it; empty where the system doesn't list them. */
    openCandidates: procedure.input(ofPath).handler(async ({ input }) => ({ apps: await openWith().getFileOpenCandidates(input.path) })),
  },
  mac: {
    /** The icon of an installed Mac app, by the app's name. Absent on other systems. */
    appIcon: procedure.input(z.object({ app: z.string() })).handler(async ({ input }): Promise<{ url?: string }> => {
      const bundleId = await appBundleId(input.app)
      const url = bundleId === undefined ? null : await openWith().getMacAppIconUrl(bundleId)
      return url === null ? {} : { url }
    }),
  },
  utils: {
    browserOpenTarget: procedure.handler(() => openWith().programFor({ scheme: 'https' })),
    fileManagerApp: procedure.handler(() => openWith().programFor('folder')),
  },
})
