import type { Agent } from 'undici'

let agent: Promise<Agent> | undefined

/**
 * A `fetch` without a limit on silence, for models and for apps whose tools run long. The ordinary one gives up after five silent minutes,
 * in which a small computer's model may still be reading a long chat. Callers must watch for silence themselves.
 */
export const fetchAtAnyPace: typeof fetch = async (input, init) => {
  agent ??= import('undici').then((undici) => new undici.Agent({ bodyTimeout: 0, headersTimeout: 0 }))
  return fetch(input, { ...init, dispatcher: await agent } as RequestInit)
}
