import type { ContentBlock } from '../../driver/frames.ts'
import type { PromptMessage } from '../prompt.ts'
import { textBlock, userPartToBlock } from './blocks.ts'

/** What the user's side says, as the content of one turn. */
export function turnContent(messages: readonly PromptMessage[]): ContentBlock[] {
  const blocks = messages.flatMap((message) => {
    if (message.role === 'system') return [textBlock(message.content)]
    return message.role === 'user' ? message.content.map(userPartToBlock) : []
  })
  // The service refuses a request for an empty text in it.
  return blocks.filter((block) => block.type !== 'text' || block.text.trim())
}
