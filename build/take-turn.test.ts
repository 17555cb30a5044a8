import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { takeTurn } from './take-turn.mjs'

const SOURCE = path.join(import.meta.dirname, 'take-turn.mjs')

function temporaryFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), 'tesselwick-turn-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

test('commands that install or build run one after the other', async () => {
  const folder = temporaryFolder()
  const script = `
    const { takeTurn } = await import(${JSON.stringify(SOURCE)})
    const giveBack = takeTurn(${JSON.stringify(folder)})
    console.log('in')
    await new Promise((resolve) => setTimeout(resolve, 50))
    console.log('out')
    giveBack()`
  let said = ''
  const runs = Array.from({ length: 4 }, () => {
    const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
    child.stdout.setEncoding('utf8').on('data', (text: string) => (said += text))
    return new Promise((resolve) => child.once('close', resolve))
  })
  expect(await Promise.all(runs)).toEqual([0, 0, 0, 0])
  expect(said.replaceAll(/Waiting.*\n/g, '')).toBe('in\nout\n'.repeat(4))
})

test('a command that was killed does not block the next one', () => {
  const folder = temporaryFolder()
  const file = path.join(folder, '.turn')
  writeFileSync(file, String(spawnSync('true').pid))
  takeTurn(folder)()
  // The number may belong to another process by now.
  writeFileSync(file, String(process.pid))
  utimesSync(file, 0, 0)
  const giveBack = takeTurn(folder)
  expect(existsSync(file)).toBe(true)
  giveBack()
  expect(existsSync(file)).toBe(false)
})
