import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { writeChat } from '@tesselwick/workspace/lib/chat-list/written-chats.fixture.ts'
import type { Page } from 'playwright-core'
import { answerAsides, connectProvider, forgetEndedBrowser, sizedWindow } from '../app/chat-app.ts'
import { runApp, type App } from '../app/run-app.ts'
import { startProvider } from '../provider/start-provider.ts'
import { turnsOfDays } from '../app/turns-of-days.ts'

export const TRANSCRIPT = '[data-app-tab-active] [data-slot=message-scroller-content]'

/** The whole app with a provider, on a workspace that holds chats of these titles and numbers of turns. */
export async function runAppWithChats(chats: Record<string, number>) {
  const home = mkdtempSync(path.join(tmpdir(), 'tesselwick-bench-'))
  for (const [index, [title, turns]] of Object.entries(chats).entries())
    writeChat(path.join(home, 'Workspace/.tesselwick/chats'), `tour-${index}`, turnsOfDays(title, turns))
  const provider = await startProvider()
  answerAsides(provider)
  let app = await start(home)
  const window = await sizedWindow(app)
  await connectProvider(window, provider)
  return {
    home,
    provider,
    window,
    stop: () => app.stop(),
    /** Answers the window of an app that has read nothing yet. */
    restart: async () => {
      await app.stop()
      forgetEndedBrowser(home)
      app = await start(home)
      return sizedWindow(app)
    },
    end: async () => {
      await app.stop()
      await provider.stop()
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

async function start(home: string): Promise<App> {
  const app = await runApp({ home, environment: { SKIP_ONBOARDING: 'true' } })
  // A measure that fails must not leave the app at work beside the next one.
  const leave = () => process.kill(app.pid)
  process.once('exit', leave)
  void app.ended.then(() => process.off('exit', leave))
  return app
}

export const openChat = (window: Page, title: string): Promise<void> =>
  window.getByRole('complementary', { name: 'Inbox' }).getByRole('button', { name: title }).click()
