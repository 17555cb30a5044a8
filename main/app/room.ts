/*
 * Describes the app's own share in the network of rooms: the services it asks for, those it
 * implements for others, the procedures that windows call, and what a quit could lose. `rooms.ts`
 * lists it in `ROOMS`, where `joinRooms` matches gives with needs and collects `holds` from the
 * rooms. What has to run along with the app is kept apart in `follows`, which starts it and
 * returns the way to stop it.
 */
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { startChatSearch } from '@tesselwick/workspace/lib/chat-search/chat-search.ts'
import { chatListApps } from '@tesselwick/workspace/lib/chat-list/neighbours.ts'
import { appAroundNotices } from '../notices/services.ts'
import { platformServices } from '../platform/services.ts'
import { versionPaths } from '../file-versions/version-records.ts'
import { systemKeys } from '../base/keys/key-protector.ts'
import { publisher } from '../base/publisher.ts'
import type { Room } from '../room.ts'
import { followKeptPaths } from './follow-kept-paths.ts'
import { keptState } from './kept-state/kept-state.ts'
import { isComputerOffline } from '../agent/held-up/held-up-turns.ts'
import { getNetworkStatus } from './start/network-status.ts'
import { servicesForNotices } from './services/notices.ts'
import { servicesForPlatform } from './services/platform.ts'
import { appCommands } from './rpc/app-commands.ts'
import { unsavedWords } from './quit/unsaved-words.ts'
import { chatPathServices } from './rpc/chat-paths.ts'
import { chats } from './rpc/chats.ts'
import { dictation } from './rpc/dictation.ts'
import { features } from './rpc/features.ts'
import { network } from './rpc/network.ts'
import { preferences } from './rpc/preferences.ts'
import { upgrades } from './rpc/upgrades.ts'
import { utils } from './rpc/utils.ts'
import { window } from './rpc/window.ts'
import { workspaces } from './rpc/workspaces.ts'
import { notifications } from './notifications/procedures.ts'
import { startUnreadMarks } from './start/unread-chats.ts'
import { followUnsentReplies } from './start/unsent-replies.ts'
import { openSystemKeys } from './system-keys.ts'
import { unsavedEdits } from './unsaved-edits/unsaved-edits.ts'

/**
 * `satisfies` checks the shape but keeps the exact types of the procedures, which a plain `Room`
 * annotation would widen.
 */
export const appRoom = {
  // The workspace library isn't a room, so what it needs from rooms is listed here.
  needs: [chatAgents, chatListApps],
  gives: [
    appAroundNotices.from(servicesForNotices),
    isComputerOffline.from(() => getNetworkStatus() === 'offline'),
    platformServices.from(servicesForPlatform),
    systemKeys.from(openSystemKeys),
    versionPaths.from(chatPathServices),
  ],
  procedures: {
    appCommands,
    dictation,
    features,
    network,
    notifications,
    preferences,
    unsavedEdits,
    upgrades,
    utils,
    window,
    workspace: { chats },
    workspaces,
  },
  holds: unsavedWords,
  // What is started here must return a function that ends it, or the cleanup below fails.
  // `forgetClosedSites` is handed over without its object, so it can't rely on `this`.
  follows() {
    const ends = [
      startUnreadMarks(),
      followUnsentReplies(),
      followKeptPaths(),
      startChatSearch(),
      publisher.subscribe('browser.history-cleared', keptState.forgetClosedSites),
    ]
    // Ends run in starting order, and one that throws would keep the later ones from running.
    return () => ends.forEach((end) => end())
  },
} satisfies Room
