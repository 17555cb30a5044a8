/** The state of an update of the app, as shown in every window and in the app's menu. */
export type UpdateStatus =
  | { type: 'checking'; notifyUser: boolean }
  /** This build doesn't update itself. */
  | { type: 'inactive'; notifyUser: boolean }
  | { type: 'available'; notifyUser: boolean; version: string }
  /** `progress` goes from 0 to 100. */
  | { type: 'downloading'; progress: number; version?: string }
  /** A build has been downloaded and can be installed. */
  | { type: 'downloaded'; version?: string }
  | { type: 'not-available'; notifyUser: boolean }
  | { type: 'error'; message?: string; notifyUser: boolean }
  /** The app is about to quit. */
  | { type: 'installing'; notice?: string; notifyUser: true }
  | { type: 'canceled' }

/** The result of a request to install the downloaded build. */
export type InstallOutcome =
  | { type: 'installing' }
  | { type: 'failed'; message: string }
  /** A newer release than the downloaded one is still downloading, and can be installed after that. */
  | { type: 'deferred'; version: string }
  | { type: 'no-update' }
  | { type: 'quit-canceled' }

/** A release of the app with its notes. */
export type Release = {
  version: string
  /** An ISO date and time. */
  publishedAt: string
  /** A short opening paragraph. */
  summary?: string
  /** The notes in Markdown. */
  body: string
}
