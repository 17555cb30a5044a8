import { asks, feedbackOffers, permissions } from '../../agent-tools/procedures.ts'
import { chatsAtRest } from '../../agent/after-turn/procedures.ts'
import { agent, createMessage } from '../../agent/procedures.ts'
import { createComputerProcedures } from '../../files/procedures.ts'
import { gateway, providerConfig } from '../../providers/procedures.ts'
import { backgroundProcesses } from '../../shell/procedures.ts'
import { createMessageProcedures } from '../../transcript/procedures.ts'
import { currentViewRule } from '../current-view-rule.ts'
import { appCommands } from './app-commands.ts'
import { chats } from './chats.ts'
import { lateService } from './late-services.ts'
import { network } from './network.ts'
import { preferences } from './preferences.ts'
import { utils } from './utils.ts'
import { window } from './window.ts'
import { workspaces } from './workspaces.ts'

/** Everything a window can ask of the main process, by namespace. Rooms add theirs from their own `procedures.ts`. */
export const router = {
  appCommands,
  gateway,
  network,
  permissions,
  preferences,
  providerConfig,
  utils,
  window,
  workspace: {
    agent,
    asks,
    chats: { ...chats, ...chatsAtRest, backgroundProcesses },
    computer: createComputerProcedures(currentViewRule),
    feedbackOffers,
    message: { ...createMessageProcedures(lateService('transcriptReads')), create: createMessage },
  },
  workspaces,
}
export type Router = typeof router
