import { spawn } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { Browser, Page } from 'playwright-core'
import { MAIN_FILE } from '../../build/build-app.ts'
import { WITH_SYSTEM_CALLS } from '../../main/base/system-calls.ts'
import { attachToBrowser, writeOpenBrowser } from './drive-browser.ts'
import { bringInstalledBrowser } from './installed-browser.ts'
import { furnishHome } from './persons-home.ts'

export type AppOptions = {
  /** The files of the app's workspace, by path. */
  workspace?: Record<string, string>
  /** The arguments after `npm start --`. */
  arguments?: string[]
  /** Added to the environment. `undefined` removes a variable. */
  environment?: Record<string, string | undefined>
  /** An X display such as ":77". Without one, the windows are hidden. */
  display?: string
  /** The home of an earlier run. By default a new one, which is deleted with the app. */
  home?: string
  /** The main file of another build than that of this folder. */
  mainFile?: string
  /** For benchmarks. Playwright then can't see what the windows load, and doesn't slow them down. */
  isMeasured?: boolean
}

export type App = {
  /** The temporary folder that acts as the person's home. */
  home: string
  workspaceFolder: string
  pid: number
  /** Waits for the window with this number, in the order of opening. */
  window(index?: number): Promise<Page>
  /** The windows that are open now. Waits until there is at least one. */
  windows(): Promise<Page[]>
  /** Everything that the app has written to the terminal. */
  said(): string
  /** The exit code. */
  ended: Promise<number | null>
  hasEnded(): boolean
  /** Ends the app like Ctrl+C does, and waits for its end. */
  stop(): Promise<void>
  /** Ends the app and deletes its home, unless `home` was given. */
  end(): Promise<void>
}

const START_LIMIT_MS = 60_000
/** On a busy computer, a clean exit takes long. A killed app would lose what its test checks. */
const STOP_LIMIT_MS = 30_000
/** A browser that doesn't respond must not keep its app running. */
const DETACH_LIMIT_MS = 5000

const pagesOf = (browser: Browser) => browser.contexts().flatMap((context) => context.pages())

/** Runs the app like `npm start` does, for tests (`startApp`) and benchmarks. The caller has to call `end`. */
export async function runApp(options: AppOptions = {}): Promise<App> {
  const home = options.home ?? (await mkdtemp(path.join(tmpdir(), 'tesselwick-home-')))
  const session = furnishHome(home)
  const workspaceFolder = path.join(home, 'Workspace')
  await mkdir(workspaceFolder, { recursive: true })
  for (const [name, text] of Object.entries(options.workspace ?? {})) {
    await mkdir(path.dirname(path.join(workspaceFolder, name)), { recursive: true })
    await writeFile(path.join(workspaceFolder, name), text)
  }
  const pinned =
    options.environment && 'TESSELWICK_WORKSPACE' in options.environment ? options.environment.TESSELWICK_WORKSPACE : workspaceFolder
  if (!options.home && pinned) bringInstalledBrowser(path.join(home, 'data'), pinned)
  const child = spawn(process.execPath, [...WITH_SYSTEM_CALLS, options.mainFile ?? MAIN_FILE, ...(options.arguments ?? [])], {
    cwd: home,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...session,
      LANG: 'en_GB.UTF-8',
      DISPLAY: options.display,
      USER_DATA_DIR: path.join(home, 'data'),
      TESSELWICK_WORKSPACE: workspaceFolder,
      // Only the tests of first-run setup need it.
      SKIP_ONBOARDING: pinned === undefined ? undefined : 'true',
      TESSELWICK_BROWSER: await writeOpenBrowser(home),
      // Nothing is fetched for Python. Agents have the computer's own.
      TESSELWICK_UV: path.join(home, 'no-uv'),
      ...options.environment,
    },
  })
  let said = ''
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text: string) => (said += text))
  const gone = new AbortController()
  const ended = new Promise<number | null>((resolve) => {
    child.once('close', (code) => {
      gone.abort(new Error(`The app has ended with code ${code}:\n${said}`))
      resolve(code)
    })
  })

  let attached: ReturnType<typeof attachToBrowser> | undefined
  const app: App = {
    home,
    workspaceFolder,
    pid: child.pid ?? 0,
    ended,
    hasEnded: () => gone.signal.aborted,
    said: () => said,
    async window(index = 0) {
      const signal = AbortSignal.any([gone.signal, AbortSignal.timeout(START_LIMIT_MS)])
      attached ??= attachToBrowser(home, signal, { seesNetwork: !options.isMeasured })
      const { browser } = await attached
      for (;;) {
        signal.throwIfAborted()
        const page = pagesOf(browser)[index]
        if (page) return page
        await wait(20)
      }
    },
    async windows() {
      await app.window()
      return pagesOf((await attached!).browser)
    },
    async stop() {
      // If the browser never connected or has already closed, there is nothing to detach.
      if (attached)
        await settledWithin(
          attached.then(({ detach }) => detach()),
          DETACH_LIMIT_MS,
        )
      child.kill('SIGTERM')
      const limit = setTimeout(() => child.kill('SIGKILL'), STOP_LIMIT_MS)
      await ended
      clearTimeout(limit)
    },
    async end() {
      await app.stop()
      if (!options.home) await rm(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
  return app
}
