import { execFileSync } from 'node:child_process'
import { mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { answerAsides, connectProvider, forgetEndedBrowser, say, sizedWindow } from './app/chat-app.ts'
import { bringInstalledBrowser } from './app/installed-browser.ts'
import { startApp } from './app/start-app.ts'
import { startProvider } from './provider/start-provider.ts'

type Refusal = {
  /** Lets the disk with the workspace refuse, and returns how it takes writes again. */
  refuse: (folder: string) => () => void
  /** What the window says meanwhile. */
  told: string
}

/** Writes a reply while the disk refuses, ends the session, and returns what the next one shows. */
async function replyAfterLogOut({ refuse, told }: Refusal) {
  const home = mkdtempSync(path.join(tmpdir(), 'refusing-home-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const provider = await startProvider()
  onTestFinished(() => provider.stop())
  answerAsides(provider)
  bringInstalledBrowser(path.join(home, 'data'), path.join(home, 'Workspace'))
  const app = await startApp({ home })
  const window = await sizedWindow(app)
  await connectProvider(window, provider)
  provider.answer('It is on Friday.')
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'When is the concert?')
  await window.getByText('It is on Friday.').filter({ visible: true }).first().waitFor()
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await window.keyboard.type('And who')

  const takeAgain = refuse(app.workspaceFolder)
  await window.keyboard.type(' sings')
  await window.getByText(told).filter({ visible: true }).first().waitFor()
  await window.keyboard.type(' there?')
  await app.stop()
  takeAgain()

  forgetEndedBrowser(home)
  const next = await sizedWindow(await startApp({ home }))
  const reply = next.getByRole('textbox', { name: 'Reply' })
  await reply.getByText('And who').waitFor()
  return reply.textContent()
}

const WRITTEN = 'And who sings there?'

test('what a person writes while the workspace is away is there after they have logged out and in', async () => {
  const refuse = (folder: string) => {
    renameSync(folder, `${folder}-away`)
    return () => renameSync(`${folder}-away`, folder)
  }
  expect(await replyAfterLogOut({ refuse, told: 'Your Tesselwick folder isn’t where it was' })).toBe(WRITTEN)
})

test('the same while its disk can only be read', { tags: 'as-root' }, async () => {
  const refuse = (folder: string) => {
    execFileSync('mount', ['--bind', folder, folder])
    execFileSync('mount', ['-o', 'remount,bind,ro', folder])
    return () => void execFileSync('umount', ['-l', folder])
  }
  expect(await replyAfterLogOut({ refuse, told: 'can only be read' })).toBe(WRITTEN)
})
