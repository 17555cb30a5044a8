// Only the compile cache comes before the rest: modules that are loaded ahead of it would not be in it.
import { enableCompileCache } from 'node:module'
import path from 'node:path'
import { userDataFolder } from './app/launch/user-data-folder.ts'

// An AppImage lies at a new path on every launch, and the cache goes by path.
if (!process.env.APPIMAGE) enableCompileCache(path.join(userDataFolder(), 'Compile Cache'))

const { startApp } = await import('./app/start/start-app.ts')
await startApp(process.argv.slice(2))
