/** Keeps the handler that was set last. `set` returns a function that removes it. */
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
