import { chatListApps } from '@tesselwick/workspace/lib/chat-list/neighbours.ts'
import { askedApps } from '../agent-tools/asks/neighbours.ts'
import { appsSource } from '../agent/request/setup-sources.ts'
import { DIRECTORY_ICON_HOST } from '../../src/shared/app-files.ts'
import { authCallbacks } from '../platform/sign-in/callbacks.ts'
import type { Room } from '../room.ts'
import { appCapabilities } from './command/app-command.ts'
import { followAppCatalog } from './directory/fetch.ts'
import { appsForCards, appsForSessions } from './for-agents.ts'
import { handleDirectoryIconRequest } from './icons/directory-icons.ts'
import { appProcedures } from './procedures/procedures.ts'
import { knownApps, subscribeApps } from './records/apps-store.ts'
import { followSignIns } from './sign-in/follow-sign-ins.ts'
import { receiveAppSignIn } from './sign-in/receive-callback.ts'

/** The services that the person works with: how they are reached, connected, and used by agents. */
export const appsRoom = {
  procedures: { apps: appProcedures },
  capabilities: appCapabilities,
  hosts: { [DIRECTORY_ICON_HOST]: handleDirectoryIconRequest },
  follows() {
    const stops = [followAppCatalog(), followSignIns()]
    return () => stops.forEach((stop) => stop())
  },
  gives: [
    appsSource.from(appsForSessions),
    askedApps.from(appsForCards),
    authCallbacks.app.from(receiveAppSignIn),
    chatListApps.from({ knownApps, subscribeApps }),
  ],
} satisfies Room
