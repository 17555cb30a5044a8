/** Returns nothing if the work throws. Only for work that may fail at any time, and where nobody has to hear why. */
export function attempt<Answer>(work: () => Answer): Answer | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}
