import { AsyncLocalStorage } from 'node:async_hooks'

/** Where the shell sends what one program writes, as far as it can be told before the program runs. */
export type OutputRoute = {
  /** `shown`: the agent may read it as it is. `used`: a file, a variable or another command gets it, byte for byte. */
  stdout: 'shown' | 'used' | 'dropped'
  stderr: 'shown' | 'dropped' | 'with-stdout'
}

const SHOWN: OutputRoute = { stdout: 'shown', stderr: 'shown' }
const routes = new AsyncLocalStorage<OutputRoute>()

export const currentOutputRoute = (): OutputRoute => routes.getStore() ?? SHOWN
export const withOutputRoute = <Answer>(route: OutputRoute, work: () => Answer): Answer => routes.run(route, work)
