import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { startDesktop } from '../index.ts'

/** A main process for tests to kill: starts the desktop, prints the browser's process id and keeps running. */
const [folder, interfaceFolder] = process.argv.slice(2)
const desktop = await startDesktop({
  appName: 'Tesselwick',
  profileFolder: path.join(folder, 'browser'),
  interfaceFolder,
  logger: silentLogger,
  run: () => Promise.reject(new Error('No program runs in this test')),
  headless: true,
})
await desktop.windows.open({ bootValues: {} })
console.log(desktop.browser.pid)
