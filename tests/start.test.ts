import { readFileSync, writeFileSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'

const read = (file: string) => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // There is no such process.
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

test('a browser that hangs as it starts ends with the app, and a file of the person’s own has it spare the graphics card', async () => {
  const browser = 'hanging-browser'
  const home = await homeWith({
    [browser]: '#!/bin/bash\nsleep 300',
    'data/launch-overrides.json': '{"disable-hardware-acceleration":true}',
  })
  await chmod(path.join(home, browser), 0o755)
  const app = await startApp({ home, environment: { TESSELWICK_BROWSER: path.join(home, browser) } })
  const running = () => childrenOf(app.pid).find((pid) => argumentsOf(pid).includes(path.join(home, browser)))
  await expect.poll(running).toBeDefined()
  const pid = running()!
  expect(argumentsOf(pid)).toContain('--disable-gpu')
  // The app hears the end of a login once it has loaded.
  await expect.poll(() => read(path.join(home, 'data/logs/main.log'))).toContain('startRun took')
  await app.stop()
  await expect.poll(() => argumentsOf(pid)).toEqual([''])
})

test('an app that can’t write its own folder says so in one sentence', async () => {
  const home = await homeWith({})
  writeFileSync(path.join(home, 'data/launches'), '')
  const app = await startApp({ home })
  expect(await app.ended).toBe(1)
  expect(app.said()).toMatch(/^Tesselwick can't start: it can't write to its folder .+\/data \(.+\)\.\n$/)
})
