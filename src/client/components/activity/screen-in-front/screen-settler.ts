type ScreenSettler<Value> = {
  /** Reports what is in front now, or null if it isn't to be logged. */
  see: (value: Value | null) => void
  stop: () => void
}

const keyOf = (value: unknown) => (value === null ? '' : JSON.stringify(value))

/** Passes on a value once it has stayed in front for a while, unless it is the value passed on last. */
export function createScreenSettler<Value>({
  delayMs,
  onSettled,
}: {
  delayMs: number
  onSettled: (value: Value) => void
}): ScreenSettler<Value> {
  let inFront: string | undefined
  let settled: string | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    see(value) {
      const key = keyOf(value)
      if (key === inFront) return
      inFront = key
      clearTimeout(timer)
      if (key === settled) return
      timer = setTimeout(() => {
        settled = key
        if (value !== null) onSettled(value)
      }, delayMs)
    },
    stop: () => clearTimeout(timer),
  }
}
