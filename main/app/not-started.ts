/** Stands for what only a started workspace has. Whoever uses it is told so. */
export const notStarted = <Value extends object>(): Value =>
  new Proxy({} as Value, {
    get() {
      throw new Error('The workspace has not started yet')
    },
  })
