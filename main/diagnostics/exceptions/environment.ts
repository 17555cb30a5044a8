import { arch, homedir, platform, version } from 'node:os'
import path from 'node:path'
import type { EventPaths } from './build-event.ts'

/** What only the app knows about itself. Passed in once, at the start. */
export type CaptureEnvironment = {
  userDataDir: string
  app: { channel: string; flavor: string; packaged: boolean; version: string }
  /** The name of a preview build. */
  previewName?: string
  /** The folder with the app's own code, and the start of the addresses from which windows load it. */
  appRoot?: string
  urlRoots?: () => string[]
  locale?: () => string
  /** The versions of the desktop's components by name. The browser engine's is under `chrome`. */
  runtime?: () => Record<string, string>
  /** While the platform's API doesn't answer, network errors aren't recorded. */
  platformApiAnswers?: () => boolean
}

let environment: CaptureEnvironment = {
  userDataDir: '',
  app: { channel: 'unknown', flavor: 'unknown', packaged: false, version: '0.0.0' },
}

export const getCaptureEnvironment = () => environment

export function setCaptureEnvironment(given: CaptureEnvironment): void {
  environment = given
}

/** This computer's folder for diagnostics, shared by all workspaces. */
export function diagnosticsFolder(): string {
  return path.join(environment.userDataDir, 'diagnostics')
}

/** The current environment, which every event of the main process contains. */
export function eventContexts() {
  const { app, locale, runtime } = environment
  const dates = Intl.DateTimeFormat().resolvedOptions()
  return {
    app,
    culture: { locale: locale?.() ?? dates.locale, timeZone: dates.timeZone },
    os: { arch: arch(), platform: platform(), version: version() },
    process: { rssMb: Math.round(process.memoryUsage.rss() / 1024 / 1024), uptimeMs: Math.round(process.uptime() * 1000) },
    runtime: { ...runtime?.(), node: process.versions.node },
  }
}

export function eventPaths(): EventPaths {
  return { home: homedir(), appRoot: environment.appRoot, urlRoots: environment.urlRoots?.() }
}
