/*
 * Prepares a prompt for a fresh conversation: the leading system messages become one system
 * prompt, and past messages become a single block of tagged text. Whatever follows the last
 * message that isSaid rejects stays out of that text and goes through turnContent, so it arrives
 * as ordinary content blocks.
 */
import { isSaid } from '../../continuation/request-view.ts'
import type { ContentBlock } from '../../driver/frames.ts'
import type { AssistantPart, Prompt, PromptMessage } from '../prompt.ts'
import { renderUserPart, textBlock } from './blocks.ts'
import { renderToolResult } from './tool-results.ts'
import { turnContent } from './turn-content.ts'

/** Splits off the leading system messages as the system prompt. Later ones stay in their places. */
export function splitSystemPrompt(prompt: Prompt): { systemPrompt: string; rest: Prompt } {
  const start = prompt.findIndex(({ role }) => role !== 'system')
  // With nothing but system messages, findIndex gives -1, so all of them are leading and the rest
  // is empty.
  const leading = start < 0 ? prompt : prompt.slice(0, start)
  return {
    systemPrompt: leading.flatMap((message) => (message.role === 'system' ? [message.content] : [])).join('\n\n'),
    rest: prompt.slice(leading.length),
  }
}

/** Describes a conversation as text in a single turn, for a history that Claude Code doesn't accept as its own. */
export function coldStartContent(messages: readonly PromptMessage[]): ContentBlock[] {
  // For user, assistant, tool result and user, the last message that fails isSaid is at index 2,
  // so start is 3 and the tail is the final user message. If none fails, findLastIndex gives -1
  // and start is 0.
  const start = messages.findLastIndex((message) => !isSaid(message)) + 1
  const tail = messages.slice(start)
  if (!start) return turnContent(tail)
  const history = [
    '<conversation_history>',
    ...messages.slice(0, start).map(renderHistoryMessage),
    '</conversation_history>',
    tail.length ? 'The conversation so far is above. The new message follows.' : 'Continue from the last tool results above.',
  ]
  return [textBlock(history.join('\n')), ...turnContent(tail)]
}

function renderHistoryMessage(message: PromptMessage): string {
  switch (message.role) {
    case 'system':
      return ['<system>', message.content, '</system>'].join('\n')
    case 'user':
      return ['<user>', ...message.content.map(renderUserPart), '</user>'].join('\n')
    case 'assistant':
      return ['<assistant>', ...message.content.flatMap(renderAssistantPart), '</assistant>'].join('\n')
    case 'tool':
      return message.content.flatMap((part) => (part.type === 'tool-result' ? [renderToolResult(part)] : [])).join('\n')
  }
}

function renderAssistantPart(part: AssistantPart): string[] {
  if (part.type === 'text') return [part.text]
  if (part.type === 'tool-result') return [renderToolResult(part)]
  // Reasoning and other kinds of parts leave no trace in the text.
  if (part.type !== 'tool-call') return []
  return [`<tool_call id="${part.toolCallId}" name="${part.toolName}">${JSON.stringify(part.input)}</tool_call>`]
}
