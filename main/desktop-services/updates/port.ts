/** A release as described by its feed. */
export type ReleaseInfo = { version: string }

/** The events that a port reports to the updater. Progress goes from 0 to 100. */
export type UpdaterEvents = {
  /** A check found a release newer than the running app. */
  available: (release: ReleaseInfo) => void
  notAvailable: () => void
  progress: (percent: number) => void
  /** The release is complete, checked and ready to install. */
  downloaded: (release: ReleaseInfo) => void
  /** `during` says what failed. Only a failure of the install itself ends an install in progress. */
  failed: (error: Error, during: 'check' | 'download' | 'install') => void
}

type CheckResult = {
  isUpdateAvailable: boolean
  updateInfo: ReleaseInfo
  /** The download that the check started. */
  download?: Promise<unknown>
}

/** Everything about updates that depends on the operating system and on how the app was installed. */
export type UpdaterPort = {
  /** Applies the feed and channel settings. Called before every check. */
  configureFeed(): void | Promise<void>
  /** Whether this build updates itself. */
  isActive(): boolean | Promise<boolean>
  checkForUpdates(options: { download: boolean }): Promise<CheckResult | undefined>
  /** Downloads the release that the last check found, or joins a download in progress. */
  downloadUpdate(): Promise<unknown>
  /** Installs the downloaded build and quits the app. Throws if it can't; the app then keeps running. */
  install(options: { automatic: boolean }): Promise<void> | void
  /** Whether the system will ask for the person's password before it installs. */
  asksForPassword?(): boolean | Promise<boolean>
  listen(events: UpdaterEvents): void
}

/** The downloaded file isn't the published one. It has been deleted, and the next check downloads it again. */
export class StagedUpdateRejectedError extends Error {
  override name = 'StagedUpdateRejectedError'
  constructor(message = NOT_AS_PUBLISHED) {
    super(message)
  }
}
const NOT_AS_PUBLISHED =
  "The update Tesselwick downloaded doesn't match the one that was published, so it wasn't installed. Check for updates to download it again."
