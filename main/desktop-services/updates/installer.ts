import { access, constants } from 'node:fs/promises'
import path from 'node:path'
import type { FeedRelease } from './feed/release-file.ts'

/** A downloaded artifact, with what its feed published of it. */
export type StagedUpdate = { file: string; info: FeedRelease }

/** How this install of the app puts a downloaded build in its own place. */
export type Installer = {
  /** What the artifact's name ends in. */
  extension: string
  /** The system will ask for the person's password. */
  asksForPassword?: boolean
  /** Gets the download ready, which may take a while. Throws what speaks against it. */
  prepare?(file: string): Promise<void>
  /** `sha512` is the published one: what is put in place is held against it. Throws when the app is to run on as it is. */
  install(file: string, sha512: string): Promise<void>
}

export type InstallerServices = {
  userDataDir: string
  /** Ends the app without asking; with `restart` the desktop starts it again. */
  leave: (options?: { restart?: boolean }) => void
}

/** Whether this person may put something else in the app's place. Where they may not, whoever put it there also updates it. */
export const canReplace = (app: string): Promise<boolean> =>
  access(path.dirname(app), constants.W_OK).then(
    () => true,
    () => false,
  )
