// Only the compile cache comes before the rest: modules that are loaded ahead of it would not be in it.
import { stat } from 'node:fs'
import { enableCompileCache } from './app/launch/compile-cache.ts'

enableCompileCache()
// A dead network disk keeps each thread that asks it for something. With the usual four, the app's own data would soon wait for it, too. The
// first asynchronous call starts the threads, and programs that the app starts needn't have as many.
if (!process.env.UV_THREADPOOL_SIZE) {
  process.env.UV_THREADPOOL_SIZE = '16'
  stat(import.meta.filename, () => {})
  delete process.env.UV_THREADPOOL_SIZE
}
if (process.platform === 'win32') {
  const { answerVelopackLaunch } = await import('./desktop-services/updates/windows/launch-hooks.ts')
  if (await answerVelopackLaunch(process.argv.slice(2))) process.exit(0)
}
const { startApp } = await import('./app/start/start-app.ts')
await startApp(process.argv.slice(2))
