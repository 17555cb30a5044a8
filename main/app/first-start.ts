import path from 'node:path'
import { DesktopError, startDesktop, type Desktop, type DesktopOptions } from '@tesselwick/desktop/index.ts'
import { claimLaunch } from '@tesselwick/desktop/launches/claim-launch.ts'
import { createSystem } from '@tesselwick/desktop/system/create-system.ts'
import type { Launches, LaunchOptions } from '@tesselwick/desktop/types/launches.ts'
import { logger } from '../base/logger.ts'
import { runProgram } from '../base/run-program.ts'
import { setDesktop } from './desktop.ts'
import { flushKeptState } from './kept-state/kept-state.ts'
import { APP_NAME_SLUG } from './launch/build.ts'
import { APP_NAME, configureUserDataDirectory, userDataFolder } from './launch/user-data-folder.ts'
import { startWindows } from './windows/start-windows.ts'
import { openWorkspace } from './workspaces/opening/open-workspace.ts'

/** A browser that ends by itself is started again, but not more often than this: it would go on for ever. */
const RESTART_SPACING_MS = 60_000

/** Opens the app's window and stays until the last one is closed. A second start hands its arguments to the first and ends. */
export async function startApp(given: string[]): Promise<void> {
  const launches = await claimOrLeave(given)
  const headless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  if (headless)
    console.log('There is no display, so Tesselwick runs with hidden windows; to see them, start it in a desktop session or set DISPLAY.')
  const options: DesktopOptions = {
    appName: APP_NAME,
    profileFolder: path.join(userDataFolder(), 'browser/first'),
    interfaceFolder: path.resolve(import.meta.dirname, '../client'),
    logger: logger.scope('desktop'),
    run: runProgram,
    headless,
    modules: { system: createSystem, launches },
  }
  let desktop: Desktop | undefined
  let isLeaving = false
  const leave = async (code: number) => {
    if (isLeaving) return
    isLeaving = true
    await windows.leave()
    // From here on the next start is a first one again.
    await launches.release()
    await desktop?.stop()
    process.exit(code)
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void leave(0))

  const fail = (error: unknown) => {
    console.error(error instanceof DesktopError ? error.message : error)
    return leave(1)
  }

  configureUserDataDirectory()
  openWorkspace()
  const { attach, launch, windows } = startWindows({ launches, quit: () => void leave(0), onFailure: (error) => void fail(error) })
  process.once('exit', flushKeptState)

  let restartedAt = -Infinity
  const open = async () => {
    // The browser starts while the rest of the app loads.
    const [started, { connect }] = await Promise.all([startDesktop(options), import('./rpc/connect.ts')])
    desktop = started
    setDesktop(started)
    started.bridge.onPort(connect)
    attach(started)
    started.on('gone', ({ reason }) => {
      if (isLeaving) return
      void started.stop()
      if (performance.now() - restartedAt > RESTART_SPACING_MS) {
        restartedAt = performance.now()
        void start()
        return
      }
      console.error(`${reason} It had only just been started again, so Tesselwick ends too.`)
      void leave(1)
    })
    if (launch.windowsMayOpen()) await windows.restoreAppWindows()
    else launch.openWindows()
  }
  const start = () => open().catch(fail)
  await start()
}

/** Comes back only in the first process: any other has handed its arguments over, and ends. */
async function claimOrLeave(given: string[]): Promise<Launches> {
  const options: LaunchOptions = {
    folder: path.join(userDataFolder(), 'launches'),
    name: 'first',
    linkScheme: APP_NAME_SLUG,
    arguments: given,
    workingFolder: process.cwd(),
  }
  try {
    const claimed = await claimLaunch(options, { run: runProgram, logger: logger.scope('launches'), appName: APP_NAME })
    if (claimed.first) return claimed.launches
    console.log('Tesselwick is already running and comes to the front.')
    process.exit(0)
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    process.exit(1)
  }
}
