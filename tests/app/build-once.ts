import path from 'node:path'
import { buildApp, MAIN_FILE } from '../../build/build-app.ts'
import { installOnce } from './installed-browser.ts'

/** Before the tests of the whole app: they run what `npm start` runs. */
export default async function buildOnce() {
  if (!(await buildApp())) throw new Error('The app could not be built; the reason stands above.')
  // No test waits for it: where there is none yet, or none to be had, the app installs itself as it does for a person.
  const installed = installOnce(path.join(MAIN_FILE, '../../client')).catch((error: unknown) =>
    console.warn('Each test of the app installs it anew:', error),
  )
  return () => installed
}
