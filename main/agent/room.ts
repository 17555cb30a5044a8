import type { Room } from '../room.ts'
import { chatsAtRest } from './after-turn/procedures.ts'
import { agent, createMessage } from './procedures.ts'

export const agentRoom = { procedures: { workspace: { agent, chats: chatsAtRest, message: { create: createMessage } } } } satisfies Room
