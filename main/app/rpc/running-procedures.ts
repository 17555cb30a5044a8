/** Tracks which procedures are running and which ran recently. When the main thread stalls, one of them may be the cause. */

export function createRunningProcedures() {
  const running = new Map<string, number>()
  let ran = new Set<string>()

  return {
    /** Wraps every call that the router serves. A stream counts until its first value is available. */
    async track<Answer>({ path, next }: { path: readonly string[]; next: () => Promise<Answer> }): Promise<Answer> {
      const name = path.join('.')
      ran.add(name)
      running.set(name, (running.get(name) ?? 0) + 1)
      try {
        return await next()
      } finally {
        const left = (running.get(name) ?? 1) - 1
        if (left) running.set(name, left)
        else running.delete(name)
      }
    },
    running: (): string[] => Array.from(running.keys()),
    /** Returns the procedures that ran since the last call of this function, whether or not they have ended. */
    takeRan(): string[] {
      const taken = Array.from(ran)
      ran = new Set(running.keys())
      return taken
    },
  }
}

/** The procedure calls of this process's router. */
export const runningProcedures = createRunningProcedures()
