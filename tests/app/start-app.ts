/**
 * Starts the whole app, as `npm start` does, in a home of its own, and drives its windows as a person would.
 *
 *     const app = await startApp({ workspace: { 'notes.md': '# Notes' } })
 *     const window = await app.window()
 *     await window.getByRole('button', { name: 'Files' }).click()
 *
 * Windows are Playwright's pages: real clicks and keys, `screenshot`. The app ends with the test.
 */
import { onTestFinished } from 'vitest'
import { runApp, type App, type AppOptions } from './run-app.ts'

export type { App } from './run-app.ts'

export async function startApp(options?: AppOptions): Promise<App> {
  const app = await runApp(options)
  onTestFinished(() => app.end())
  return app
}
