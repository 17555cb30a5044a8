import type { Dispatcher } from 'undici'
import { lookAgain, networkDispatcher } from '../../base/network/network.ts'

let dispatcher: Promise<Dispatcher> | undefined

/**
 * A `fetch` without a limit on silence, for models and for apps whose tools run long. The ordinary one gives up after five silent minutes,
 * in which a small computer's model may still be reading a long chat. Callers must watch for silence themselves.
 */
export const fetchAtAnyPace: typeof fetch = async (input, init) => {
  dispatcher ??= networkDispatcher({ bodyTimeout: 0, headersTimeout: 0 })
  try {
    return await fetch(input, { ...init, dispatcher: await dispatcher } as RequestInit)
  } catch (error) {
    // The person may have changed networks, and the next try should use the new one's proxy.
    if (error instanceof TypeError) await lookAgain()
    throw error
  }
}
