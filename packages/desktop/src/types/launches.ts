import type { On } from './events.ts'

export type LaunchOptions = {
  /** Where the claims lie; only the person may read it. */
  folder: string
  /** What there is one of, such as a workspace's local id. */
  name: string
  /** The link scheme whose addresses are told apart from other arguments. */
  linkScheme: string
  arguments: string[]
  workingFolder: string
}

export type Launches = {
  /** Everything that was handed over before the first listener came is kept for it. */
  on: On<{
    /** A later launch, with its arguments as they were given. */
    arguments: { arguments: string[]; workingFolder: string }
    link: string
    files: string[]
    /** A later launch that asked for nothing: show the app. */
    activate: void
  }>
  /** Makes this app the one that opens links of its scheme. */
  registerLinkScheme(): Promise<boolean>
  /** Starts the app anew once this process has ended. */
  restart(extraArguments?: string[]): void
  /** Lets the next launch be the first. */
  release(): Promise<void>
}
