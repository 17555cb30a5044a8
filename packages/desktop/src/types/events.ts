/** Calls `listener` at each event of that name, until the answered function is called. */
export type On<Events extends object> = <Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void) => () => void
