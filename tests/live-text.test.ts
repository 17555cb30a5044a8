import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { newDesk, restartShared, sharedApp } from './app/shared-app.ts'

const editor = (window: Page) => window.locator('[data-app-tab-active]').locator('.cm-content, .ProseMirror').first()
const row = (window: Page, name: string) => window.locator(`[data-file-system-item="${name}"]`)

/** Opens one of the person's files in a tab of the app. */
async function openText(name: string, text: string) {
  const { app, window } = await sharedApp()
  const desk = newDesk(app)
  const file = path.join(desk.folder, name)
  writeFileSync(file, text)
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await row(window, `${desk.name}/`).dblclick()
  await row(window, `${desk.name}/${name}`).dblclick()
  await editor(window).waitFor()
  return { app, file, window, onDisk: () => readFileSync(file, 'utf8') }
}

/** Until it is told to stop, adds a line or paragraph in its own place every 50 ms. Prints how many there are. */
const PROGRAM = `
const { readFileSync, renameSync, writeFileSync } = require('node:fs')
const [file, ms] = process.argv.slice(1)
const parting = file.endsWith('.md') ? '\\n\\n' : '\\n'
const until = Date.now() + Number(ms)
let count = 0
const write = () => {
  if (Date.now() > until) return console.log(count)
  const lines = readFileSync(file, 'utf8').split(parting)
  lines.splice((count * 37) % lines.length, 0, 'program ' + count++ + '.')
  if (count % 2) writeFileSync(file, lines.join(parting))
  else {
    writeFileSync(file + '.new', lines.join(parting))
    renameSync(file + '.new', file)
  }
  setTimeout(write, 50)
}
write()
`

async function runProgram(file: string, ms: number): Promise<number> {
  const program = spawn(process.execPath, ['-e', PROGRAM, file, String(ms)], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void program.kill())
  const [said] = (await once(program.stdout, 'data')) as [Buffer]
  return Number(said)
}

test.each([
  ['text', 'tour.txt', '\n'],
  ['document', 'tour.md', '\n\n'],
])(
  'a person types into a %s for ten seconds while a program rewrites the file every 50 ms: both texts are complete, and undo only reverts the person’s',
  async (_, name, parting) => {
    const town = `a town${parting}`
    const { file, onDisk, window } = await openText(name, `${town.repeat(4)}here:${parting}${town.repeat(40).trimEnd()}\n`)
    await window.getByText('here:', { exact: true }).click()
    await window.keyboard.press('End')
    const written = runProgram(file, 10_000)
    let typed = ''
    for (const until = Date.now() + 10_000; Date.now() < until;) {
      const word = ` w${typed.length}`
      await window.keyboard.type(word, { delay: 25 })
      typed += word
    }
    const count = await written
    await expect.poll(onDisk, { timeout: 10_000 }).toContain(`here:${typed}\n`)
    const lost = Array.from({ length: count }, (_, index) => `program ${index}.\n`).filter((line) => !onDisk().includes(line))
    expect(lost).toEqual([])
    for (let steps = 0; steps < 100 && onDisk().includes('w0'); steps++) {
      await window.keyboard.press('Control+z')
      await window.waitForTimeout(50)
    }
    await expect.poll(onDisk).toMatch(/^here:$/m)
    expect(onDisk().match(/program/g)).toHaveLength(count)
  },
)

test.each([
  ['text', 'tour.txt'],
  ['document', 'tour.md'],
])('text typed into a %s survives a reloaded window, a killed app and a deleted file', async (_, name) => {
  const { app, file, onDisk, window } = await openText(name, 'here:\n')
  const typeOn = async (page: Page, words: string) => {
    await page.getByText('here:').click()
    await page.keyboard.press('End')
    await page.keyboard.type(words)
  }
  await typeOn(window, ' one')
  await window.reload()
  await expect.poll(onDisk).toBe('here: one\n')

  await typeOn(window, ' two')
  // The edit is kept by now, but isn't in the file yet.
  await window.waitForTimeout(300)
  process.kill(app.pid, 'SIGKILL')
  const next = await restartShared()
  if (onDisk() === 'here: one\n') await next.window.getByRole('button', { name: 'Put back' }).click()
  await expect.poll(onDisk).toBe('here: one two\n')

  rmSync(file)
  await typeOn(next.window, ' three')
  await next.window.getByText('The file is no longer there. Trying again brings it back.').waitFor()
  await next.window.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(onDisk).toBe('here: one two three\n')

  rmSync(file)
  await typeOn(next.window, ' four')
  await next.window.getByRole('button', { name: 'Try again' }).waitFor()
  process.kill(next.app.pid, 'SIGKILL')
  const last = await restartShared()
  await last.window.getByText('Your latest text here wasn’t saved: “four”').waitFor()
  await last.window.getByRole('button', { name: 'Put back' }).click()
  await last.window.getByText('here: one two three four').waitFor()
  expect(onDisk()).toBe('here: one two three four\n')
})
