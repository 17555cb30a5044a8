/** Where an update of the app stands, as every window and the application menu show it. */
export type UpdateStatus =
  | { type: 'checking'; notifyUser: boolean }
  /** This build does not update itself. */
  | { type: 'inactive'; notifyUser: boolean }
  | { type: 'available'; notifyUser: boolean; version: string }
  /** `progress` goes from 0 to 100. */
  | { type: 'downloading'; progress: number; version?: string }
  /** A build is staged and ready to install. */
  | { type: 'downloaded'; version?: string }
  | { type: 'not-available'; notifyUser: boolean }
  | { type: 'error'; message?: string; notifyUser: boolean }
  /** The app is about to quit. */
  | { type: 'installing'; notice?: string; notifyUser: true }
  | { type: 'canceled' }

/** How a request to install the staged build ended. */
export type InstallOutcome =
  | { type: 'installing' }
  | { type: 'failed'; message: string }
  /** A newer release than the staged build is downloading; it can be installed once its download finishes. */
  | { type: 'deferred'; version: string }
  | { type: 'no-update' }
  | { type: 'quit-canceled' }

/** One release of the app with its notes. */
export type Release = {
  version: string
  /** An ISO date and time. */
  publishedAt: string
  /** A short opening paragraph. */
  summary?: string
  /** The notes in Markdown. */
  body: string
}
