// Only the compile cache comes before the rest: modules that are loaded ahead of it would not be in it.
import { enableCompileCache } from './app/launch/compile-cache.ts'

enableCompileCache()
if (process.platform === 'win32') {
  const { answerVelopackLaunch } = await import('./desktop-services/updates/windows/launch-hooks.ts')
  if (await answerVelopackLaunch(process.argv.slice(2))) process.exit(0)
}
const { startApp } = await import('./app/start/start-app.ts')
await startApp(process.argv.slice(2))
