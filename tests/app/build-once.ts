import { buildApp } from '../../build/build-app.ts'

/** Before the tests of the whole app: they run what `npm start` runs. */
export default async function buildOnce() {
  if (!(await buildApp())) throw new Error('The app could not be built; the reason stands above.')
}
