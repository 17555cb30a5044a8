/** Calls `listener` at each event of that name. Returns a function that stops this. */
export type On<Events extends object> = <Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void) => () => void
