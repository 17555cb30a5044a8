/** Servers that are being told that a session is over. Calls don't wait for this. */
const goodbyes = new Set<Promise<void>>()

export function noteGoodbye(saying: Promise<void>): void {
  const goodbye = saying
    .catch(() => {}) // The server then ends the session in its own time.
    .finally(() => goodbyes.delete(goodbye))
  goodbyes.add(goodbye)
}

/** Call as the app quits. Otherwise servers would hold the sessions of the last calls until they time out. */
export const goodbyesSaid = (): Promise<unknown> => Promise.all(goodbyes)
