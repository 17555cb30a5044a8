import { endOfText, startOfText } from '@tesselwick/shared/cut-text.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ModelMessage, ToolResultPart } from 'ai'
import { CHARACTERS_PER_TOKEN } from '../../../base/turns/tokens.ts'
import { clearableResults, renderedToolResults } from './rendered-results.ts'

type Output = ToolResultPart['output']

/** The most that the results of the step carried over a cut may take together. */
const CARRIED_CHARACTERS = 24_000
/** The same limit for small windows, as a share of their room. If more were kept, the next cut would soon be due. */
const CARRIED_FRACTION = 0.15
const LEAST_CHARACTERS = 1500

/** Shortens the results of the step that was carried over a cut. */
export function withCarriedResultsCapped({
  carried,
  modelMessages,
  usableTokens = Infinity,
}: {
  carried: SessionMessage | undefined
  modelMessages: readonly ModelMessage[]
  usableTokens?: number | undefined
}): ModelMessage[] {
  const ids = new Set(carried && clearableResults([carried], renderedToolResults(modelMessages)).map(({ toolCallId }) => toolCallId))
  if (!ids.size) return modelMessages.slice()
  const room = Math.min(CARRIED_CHARACTERS, usableTokens * CARRIED_FRACTION * CHARACTERS_PER_TOKEN)
  const limit = Math.max(LEAST_CHARACTERS, Math.floor(room / ids.size))
  let left = ids.size
  return modelMessages.map((message): ModelMessage => {
    if (message.role !== 'tool' || !left) return message
    const content = message.content.map((part) => {
      if (part.type !== 'tool-result' || !ids.has(part.toolCallId) || !left) return part
      left--
      return { ...part, output: cappedOutput(part.output, limit) }
    })
    return { ...message, content }
  })
}

/** Shortens an output's texts to at most `limit` characters, keeping their beginnings and ends. */
export function cappedOutput(output: Output, limit: number = CARRIED_CHARACTERS): Output {
  switch (output.type) {
    case 'text':
    case 'error-text':
      return output.value.length > limit ? { ...output, value: cappedText(output.value, limit) } : output
    case 'json':
    case 'error-json': {
      const text = JSON.stringify(output.value, null, 2)
      if (text.length <= limit) return output
      return { type: output.type === 'json' ? 'text' : 'error-text', value: cappedText(text, limit) }
    }
    case 'content':
      return output.value.some((item) => item.type === 'text' && item.text.length > limit)
        ? { ...output, value: output.value.map((item) => (item.type === 'text' ? { ...item, text: cappedText(item.text, limit) } : item)) }
        : output
    case 'execution-denied':
      return output
  }
}

/** Keeps mostly the beginning, which says what the text is, and some of the end, which often says how it went. */
export function cappedText(text: string, limit: number): string {
  if (text.length <= limit) return text
  const [start, end] = [Math.floor(limit * 0.7), Math.floor(limit * 0.3)]
  return `${startOfText(text, start)}\n\n[… ${text.length - start - end} characters left out here to save space. If you need them, and the call is safe to repeat, repeat it for a part of it …]\n\n${endOfText(text, end)}`
}
