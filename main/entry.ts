// Only the compile cache comes before the rest: modules that are loaded ahead of it would not be in it.
import { enableCompileCache } from './app/launch/compile-cache.ts'

enableCompileCache()
const { startApp } = await import('./app/start/start-app.ts')
await startApp(process.argv.slice(2))
