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
  return blocks.filter((block) => block.type !== 'text' || block.text.trim()).map(withoutCommand)
}

/** Claude Code takes words that begin with a slash, as the mention of a skill does, for a command of its own. */
const withoutCommand = (block: ContentBlock): ContentBlock =>
  block.type === 'text' && block.text.startsWith('/') ? textBlock(` ${block.text}`) : block
