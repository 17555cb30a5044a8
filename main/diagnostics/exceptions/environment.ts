import { arch, homedir, platform, version } from 'node:os'
import path from 'node:path'
import type { EventPaths } from './build-event.ts'

/** What only the app knows of itself; handed in once at the start. */
export type CaptureEnvironment = {
  userDataDir: string
  app: { channel: string; flavor: string; packaged: boolean; version: string }
  /** What a preview build is called. */
  previewName?: string
  /** The folder that the app's own code runs from, and the beginnings of the addresses that windows load it under. */
  appRoot?: string
  urlRoots?: () => string[]
  locale?: () => string
  /** Versions of the desktop's parts by name: the browser's engine under `chrome`. */
  runtime?: () => Record<string, string>
  /** While the platform API does not answer, errors of the network are not worth recording. */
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

/** This computer's folder for what diagnostics keep, whichever workspace is open. */
export function diagnosticsFolder(): string {
  return path.join(environment.userDataDir, 'diagnostics')
}

/** The environment at this moment, as every event of the main process carries it. */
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
