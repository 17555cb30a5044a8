import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import type { Room } from '../../room.ts'
import { createReleases, type ReleasesServices } from './releases.ts'
import { testDownload } from './test-download.ts'

type ReleasesSettings = ReleasesServices & {
  /** The folder on the web from which notes may show pictures and videos; empty where they show none. */
  mediaLocation: string
}

/** What is new in the app's releases. */
export function releasesRoom({ mediaLocation, ...services }: ReleasesSettings) {
  const releases = createReleases(services)
  return {
    procedures: {
      releases: {
        list: procedure.handler(({ errors }) => {
          // Told apart from a failure, which windows try again.
          if (!services.address) throw errors.NOT_FOUND({ message: 'This build has no release notes' })
          return releases.list()
        }),
        mediaLocation: procedure.handler(() => mediaLocation),
        notesFor: procedure
          .input(z.object({ version: z.string().max(64) }))
          .handler(async ({ input }) => (services.address && (await releases.notesFor(input.version))) || null),
      },
      updates: { testDownload: procedure.handler(testDownload) },
    },
  } satisfies Room
}
