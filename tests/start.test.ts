import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { answerAsides, connectProvider, say } from './app/chat-app.ts'
import { startApp } from './app/start-app.ts'
import { startProvider } from './provider/start-provider.ts'

const read = (file: string) => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // The process has ended.
  }
}
const childrenOf = (pid: number) => read(`/proc/${pid}/task/${pid}/children`).trim().split(' ').filter(Boolean)
const argumentsOf = (pid: string) => read(`/proc/${pid}/cmdline`).split('\0')

/** Makes every thread of the app write down which programs it starts. */
const NOTING = `
  import programs from 'node:child_process'
  import { appendFileSync } from 'node:fs'
  import { syncBuiltinESMExports } from 'node:module'
  for (const call of ['spawn', 'spawnSync', 'execFileSync']) {
    const start = programs[call]
    programs[call] = (file, args, options) => {
      appendFileSync(process.env.HOME + '/started', [options?.env?.HOME, file, ...args].join(' ') + '\\n')
      return start(file, args, options)
    }
  }
  syncBuiltinESMExports()`

async function homeWith(files: Record<string, string>) {
  const home = await mkdtemp(path.join(tmpdir(), 'tesselwick-home-'))
  await mkdir(path.join(home, 'data'))
  for (const [name, text] of Object.entries(files)) await writeFile(path.join(home, name), text)
  return home
}

/** Locks its profile like a browser does, and then hangs. */
const HANGING = `#!/bin/bash
for one; do [[ "$one" == --user-data-dir=* ]] && ln -sfn "$(hostname)-$$" "\${one#*=}/SingletonLock"; done
sleep 300`

async function startHanging(home: string) {
  const browser = path.join(home, 'hanging-browser')
  await writeFile(browser, HANGING, { mode: 0o755 })
  const app = await startApp({ home, environment: { TESSELWICK_BROWSER: browser } })
  const running = () => childrenOf(app.pid).find((pid) => argumentsOf(pid).includes(browser))
  await expect.poll(running).toBeDefined()
  return { app, pid: running()! }
}

test('a browser that hangs at its start ends with the app, and the person’s own settings file can turn off the graphics card', async () => {
  const home = await homeWith({ 'data/launch-overrides.json': '{"disable-hardware-acceleration":true}' })
  const { app, pid } = await startHanging(home)
  expect(argumentsOf(pid)).toContain('--disable-gpu')
  await app.stop()
  await expect.poll(() => argumentsOf(pid)).toEqual([''])
})

test('a browser that hangs after its app was killed does not delay later starts', async () => {
  const home = await homeWith({})
  const { app, pid } = await startHanging(home)
  await expect.poll(() => globSync(path.join(home, 'data/browser/*/profile/SingletonLock'))).toHaveLength(1)
  process.kill(app.pid, 'SIGKILL')
  await app.ended
  expect(argumentsOf(pid)).not.toEqual([''])
  await startHanging(home)
  await expect.poll(() => argumentsOf(pid)).toEqual([''])
})

test.runIf(process.platform === 'linux')(
  'the reason why no window opens is shown in the terminal, and in a dialog if the app was started from a menu',
  async () => {
    const home = await homeWith({})
    const shown = path.join(home, 'shown')
    await writeFile(path.join(home, 'zenity'), `#!/bin/sh\necho "$@" >> '${shown}'`, { mode: 0o755 })
    const browser = path.join(home, 'without-sandbox')
    await writeFile(browser, '#!/bin/sh\necho "No usable sandbox!" >&2; exit 1', { mode: 0o755 })
    const environment = { DISPLAY: ':77', PATH: `${home}:${process.env.PATH}`, TESSELWICK_BROWSER: browser }
    const app = await startApp({ home, environment })
    expect(await app.ended).toBe(1)
    const words = 'this computer refuses the browser the sandbox'
    expect([app.said(), readFileSync(shown, 'utf8')]).toEqual([expect.stringContaining(words), expect.stringContaining(words)])
  },
)

test('an app that cannot write to its own folder says so in one sentence', async () => {
  const home = await homeWith({})
  writeFileSync(path.join(home, 'data/launches'), '')
  const app = await startApp({ home })
  expect(await app.ended).toBe(1)
  expect(app.said()).toMatch(/^Tesselwick can't start: it can't write to its folder .+\/data \(.+\)\.\n$/)
})

test('a start asks git once for the person’s settings, however many threads need them', async () => {
  const provider = await startProvider()
  onTestFinished(() => provider.stop())
  answerAsides(provider)
  const app = await startApp({ environment: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(NOTING)}` } })
  const window = await app.window()
  await connectProvider(window, provider)
  provider.answer({ parts: [{ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command: 'ls' } }] }, 'All is there.')
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Look around')
  await window.getByText('All is there.').first().waitFor()
  const started = read(path.join(app.home, 'started')).trim().split('\n')
  expect(started.filter((line) => line.startsWith(`${app.home} `) && line.includes('/git '))).toHaveLength(1)
})
