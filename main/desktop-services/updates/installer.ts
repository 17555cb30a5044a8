import { access, constants } from 'node:fs/promises'
import path from 'node:path'
import type { FeedRelease } from './feed/release-file.ts'

/** A downloaded artifact and what its feed says about it. */
export type StagedUpdate = { file: string; info: FeedRelease }

/** How this installation of the app replaces itself with a downloaded build. */
export type Installer = {
  /** The ending of the artifact's name. */
  extension: string
  /** Whether the system will ask for the person's password. */
  asksForPassword?: boolean
  /** Prepares the download, which may take a while. Throws if it can't be installed. */
  prepare?(file: string): Promise<void>
  /** Installs the file and checks what it puts in place against the published `sha512`. Throws if the app should keep running as it is. */
  install(file: string, sha512: string): Promise<void>
}

export type InstallerServices = {
  userDataDir: string
  /** Quits the app without asking. With `restart`, the desktop starts it again. */
  leave: (options?: { restart?: boolean }) => void
}

/** Whether this person may replace the app. If not, updating is up to whoever installed it. */
export const canReplace = (app: string): Promise<boolean> =>
  access(path.dirname(app), constants.W_OK).then(
    () => true,
    () => false,
  )
