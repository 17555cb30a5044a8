import type { Agent } from 'undici'

let agent: Promise<Agent> | undefined

/**
 * `fetch` for requests to models, and to apps whose tools work for long. The usual one gives up on whoever says nothing for five
 * minutes, in which the model of a small computer may still be reading a long chat. Its caller watches for silence.
 */
export const fetchAtAnyPace: typeof fetch = async (input, init) => {
  agent ??= import('undici').then((undici) => new undici.Agent({ bodyTimeout: 0, headersTimeout: 0 }))
  return fetch(input, { ...init, dispatcher: await agent } as RequestInit)
}
