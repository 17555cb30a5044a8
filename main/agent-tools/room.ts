/*
 * Gathers what the agent's tools offer the rest of the app into one object that satisfies Room.
 * Tool, chat and X capabilities are spread into a single flat list, with only the chat ones built
 * from the `chats` passed in. A removed chat's id goes on to forgetFilledIn. Services are tied to
 * their implementations under `gives`, where macAccess appears as well as under `needs`.
 */
import { furtherCommands, imageOptions } from '../base/turns/setup-sources.ts'
import type { Room } from '../room.ts'
import { commandLooks } from '../permissions/mac/macos-prompts.ts'
import { followCommandLook, thisMacAccess } from './asks/macos-cards.ts'
import { forgetFilledIn } from './asks/filled-in.ts'
import { askedApps, macAccess, pageOfAsk } from './asks/services.ts'
import { browserOfCalls } from './bash-call/bash-services.ts'
import { furtherPrograms } from './bash-call/further-programs.ts'
import type { ChatOperations } from './chat-commands/chat-operations.ts'
import { createChatCapabilities } from './chat-commands/chat-capabilities.ts'
import { debugShell } from './debug-shell/procedures.ts'
import { imageOptionsFor } from './images/image-options.ts'
import { TOOLS } from './model-tools/tool-set.ts'
import { asks, feedbackOffers, permissions } from './procedures.ts'
import { X_CAPABILITIES } from './x-search/x-search.ts'

/**
 * On other systems the services wrapped in this are still given, but with undefined, so the list
 * under `gives` has the same entries everywhere.
 */
const onMac = <Value>(value: Value) => (process.platform === 'darwin' ? value : undefined)

/** `chats` does the work of the agent's chat commands. */
export const agentToolsRoom = (chats: ChatOperations) =>
  ({
    procedures: { debug: debugShell, permissions, workspace: { asks, feedbackOffers } },
    capabilities: [...Object.values(TOOLS).map(({ capability }) => capability), ...createChatCapabilities(chats), ...X_CAPABILITIES],
    removedWithChat: [({ chatId }) => forgetFilledIn(chatId)],
    needs: [askedApps, browserOfCalls, macAccess, pageOfAsk],
    gives: [
      commandLooks.from(onMac(followCommandLook)),
      furtherCommands.from(furtherPrograms),
      imageOptions.from(imageOptionsFor),
      macAccess.from(onMac(thisMacAccess)),
    ],
  }) satisfies Room
