import type { On } from './events.ts'

export type LaunchOptions = {
  /** The folder for the claims. Only the person may read it. */
  folder: string
  /** The name of what may run only once, such as a workspace's local id. */
  name: string
  /** The scheme of links that are separated from other arguments. */
  linkScheme: string
  arguments: string[]
  workingFolder: string
}

export type Launches = {
  /** Events from before the first listener are kept for it. */
  on: On<{
    /** A later launch, with its arguments as they were given. */
    arguments: { arguments: string[]; workingFolder: string }
    link: string
    /** Paths, whether anything is there or not, and `file:` addresses that lead to no path on this computer. */
    files: string[]
    /** A later launch that asked for nothing in particular: show the app. */
    activate: void
  }>
  /** Makes this app the one that opens links of its scheme. */
  registerLinkScheme(): Promise<boolean>
  /** Restarts the app once this process has ended. */
  restart(extraArguments?: string[]): void
  /** Lets the next launch be the first. */
  release(): Promise<void>
}
