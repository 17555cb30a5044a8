/**
 * Starts the whole app like `npm start` does, with its own home folder. Tests use its windows like a person would.
 *
 *     const app = await startApp({ workspace: { 'notes.md': '# Notes' } })
 *     const window = await app.window()
 *     await window.getByRole('button', { exact: true, name: 'Files' }).click()
 *
 * Each window is a Playwright page, with real clicks and keys. The app ends with the test.
 */
import { onTestFinished } from 'vitest'
import { runApp, type App, type AppOptions } from './run-app.ts'

export type { App } from './run-app.ts'

export async function startApp(options?: AppOptions): Promise<App> {
  const app = await runApp(options)
  onTestFinished(() => app.end())
  return app
}
