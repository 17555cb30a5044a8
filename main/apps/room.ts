import { chatListApps } from '@tesselwick/workspace/lib/chat-list/neighbours.ts'
import { askedApps } from '../agent-tools/asks/services.ts'
import { appsSource } from '../base/turns/setup-sources.ts'
import { DIRECTORY_ICON_HOST } from '../../src/shared/app-files.ts'
import { authCallbacks } from '../platform/sign-in/callbacks.ts'
import type { Room } from '../room.ts'
import { appCapabilities } from './command/app-command.ts'
import { followAppCatalog } from './directory/fetch.ts'
import { appsForCards, appsForSessions } from './for-agents.ts'
import { handleDirectoryIconRequest } from './icons/directory-icons.ts'
import { goodbyesSaid } from './mcp/goodbyes.ts'
import { followRemovals } from './procedures/change-apps.ts'
import { appProcedures } from './procedures/procedures.ts'
import { knownApps, subscribeApps } from './records/apps-store.ts'
import { receiveAppSignIn } from './sign-in/receive-callback.ts'
import { publisher } from '../base/publisher.ts'
import { getCaptureEnvironment } from '../diagnostics/exceptions/environment.ts'
import { checkNow, signInsCheckedAt } from './checks/sign-in-checks.ts'

/** The services that the person works with: connecting them and letting agents use them. */
export const appsRoom = {
  procedures: { apps: appProcedures },
  capabilities: appCapabilities,
  hosts: { [DIRECTORY_ICON_HOST]: handleDirectoryIconRequest },
  follows() {
    const stops = [followAppCatalog(), followSignIns(), followRemovals()]
    return () => stops.forEach((stop) => stop())
  },
  leaving: () => [{ name: 'sessions of apps', withinMs: 1000, run: goodbyesSaid }],
  gives: [
    appsSource.from(appsForSessions),
    askedApps.from(appsForCards),
    authCallbacks.app.from(receiveAppSignIn),
    chatListApps.from({ knownApps, subscribeApps }),
  ],
} satisfies Room

/** Leaves the computer free for the first window and the first turn. */
const FIRST_CHECK_MS = 60_000
const CHECK_EVERY_MS = 24 * 60 * 60_000
const LOOK_EVERY_MS = 60 * 60_000

const isOnline = () => getCaptureEnvironment().platformApiAnswers?.() !== false

/**
 * Checks which apps have signed the person out: after the start, once a day, and on coming back online if a check is due. Returns a
 * function that stops this.
 */
function followSignIns(): () => void {
  const checkIfDue = () => {
    const last = signInsCheckedAt()
    // The difference may be negative if the clock was set back.
    if (last === undefined || Math.abs(Date.now() - last) >= CHECK_EVERY_MS) void checkNow(isOnline)
  }
  let looks: NodeJS.Timeout | undefined
  const first = setTimeout(() => {
    checkIfDue()
    looks = setInterval(checkIfDue, LOOK_EVERY_MS).unref()
  }, FIRST_CHECK_MS).unref()
  const leave = publisher.subscribe('network.status.updated', () => looks && checkIfDue())
  return () => {
    clearTimeout(first)
    clearInterval(looks)
    leave()
  }
}
