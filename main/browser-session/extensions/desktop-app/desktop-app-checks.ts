import type { ChildProcess } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import { startProgram } from '@tesselwick/shared/processes/start-program.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import type { ExtensionConnection, ExtensionDesktopApp } from '../../../../src/shared/browser/extensions.ts'
import { logger } from '../../../base/logger.ts'
import { endTree, runProgram } from '../../../base/run-program.ts'
import { extensionOrigin } from '../extension-id.ts'
import { DESKTOP_APPS, type DesktopApp, type DesktopApps } from './desktop-apps.ts'
import { readHostManifest, type Computer } from './host-manifest.ts'

/**
 * Checks whether the desktop apps that some extensions need accept this browser, since they may refuse unknown ones. None of these
 * functions throws.
 */
export type DesktopAppChecks = {
  /** What the list of extensions shows about an extension's desktop app. Null if it needs none. */
  desktopAppOf(id: string): ExtensionDesktopApp | null
  checkExtensionConnection(id: string): Promise<ExtensionConnection>
  /** Opens the desktop app, so that the person can allow this browser there. */
  openDesktopApp(id: string): Promise<void>
}

type DesktopAppServices = Partial<Computer> & {
  /** Opens a file or an app with the system's default. */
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
      const opened = platform === 'linux' ? await leaveOpen(place) : await openPath(place)
      if (!opened.ok) logger.warn(`could not open ${place}: ${opened.error.message}`)
    },
  }
}

/** On Linux, a program can't be opened like a file. */
function leaveOpen(program: string): Promise<Result<void>> {
  return new Promise((resolve) => {
    const child = startProgram(program, [], { detached: true, isPersons: true, stdio: 'ignore' })
    child.once('error', (error) => resolve(fail(error)))
    child.once('spawn', () => {
      child.unref()
      resolve(ok())
    })
  })
}

/**
 * The path of the desktop app. On macOS this is the outermost bundle around the host program, since helpers may have bundles of their own.
 */
function appPathOf(program: string, { appBeside: [first] }: DesktopApp, platform: NodeJS.Platform): string | undefined {
  if (platform === 'darwin') return /^.*?\.app(?=\/)/.exec(program)?.[0]
  const paths = platform === 'win32' ? path.win32 : path.posix
  return first && paths.join(paths.dirname(program), first)
}

const LENGTH_BYTES = 4

/**
 * Starts a host program as Chrome does for an extension, sends it one message and returns the text of its first reply. Null if none comes
 * in time. The program is always ended afterwards.
 */
function askHost(program: string, id: string, message: unknown, timeoutMs: number): Promise<string | null> {
  return new Promise((resolve) => {
    let child: ChildProcess
    try {
      child = startProgram(program, [`${extensionOrigin(id)}/`], {
        stdio: ['pipe', 'pipe', 'ignore'],
        // Gives the program its own process group, so that whatever it starts is ended too.
        detached: process.platform !== 'win32',
      })
    } catch {
      return resolve(null)
    }
    const timer = setTimeout(() => end(null), timeoutMs)
    let received = Buffer.alloc(0)
    let isOver = false
    function end(reply: string | null) {
      if (isOver) return
      isOver = true
      clearTimeout(timer)
      endTree(child, 'SIGKILL', process.platform)
      child.stdout?.destroy()
      resolve(reply)
    }

    child.stdout?.on('data', (chunk: Buffer) => {
      received = Buffer.concat([received, chunk])
      if (received.length < LENGTH_BYTES) return
      const replyEnd = LENGTH_BYTES + received.readUInt32LE()
      if (received.length >= replyEnd) end(received.toString('utf8', LENGTH_BYTES, replyEnd))
    })
    child.on('error', () => end(null))
    // Unlike `exit`, this comes after all output.
    child.on('close', () => end(received.length > LENGTH_BYTES ? received.toString('utf8', LENGTH_BYTES) : null))
    // The program may exit without reading the message.
    child.stdin?.on('error', () => {})
    const text = Buffer.from(JSON.stringify(message))
    const length = Buffer.alloc(LENGTH_BYTES)
    length.writeUInt32LE(text.length)
    child.stdin?.write(Buffer.concat([length, text]))
  })
}
