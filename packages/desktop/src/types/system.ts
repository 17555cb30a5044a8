import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { On } from './events.ts'
import type { Bounds } from './windows.ts'

/** What the system's module gets from the desktop around it. */
export type SystemServices = {
  run: RunProgram
  logger: Logger
  appName: string
  /** As the browser sees them. */
  screens(): Promise<Screen[]>
}

/** What only the operating system can do. A failure says in one sentence what is missing, also which program to install. */
export type System = {
  /** The chosen paths; none when the person cancels. */
  chooseFiles(options?: ChooseOptions & { several?: boolean }): Promise<Result<string[]>>
  chooseFolder(options?: ChooseOptions): Promise<Result<string | undefined>>
  chooseSavePath(options?: ChooseOptions & { fileName?: string }): Promise<Result<string | undefined>>
  /** Shows a notification; `onClick` is called when the person picks it, where the system tells. */
  notify(notification: Notification): Promise<Result<{ withdraw(): void }>>
  /** Locks a secret with the system's keyring. Only `unseal` on this computer opens what it answers. */
  seal(secret: string): Promise<Result<string>>
  unseal(sealed: string): Promise<Result<string>>
  /** Whether `seal` works here, or why not. */
  sealing(): Promise<Result<void>>
  trash(paths: string[]): Promise<Result<void>>
  /** Opens an address with the system's own program for it. Which schemes may leave the app is for the caller to judge. */
  openAddress(address: string): Promise<Result<void>>
  /** `app` is the program's own file, or on Linux the desktop file that describes it. */
  openPath(path: string, options?: { app?: string }): Promise<Result<void>>
  /** Shows the file, selected, in the system's file manager. */
  reveal(path: string): Promise<Result<void>>
  /** Puts files on the clipboard, as a file manager does. */
  copyFiles(paths: string[]): Promise<Result<void>>
  /**
   * What a page puts on its drag, by type. The browser lets no page drag a file itself: programs that know how fetch a
   * copy of a single one from `address`, where the page reads it, and others take the paths as text.
   */
  dragFiles(files: { path: string; address?: string }[]): Record<string, string>
  screens(): Promise<Screen[]>
  /** Where the pointer is; none where the system does not tell. */
  pointer(): Promise<{ x: number; y: number } | undefined>
  /** How long the person has touched neither mouse nor keys; none where the system does not tell. */
  idleSeconds(): Promise<number | undefined>
  on: On<{ suspend: void; resume: void; screens: Screen[] }>
  stop(): void
}

export type ChooseOptions = { title?: string; buttonLabel?: string; startingAt?: string; extensions?: string[] }
export type Notification = { title: string; body?: string; silent?: boolean; urgent?: boolean; iconPath?: string; onClick?: () => void }
export type Screen = {
  id: string
  bounds: Bounds
  /** Without the system's own bars. */
  workArea: Bounds
  scale: number
  isPrimary: boolean
}
