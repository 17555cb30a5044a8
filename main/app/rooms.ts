import { agentRoom } from '../agent/room.ts'
import { agentToolsRoom } from '../agent-tools/room.ts'
import { filesRoom } from '../files/room.ts'
import { providersRoom } from '../providers/room.ts'
import type { Room } from '../room.ts'
import { shellRoom } from '../shell/room.ts'
import { transcriptRoom } from '../transcript/room.ts'
import { currentViewRule } from './current-view-rule.ts'
import { drawingWindows } from './desktop.ts'
import { getUserDataDir } from './launch/user-data-folder.ts'
import { onceStarted } from './not-started.ts'
import { appCommands } from './rpc/app-commands.ts'
import { chats } from './rpc/chats.ts'
import { network } from './rpc/network.ts'
import { preferences } from './rpc/preferences.ts'
import { utils } from './rpc/utils.ts'
import { window } from './rpc/window.ts'
import { workspaces } from './rpc/workspaces.ts'
import { chatOperations } from './start/chat-operations.ts'
import { placingLeftovers } from './start/placing-leftovers.ts'
import { transcriptReads } from './start/transcript-reads.ts'
import { startUnreadMarks } from './start/unread-chats.ts'
import { pathKey } from './workspaces/folder-checks/path-key.ts'

const appRoom = {
  procedures: { appCommands, network, preferences, utils, window, workspace: { chats }, workspaces },
  follows: () => startUnreadMarks(),
} satisfies Room

/** What this program consists of. Its start, its quit and the router for windows go over this list. */
export const ROOMS = [
  appRoom,
  providersRoom,
  agentRoom,
  agentToolsRoom(chatOperations),
  shellRoom,
  transcriptRoom(onceStarted(transcriptReads)),
  filesRoom({
    drawing: drawingWindows,
    leftovers: placingLeftovers(),
    pathKey,
    userDataDir: getUserDataDir,
    viewRule: currentViewRule,
  }),
]
