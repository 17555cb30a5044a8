/*
 * Builds the single answer of a call that doesn't stream from the parts of one that does. Text and
 * reasoning grow piece by piece under the id of their part, while tool calls and results are taken
 * over whole. The closing part brings the finish reason and usage; if the stream ends without it,
 * the reason stays `other` and the counts undefined.
 */
import type { ModelClient } from '../../clients/client-maker.ts'
import type { StreamPart } from './language-model.ts'

type Generated = Awaited<ReturnType<ModelClient['doGenerate']>>
type Growing = Extract<Generated['content'][number], { type: 'reasoning' | 'text' }>

const NO_USAGE: Generated['usage'] = {
  inputTokens: { total: undefined, noCache: undefined, cacheRead: undefined, cacheWrite: undefined },
  outputTokens: { total: undefined, text: undefined, reasoning: undefined },
}

/** Collects a step's streamed reply. Throws the error if the step failed. */
export async function collect(parts: AsyncIterable<StreamPart>): Promise<Generated> {
  const growing = new Map<string, Growing>()
  const answer: Generated = { content: [], finishReason: { unified: 'other', raw: undefined }, usage: NO_USAGE, warnings: [] }
  for await (const part of parts) {
    switch (part.type) {
      case 'text-start':
      case 'reasoning-start': {
        const begun: Growing = { type: part.type === 'text-start' ? 'text' : 'reasoning', text: '' }
        growing.set(part.id, begun)
        // The map and the answer share this object, so later deltas grow it in place. The content
        // keeps the order in which blocks began, even if their deltas alternate.
        answer.content.push(begun)
        break
      }
      case 'text-delta':
      case 'reasoning-delta': {
        const grown = growing.get(part.id)
        // A delta whose id was not started is ignored.
        if (grown) grown.text += part.delta
        break
      }
      case 'reasoning-end': {
        const ended = growing.get(part.id)
        if (ended && part.providerMetadata) ended.providerMetadata = part.providerMetadata
        break
      }
      case 'tool-call':
      case 'tool-result':
        answer.content.push(part)
        break
      case 'finish':
        answer.finishReason = part.finishReason
        answer.usage = part.usage
        if (part.providerMetadata) answer.providerMetadata = part.providerMetadata
        break
      case 'error':
        throw part.error
      default:
    }
  }
  return answer
}
