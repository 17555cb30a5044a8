type ScreenSettler<Value> = {
  /** Tells what is in front now; null for what is not to be kept. */
  see: (value: Value | null) => void
  stop: () => void
}

const keyOf = (value: unknown) => (value === null ? '' : JSON.stringify(value))

/** Hands on what stays in front for a while, and not again what was handed on last. */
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
