import { buildApp } from '../../build/build-app.ts'
import { installOnce } from './installed-browser.ts'

/** Builds the app before the tests that use all of it. They run the same as `npm start`. */
export default async function buildOnce() {
  if (!(await buildApp())) throw new Error('The app could not be built; the reason stands above.')
  // No test waits for this. If it isn't finished or fails, the app installs itself like it does for a person.
  const installed = installOnce().catch((error: unknown) => console.warn('Each test of the app installs it anew:', error))
  return () => installed
}
