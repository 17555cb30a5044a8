import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'

const read = (file: string) => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // The process has ended.
  }
}
const childrenOf = (pid: number) => read(`/proc/${pid}/task/${pid}/children`).trim().split(' ').filter(Boolean)
const argumentsOf = (pid: string) => read(`/proc/${pid}/cmdline`).split('\0')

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
