import { isRecord } from '@tesselwick/shared/is-record.ts'
import { changeJsonBody } from './json-body.ts'

/**
 * Writes all messages of a request in the form for cache markers, whether or not they have one. OpenRouter joins strings and lists
 * differently, so a message that loses its marker would otherwise change the bytes around it and miss the prompt cache.
 */
export function stabilizeCacheShape(init: RequestInit | undefined): RequestInit | undefined {
  // Only requests to models whose cache uses markers contain any.
  if (typeof init?.body !== 'string' || !init.body.includes('"cache_control"')) return init
  return changeJsonBody(init, ({ messages }) => {
    let isChanged = false
    for (const message of Array.isArray(messages) ? (messages as unknown[]) : []) {
      if (!isRecord(message) || (message.role !== 'user' && message.role !== 'assistant')) continue
      if (typeof message.content === 'string' && message.content) {
        message.content = [{ text: message.content, type: 'text' }]
        isChanged = true
      }
      if (message.role === 'assistant' && message.cache_control && moveMarker(message)) isChanged = true
    }
    return isChanged
  })
}

/** OpenRouter reads an assistant's marker only on the text, not on the message. */
function moveMarker(message: Record<string, unknown>): boolean {
  const parts = Array.isArray(message.content) ? (message.content as unknown[]) : []
  const text = parts.findLast((part) => isRecord(part) && part.type === 'text')
  if (!isRecord(text)) return false
  text.cache_control = message.cache_control
  delete message.cache_control
  return true
}
