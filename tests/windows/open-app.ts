// The whole app for one launch, with desktop windows in memory and its own workspace.
import { mkdirSync, mkdtempSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/websocket'
import type { RouterClient } from '@orpc/server'
import { createMemoryDesktop, type MemoryWindow } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { onTestFinished, vi } from 'vitest'
import type { WindowCommand } from '../../src/shared/window-commands.ts'
import { settled, startApi } from './open-window.ts'
import { furnishHome } from '../app/persons-home.ts'
import type { Router } from '../../main/app/rpc/router.ts'
import type { AppServices } from '../../main/app/start/app.ts'

type TestAppOptions = Partial<AppServices> & {
  isPinned?: boolean
  /** The home of an earlier run, which the app continues. */
  home?: string
}

export async function openTestApp({
  home = realpathSync(mkdtempSync(path.join(tmpdir(), 'app-'))),
  isPinned = true,
  ...ground
}: TestAppOptions = {}) {
  const workspace = path.join(home, 'Workspace')
  mkdirSync(workspace, { recursive: true })
  vi.stubEnv('TESSELWICK_WORKSPACE', isPinned ? workspace : undefined)
  vi.stubEnv('SKIP_ONBOARDING', isPinned ? 'true' : undefined)
  // The work folders of chats are in the person's home.
  for (const [name, value] of Object.entries(furnishHome(home))) vi.stubEnv(name, value)
  // Nothing is fetched for Python. Agents have the computer's own.
  vi.stubEnv('TESSELWICK_UV', path.join(home, 'no-uv'))
  vi.spyOn(console, 'log').mockReturnValue()
  // Each launch needs its own modules, because the workspace, windows and stores belong to the process.
  vi.resetModules()
  const { configureUserDataDirectory } = await import('../../main/app/launch/user-data-folder.ts')
  configureUserDataDirectory({ platform: 'linux', environment: { USER_DATA_DIR: path.join(home, 'data') }, home })
  const { addLogTransport } = await import('../../main/base/logger.ts')
  const lines: string[] = []
  addLogTransport({ name: 'test', level: 'info', write: ({ data }) => void lines.push(data.map(String).join(' ')) })
  const { captureFor } = await import('../../main/base/capture-exception.ts')
  const { publisher } = await import('../../main/base/publisher.ts')
  const { installWorkspaceHost } = await import('@tesselwick/workspace/lib/host.ts')
  installWorkspaceHost({ captureException: captureFor('workspace'), publisher })
  const { openWorkspace } = await import('../../main/app/workspaces/opening/open-workspace.ts')
  openWorkspace()

  const desktop = createMemoryDesktop()
  const exit = Promise.withResolvers<number>()
  const { openApp } = await import('../../main/app/start/app.ts')
  const { launches } = desktop.capabilities
  const app = openApp({ launches, startDesktop: async () => desktop, exit: exit.resolve, say() {}, async sayLastWords() {}, ...ground })
  onTestFinished(() => app.quitting.leave(0))

  /** Loads a window's page, which then follows its commands. */
  async function load(given?: MemoryWindow) {
    const window = given ?? (await vi.waitUntil(() => desktop.windows.list()[0]))
    const api = await startApi(window)
    const client = createORPCClient<RouterClient<Router>>(new RPCLink({ websocket: window.page.openPort() as unknown as WebSocket }))
    const commands: WindowCommand[] = []
    void (async () => {
      for await (const command of await client.window.events.command()) commands.push(command)
    })().catch(() => {}) // The window has closed.
    await settled()
    const alerts = () => commands.filter((command) => command.type === 'showAlert')
    return { api, client, commands, window, alerts }
  }
  return { ...app, desktop, home, workspace, lines, load, exited: exit.promise }
}
