import { once } from 'node:events'

let held = 0

/** Whether a window is recording. If the app quit now, those words would be lost. */
export const isDictationInProgress = () => held > 0

/** Counts a recording until the caller ends it or its window closes. Yields once, when it has been counted. */
export async function* holdRecording(signal = new AbortController().signal): AsyncGenerator<true, void, void> {
  held++
  try {
    yield true
    if (!signal.aborted) await once(signal, 'abort')
  } finally {
    held--
  }
}
