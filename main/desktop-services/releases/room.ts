import { setTimeout as wait } from 'node:timers/promises'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import type { Room } from '../../room.ts'
import { createReleases, type ReleasesServices } from './releases.ts'
import { publisher } from '../../base/publisher.ts'

type ReleasesSettings = ReleasesServices & {
  /** The web folder from which notes may show pictures and videos. Empty if they may show none. */
  mediaLocation: string
}

/** The release notes of the app. */
export function releasesRoom({ mediaLocation, ...services }: ReleasesSettings) {
  const releases = createReleases(services)
  return {
    procedures: {
      releases: {
        list: procedure.handler(({ errors }) => {
          // A separate error, because windows retry after a failure.
          if (!services.address) throw errors.NOT_FOUND({ message: 'This version has no release notes' })
          return releases.list()
        }),
        /** Whether this build has release notes at all. */
        hasNotes: procedure.handler(() => services.address !== ''),
        mediaLocation: procedure.handler(() => mediaLocation),
        notesFor: procedure
          .input(z.object({ version: z.string().max(64) }))
          .handler(async ({ input }) => (services.address && (await releases.notesFor(input.version))) || null),
      },
      updates: { testDownload: procedure.handler(testDownload) },
    },
  } satisfies Room
}

const STEP_MS = 400

let running: Promise<void> | undefined

/** Simulates an update's download, so that developers can see what windows show of it in a build without updates. */
const testDownload = (): Promise<void> => (running ??= download().finally(() => (running = undefined)))

async function download() {
  for (let progress = 0; progress <= 100; progress += 10) {
    publisher.publish('updates.status', { status: { type: 'downloading', progress } })
    await wait(STEP_MS, undefined, { ref: false })
  }
  publisher.publish('updates.status', { status: { type: 'inactive', notifyUser: false } })
}
