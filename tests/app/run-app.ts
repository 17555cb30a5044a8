import { spawn } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import type { Browser, Page } from 'playwright-core'
import { MAIN_FILE } from '../../build/build-app.ts'
import { attachToBrowser, writeOpenBrowser } from './drive-browser.ts'
import { bringInstalledBrowser } from './installed-browser.ts'

export type AppOptions = {
  /** The files of the workspace that the app opens, by their path in it. */
  workspace?: Record<string, string>
  /** What follows `npm start --`. */
  arguments?: string[]
  /** Added to the environment; `undefined` takes a variable out. */
  environment?: Record<string, string | undefined>
  /** An X display such as ":77"; without one the windows are hidden. */
  display?: string
  /** The home of an app that ran before; by default a new one, which goes with the app. */
  home?: string
}

export type App = {
  /** The temporary folder that stands for the person's home. */
  home: string
  workspaceFolder: string
  pid: number
  /** Waits for the window of that number, in the order of their opening. */
  window(index?: number): Promise<Page>
  /** Those that are open now, of which there is one at least. */
  windows(): Promise<Page[]>
  /** Everything the app has written to the terminal. */
  said(): string
  /** The exit code. */
  ended: Promise<number | null>
  hasEnded(): boolean
  /** Asks the app to end, as Ctrl+C does, and waits for it. */
  stop(): Promise<void>
  /** Ends it and takes its home away, unless that was given. */
  end(): Promise<void>
}

const START_LIMIT_MS = 60_000
/** On a full machine an app takes long to end well, and one that is killed loses what its test looks for. */
const STOP_LIMIT_MS = 30_000
/** Letting go of a browser that does not answer must not keep its app alive. */
const DETACH_LIMIT_MS = 5000

const pagesOf = (browser: Browser) => browser.contexts().flatMap((context) => context.pages())

/** The app as `npm start` runs it, for tests (`startApp`) and benches. Whoever starts it calls `end`. */
export async function runApp(options: AppOptions = {}): Promise<App> {
  const home = options.home ?? (await mkdtemp(path.join(tmpdir(), 'tesselwick-home-')))
  // A test can put a stand-in for a program of the desktop into the home's `bin`.
  if (!options.home) await writeFile(path.join(home, '.profile'), 'PATH="$HOME/bin:$PATH"\n')
  const workspaceFolder = path.join(home, 'Workspace')
  await mkdir(workspaceFolder, { recursive: true })
  for (const [name, text] of Object.entries(options.workspace ?? {})) {
    await mkdir(path.dirname(path.join(workspaceFolder, name)), { recursive: true })
    await writeFile(path.join(workspaceFolder, name), text)
  }
  const pinned =
    options.environment && 'TESSELWICK_WORKSPACE' in options.environment ? options.environment.TESSELWICK_WORKSPACE : workspaceFolder
  if (!options.home && pinned) bringInstalledBrowser(path.join(home, 'data'), pinned)
  const child = spawn(process.execPath, [MAIN_FILE, ...(options.arguments ?? [])], {
    cwd: home,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      PATH: process.env.PATH,
      LANG: 'en_GB.UTF-8',
      HOME: home,
      DISPLAY: options.display,
      USER_DATA_DIR: path.join(home, 'data'),
      TESSELWICK_WORKSPACE: workspaceFolder,
      // First-run setup is for the tests that are about it.
      SKIP_ONBOARDING: pinned === undefined ? undefined : 'true',
      TESSELWICK_BROWSER: await writeOpenBrowser(home),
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
      attached ??= attachToBrowser(home, signal)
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
      // One that never came, or has gone by itself, needs no letting go.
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
