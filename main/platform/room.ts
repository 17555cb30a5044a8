/*
 * Declares the procedures, needs, gifts and held recordings of the platform part in one object
 * that is checked against `Room`. The callback server is started in `starts` and stopped through
 * the entry in `leaving`, which allows 500 milliseconds for it.
 */
import type { Room } from '../room.ts'
import { start as startCallbackServer, stop as stopCallbackServer } from './callback-server/callback-server.ts'
import { heldRecordings } from './dictation/held-recordings.ts'
import { dictation } from './dictation/procedures.ts'
import { platformServices } from './services.ts'
import { auth, user } from './procedures.ts'
import { authCallbacks } from './sign-in/callbacks.ts'
import { receiveDesktopSignIn } from './sign-in/desktop-sign-in.ts'

/** The person's account with the app's makers, and the requests to their platform that use it. */
export const platformRoom = {
  procedures: { auth, dictation, user },
  needs: [platformServices, ...Object.values(authCallbacks)],
  gives: [authCallbacks.tesselwick.from(receiveDesktopSignIn)],
  holds: heldRecordings,
  async starts() {
    await startCallbackServer()
  },
  leaving: () => [{ name: 'sign-ins', withinMs: 500, run: stopCallbackServer }],
} satisfies Room
