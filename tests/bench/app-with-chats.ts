import { globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { writeChat, writeChats } from '@tesselwick/workspace/lib/chat-list/written-chats.fixture.ts'
import type { Page } from 'playwright-core'
import type { Api } from '../../src/shared/bridge.ts'
import { answerAsides, connectProvider, forgetEndedBrowser, sizedWindow } from '../app/chat-app.ts'
import { runApp, type App } from '../app/run-app.ts'
import { startProvider } from '../provider/start-provider.ts'
import { turnsOfDays } from '../app/turns-of-days.ts'

declare const api: Api

export const TRANSCRIPT = '[data-app-tab-active] [data-slot=message-scroller-content]'

/**
 * Runs the whole app with a provider, on a workspace with chats that have these titles and numbers of turns, and with `others` more of one
 * turn.
 */
export async function runAppWithChats(chats: Record<string, number>, { others = 0 } = {}) {
  const home = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))
  for (const [index, [title, turns]] of Object.entries(chats).entries())
    writeChat(path.join(home, 'Workspace/.tesselwick/chats'), `tour-${index}`, turnsOfDays(title, turns))
  writeChats(path.join(home, 'Workspace/.tesselwick/chats'), others)
  const provider = await startProvider()
  answerAsides(provider)
  let app = await start(home)
  const window = await sizedWindow(app)
  await connectProvider(window, provider)
  return {
    home,
    provider,
    window,
    pid: () => app.pid,
    settled: () => untilSearchable(app.pid),
    stop: () => app.stop(),
    /** Restarts the app, and returns its window. */
    restart: async (environment?: Record<string, string>) => {
      await app.stop()
      forgetEndedBrowser(home)
      app = await start(home, environment)
      return sizedWindow(app)
    },
    end: async () => {
      await app.stop()
      await provider.stop()
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

async function start(home: string, environment?: Record<string, string>): Promise<App> {
  const app = await runApp({ home, isMeasured: true, environment: { SKIP_ONBOARDING: 'true', ...environment } })
  // If a benchmark fails, its app must not keep running next to the next one.
  const leave = () => process.kill(app.pid)
  process.once('exit', leave)
  void app.ended.then(() => process.off('exit', leave))
  return app
}

const LOOK_AGAIN_MS = 3000

/** Waits until the app has read all chats for its search, which begins a while after its start. Linux only. */
async function untilSearchable(pid: number): Promise<void> {
  const read = (file: string) => {
    try {
      return readFileSync(file, 'utf8')
    } catch {
      return '' // The thread has just ended.
    }
  }
  let before = ''
  for (;;) {
    await wait(LOOK_AGAIN_MS)
    const thread = globSync(`/proc/${pid}/task/*`).find((each) => read(`${each}/comm`) === 'chat-search\n')
    const worked = thread ? read(`${thread}/schedstat`) : ''
    if (worked && worked === before) return
    before = worked
  }
}

export const openChat = (window: Page, title: string): Promise<void> =>
  window.getByRole('complementary', { name: 'Inbox' }).getByRole('button', { name: title }).click()

/** Makes the window restore tabs at these addresses, with the first one selected. The id of each is `tab` and its number. */
export async function keepTabs(window: Page, places: readonly string[]): Promise<void> {
  await window.evaluate((all) => {
    const tabs = all.map((pathname, index) => ({ id: `tab${index}`, pathname }))
    api.keptState.set('window', 'app-tabs.v2', { tabs, selectedId: 'tab0', recentlyClosed: [] })
  }, places)
  await window.reload()
}
