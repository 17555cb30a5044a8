import { once } from 'node:events'

let held = 0

/** Whether a window records right now: its words would be lost with the app. */
export const isDictationInProgress = () => held > 0

/** Counts a recording until whoever holds it lets go, be it that their window has closed. It tells once that it does. */
export async function* holdRecording(signal = new AbortController().signal): AsyncGenerator<true, void, void> {
  held++
  try {
    yield true
    if (!signal.aborted) await once(signal, 'abort')
  } finally {
    held--
  }
}
