import type { ContentBlock } from '../../driver/frames.ts'
import type { PromptMessage } from '../prompt.ts'
import { textBlock, userPartToBlock } from './blocks.ts'

/** The user's side as the content of a single turn. */
export function turnContent(messages: readonly PromptMessage[]): ContentBlock[] {
  const blocks = messages.flatMap((message) => {
    if (message.role === 'system') return [textBlock(message.content)]
    return message.role === 'user' ? message.content.map(userPartToBlock) : []
  })
  // The service rejects requests that contain an empty text.
  return blocks.filter((block) => block.type !== 'text' || block.text.trim()).map(withoutCommand)
}

/** Claude Code would take text that starts with a slash, such as the mention of a skill, for one of its own commands. */
const withoutCommand = (block: ContentBlock): ContentBlock =>
  block.type === 'text' && block.text.startsWith('/') ? textBlock(` ${block.text}`) : block
