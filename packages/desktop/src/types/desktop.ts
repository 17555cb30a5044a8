import type { Logger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { Bridge } from './bridge.ts'
import type { Drawing } from './drawing.ts'
import type { On } from './events.ts'
import type { Extensions } from './extensions.ts'
import type { Guests } from './guests.ts'
import type { Health } from './health.ts'
import type { Launches } from './launches.ts'
import type { Origin } from './origin.ts'
import type { DownloadPlace, Partitions } from './partitions.ts'
import type { Spellchecker } from './spellchecker.ts'
import type { System, SystemServices } from './system.ts'
import type { Windows } from './windows.ts'

export type DesktopOptions = {
  /** The app's name, as the system's menus and windows show it. */
  appName: string
  /** A folder that only this process uses, for the browser's profile and what belongs to it. Created if it is missing. */
  profileFolder: string
  /** The built interface: a page with its files. Every local process may read it, so it must hold no secrets. */
  interfaceFolder: string
  /** The page's name in that folder. "index.html" by default. */
  page?: string
  /**
   * A small script in that folder. It runs in every window once the boot values are there, and before the page's own scripts. The page's
   * first frame waits for it, but for no file.
   */
  firstScript?: string
  logger: Logger
  run: RunProgram
  /** The person's languages, the preferred one first. The spellchecker uses them. */
  languages?: readonly string[]
  /** The browser that the person chose. Without it, an installed one is used. */
  browserPath?: string
  /** Draws windows without showing them, for computers without a display. */
  headless?: boolean
  /** Makes the browser draw without the graphics card, for cards whose driver fails. */
  withoutGraphicsCard?: boolean
  /** The only hosts from which pages that are drawn out of sight may load anything. */
  drawingHosts?: readonly string[]
  /** Called once the browser's program is running. Start work that blocks this process only then. */
  onBrowserStarted?: () => void
  /** Where a file goes that one of the app's own windows saves. Without this function, they can save none. */
  placeForOwnDownload?: (fileName: string) => Promise<DownloadPlace>
  /**
   * The name under which the pages of a folder, or a page in the folder for downloads, keep what they store. Given the present path as in an
   * address. Without this function, they lose it when the path changes.
   */
  keptPageName?: (place: string) => string
  /** The parts of the desktop that need no browser. Those that aren't given are missing from `capabilities`. */
  modules?: { system?: (services: SystemServices) => System; launches?: Launches }
}

export type Desktop = {
  windows: Windows
  bridge: Bridge
  origin: Origin
  health: Health
  capabilities: Capabilities
  browser: Browser
  /** "gone": the browser ended without a call of `stop`, and every window with it. Stop this desktop and start a new one. */
  on: On<{ gone: { reason: string } }>
  /** Closes every window, ends the browser and waits until it has exited. */
  stop(): Promise<void>
}

/** Features that not every browser, system or start offers. A module that is missing is undefined. */
type Capabilities = {
  guests?: Guests
  partitions?: Partitions
  extensions?: Extensions
  drawing?: Drawing
  spellchecker?: Spellchecker
  system?: System
  launches?: Launches
  /** Why there are no page tabs, and which browser supports them, in one sentence for the person. */
  withoutGuests?: string
}

export type Browser = {
  /** The path of the running program. */
  path: string
  /** The browser's own name and version: `Chrome/156.0.8078.159`. */
  version: string
  /** The browser's user agent, unless a page is given another one. */
  userAgent: string
  pid: number
  /** Whether windows are isolated apps. Otherwise they are plain app windows. */
  isolated: boolean
  /** The origin of the app's own pages and their scripts. Plain windows have a new one in each run. */
  pageOrigin: string
}

const DESKTOP_ERROR_KINDS = ['no-browser', 'browser-too-old', 'profile-in-use', 'disk-full', 'sandbox-refused', 'browser-ended'] as const
/** Why the desktop did not start. The error's message is one sentence for the person. */
export type DesktopErrorKind = (typeof DESKTOP_ERROR_KINDS)[number]
