import { spawn } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ExtensionConnection, ExtensionDesktopApp } from '../../../../src/shared/browser/extensions.ts'
import { logger } from '../../../base/logger.ts'
import { runProgram } from '../../../base/run-program.ts'
import { extensionOrigin } from '../extension-id.ts'
import { askHost } from './ask-host.ts'
import { DESKTOP_APPS, type DesktopApp, type DesktopApps } from './desktop-apps.ts'
import { readHostManifest, type Computer } from './host-manifest.ts'

/** Whether the desktop apps of some extensions take this browser: they may refuse one that they do not know. Nothing here fails. */
export type DesktopAppChecks = {
  /** What the list of extensions shows of an extension's desktop app; null for one that needs none. */
  desktopAppOf(id: string): ExtensionDesktopApp | null
  checkExtensionConnection(id: string): Promise<ExtensionConnection>
  /** Opens the app, so that the person can allow this browser there. */
  openDesktopApp(id: string): Promise<void>
}

type DesktopAppServices = Partial<Computer> & {
  /** Opens a file or an app as the system does. */
  openPath: (path: string) => Promise<Result<void>>
  apps?: DesktopApps
  replyTimeoutMs?: number
}

const REPLY_TIMEOUT_MS = 5000

export function createDesktopAppChecks(services: DesktopAppServices): DesktopAppChecks {
  const { apps = DESKTOP_APPS, home = os.homedir(), openPath, platform = process.platform, run = runProgram } = services
  const appFor = (id: string) => (Object.hasOwn(apps, id) ? apps[id] : undefined)
  const manifestOf = ({ host }: DesktopApp) => readHostManifest(host, { home, platform, run })

  return {
    desktopAppOf(id) {
      const app = appFor(id)
      return app ? { name: app.name } : null
    },
    async checkExtensionConnection(id) {
      const app = appFor(id)
      if (!app) return null
      const manifest = await manifestOf(app)
      if (!manifest?.allowed_origins.includes(`${extensionOrigin(id)}/`)) return 'no-app'
      const reply = await askHost(manifest.path, id, app.ask, services.replyTimeoutMs ?? REPLY_TIMEOUT_MS)
      if (reply !== null) return reply.includes(app.refusal) ? 'refused' : 'connected'
      logger.warn(`${app.name}'s helper did not answer the connection check`)
      return null
    },
    async openDesktopApp(id) {
      const app = appFor(id)
      const manifest = app && (await manifestOf(app))
      if (!manifest) return
      const place = appPathOf(manifest.path, app, platform)
      if (!place) return logger.warn(`no app to open beside ${manifest.path}`)
      const opened = platform === 'linux' ? await startProgram(place) : await openPath(place)
      if (!opened.ok) logger.warn(`could not open ${place}: ${opened.error.message}`)
    },
  }
}

/** On Linux nothing opens a program as it opens a file. */
function startProgram(program: string): Promise<Result<void>> {
  return new Promise((resolve) => {
    const child = spawn(program, { detached: true, stdio: 'ignore' })
    child.once('error', (error) => resolve(fail(error)))
    child.once('spawn', () => {
      child.unref()
      resolve(ok())
    })
  })
}

/** On macOS the outermost bundle that holds the host program: its helpers may be bundles of their own. */
function appPathOf(program: string, { appBeside: [first] }: DesktopApp, platform: NodeJS.Platform): string | undefined {
  if (platform === 'darwin') return /^.*?\.app(?=\/)/.exec(program)?.[0]
  const paths = platform === 'win32' ? path.win32 : path.posix
  return first && paths.join(paths.dirname(program), first)
}
