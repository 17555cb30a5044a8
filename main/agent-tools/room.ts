import type { Room } from '../room.ts'
import type { ChatOperations } from './chat-commands/chat-operations.ts'
import { createChatCapabilities } from './chat-commands/chat-capabilities.ts'
import { TOOLS } from './model-tools/tool-set.ts'
import { asks, feedbackOffers, permissions } from './procedures.ts'

/** `chats` is what the agent's chat commands do to the workspace's chats. */
export const agentToolsRoom = (chats: ChatOperations) =>
  ({
    procedures: { permissions, workspace: { asks, feedbackOffers } },
    capabilities: [...Object.values(TOOLS).map(({ capability }) => capability), ...createChatCapabilities(chats)],
  }) satisfies Room
