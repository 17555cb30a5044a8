/** A release as its feed tells of it. */
export type ReleaseInfo = { version: string }

/** What an updater hears of its port. Progress goes from 0 to 100. */
export type UpdaterEvents = {
  /** A check found a release that is newer than the running app. */
  available: (release: ReleaseInfo) => void
  notAvailable: () => void
  progress: (percent: number) => void
  /** The release is whole, checked and ready to install. */
  downloaded: (release: ReleaseInfo) => void
  /** `during`: only what fails an install ends one that is under way. */
  failed: (error: Error, during: 'check' | 'download' | 'install') => void
}

type CheckResult = {
  isUpdateAvailable: boolean
  updateInfo: ReleaseInfo
  /** The download that the check began. */
  download?: Promise<unknown>
}

/** Everything about updates that differs by operating system and way of installing. */
export type UpdaterPort = {
  /** Applies the settings of feed and channel; called before every check. */
  configureFeed(): void | Promise<void>
  /** Whether this build updates itself. */
  isActive(): boolean | Promise<boolean>
  checkForUpdates(options: { download: boolean }): Promise<CheckResult | undefined>
  /** Downloads the release that the last check found. One that is under way already is joined. */
  downloadUpdate(): Promise<unknown>
  /** Installs the staged build and quits the app for it. Throws when it can't; the app then runs on. */
  install(options: { automatic: boolean }): Promise<void> | void
  /** The system will ask for the person's password before it installs. */
  asksForPassword?(): boolean | Promise<boolean>
  listen(events: UpdaterEvents): void
}

/** What waits to be installed is not what was published. It is gone; the next check fetches it anew. */
export class StagedUpdateRejectedError extends Error {
  override name = 'StagedUpdateRejectedError'
  constructor(message = NOT_AS_PUBLISHED) {
    super(message)
  }
}
const NOT_AS_PUBLISHED =
  "The update Tesselwick downloaded doesn't match the one that was published, so it wasn't installed. Check for updates to download it again."
