import type { Room } from '../room.ts'
import { chatsAtRest } from './after-turn/procedures.ts'
import { agent, createMessage } from './procedures.ts'
import { tasksOfChats } from './tasks/procedures.ts'

export const agentRoom = {
  procedures: { workspace: { agent, chats: { ...chatsAtRest, live: tasksOfChats }, message: { create: createMessage } } },
} satisfies Room
