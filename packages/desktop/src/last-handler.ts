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

/** The same for a handler of each name. */
export function keepHandlers<Handler>() {
  const handlers = new Map<string, Handler>()
  return {
    get: (name: string) => handlers.get(name),
    set: (name: string, handler: Handler) => {
      handlers.set(name, handler)
      return () => {
        if (handlers.get(name) === handler) handlers.delete(name)
      }
    },
  }
}
