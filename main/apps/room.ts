import { installChatListApps } from '@tesselwick/workspace/lib/chat-list/neighbours.ts'
import { installAskedApps } from '../agent-tools/asks/neighbours.ts'
import { installSetupSources, setupSources } from '../agent/request/setup-sources.ts'
import { DIRECTORY_ICON_HOST } from '../../src/shared/app-files.ts'
import type { Room } from '../room.ts'
import { appCapabilities } from './command/app-command.ts'
import { followAppCatalog } from './directory/fetch.ts'
import { appsForCards, appsForSessions } from './for-agents.ts'
import { directoryIconHost } from './icons/directory-icons.ts'
import { knownApps, subscribeApps } from './records/apps-store.ts'

/** The services that the person works with: how they are reached, connected, and used by agents. */
export const appsRoom = {
  capabilities: appCapabilities,
  hosts: { [DIRECTORY_ICON_HOST]: directoryIconHost },
  follows: followAppCatalog,
  starts() {
    installSetupSources({ ...setupSources(), apps: appsForSessions })
    installAskedApps(appsForCards)
    installChatListApps({ knownApps, subscribeApps })
  },
} satisfies Room
