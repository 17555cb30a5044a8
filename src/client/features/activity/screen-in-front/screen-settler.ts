type ScreenSettler<Value> = {
  /** Reports what is in front now, or null if it isn't to be logged. */
  see: (value: Value | null) => void
  stop: () => void
}

type ScreenSettlerOptions<Value> = {
  delayMs: number
  /** Values with the same identity are the same screen. By default, those that are equal. */
  identityOf?: (value: Value) => unknown
  onSettled: (value: Value) => void
}

/** Passes on a value once its screen has stayed in front for a while, unless it is the screen passed on last. */
export function createScreenSettler<Value>({
  delayMs,
  identityOf = (value) => value,
  onSettled,
}: ScreenSettlerOptions<Value>): ScreenSettler<Value> {
  let latest: Value | null = null
  let inFront: string | undefined
  let settled: string | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    see(value) {
      latest = value
      const key = value === null ? '' : JSON.stringify(identityOf(value))
      if (key === inFront) return
      inFront = key
      clearTimeout(timer)
      if (key === settled) return
      timer = setTimeout(() => {
        settled = key
        if (latest !== null) onSettled(latest)
      }, delayMs)
    },
    stop: () => clearTimeout(timer),
  }
}
