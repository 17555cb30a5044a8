import type { OpenConversation } from './conversation.ts'

export const openConversation: OpenConversation = () => {
  throw new Error('Not here yet')
}
