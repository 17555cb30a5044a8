/** Keeps the handler that was set last. What `set` answers takes it away again. */
export function keepLastHandler<Handler>() {
  let last: Handler | undefined
  return {
    now: () => last,
    set: (handler: Handler) => {
      last = handler
      return () => {
        if (last === handler) last = undefined
      }
    },
  }
}
