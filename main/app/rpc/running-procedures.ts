/** Which procedures run now, and which ran since somebody last asked: when the main thread stalled, one of them may have done it. */

export function createRunningProcedures() {
  const running = new Map<string, number>()
  let ran = new Set<string>()

  return {
    /** Around every call that the router serves. A stream counts until its first value can be read. */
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
    /** Those that ran since the last call of this, ended or not. */
    takeRan(): string[] {
      const taken = Array.from(ran)
      ran = new Set(running.keys())
      return taken
    },
  }
}

/** The calls of this process's router. */
export const runningProcedures = createRunningProcedures()
