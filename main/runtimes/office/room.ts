/*
 * Lets Settings read what the downloaded LibreOffice stores and remove it, leaving the work to
 * `storage.ts`.
 */
import { procedure } from '../../base/procedures.ts'
import type { Room } from '../../room.ts'
import { officeStorage, removeOffice } from './storage.ts'

const BUSY = { message: 'LibreOffice is being installed right now. Try again in a few minutes.', cause: undefined }

/** The LibreOffice that the app downloaded, as shown in Settings. */
const office = {
  storage: procedure.handler(async () => (await officeStorage()) ?? null),
  remove: procedure.handler(async ({ errors }) => {
    // A truthy result means that nothing could be removed because an installation is going on.
    if (await removeOffice()) throw errors.UNKNOWN(BUSY)
  }),
}

export const officeRoom = { procedures: { office } } satisfies Room
