type Act = { running: number; waiting: (() => void)[]; failedForAll?: { outcome: unknown } }

/**
 * Does the parts of one press, such as each of a thousand deletions, a few at a time and in the order in which they were asked for. A
 * window asks for all of them at once, so that everything is done even if the window closes. Once an outcome is one that all others would
 * have too, they get it without being tried.
 */
export function createActs<Outcome>(isForAll: (outcome: Outcome) => boolean) {
  const acts = new Map<string, Act>()
  return async <Own extends Outcome>(id: string, atOnce: number, work: () => Promise<Own>): Promise<Own> => {
    const act = acts.get(id) ?? { running: 0, waiting: [] }
    acts.set(id, act)
    // Whoever is done hands its place to the next one.
    if (act.running >= atOnce) await new Promise<void>((resolve) => act.waiting.push(resolve))
    else act.running++
    try {
      if (act.failedForAll) return act.failedForAll.outcome as Own
      const outcome = await work()
      if (isForAll(outcome)) act.failedForAll = { outcome }
      return outcome
    } finally {
      const next = act.waiting.shift()
      if (next) next()
      else if (--act.running === 0) acts.delete(id)
    }
  }
}
