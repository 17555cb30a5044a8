/*
 * Checks that the text in the reply box survives the end of a session while the disk with the
 * workspace refuses writes. Each test supplies a way to refuse and the message it must cause.
 * replyAfterLogOut types before, during and after the start of the refusal, stops the app, lets
 * the disk take writes again and reads the box in a second app on the same home. The folder is
 * moved away, mounted read-only or frozen, and the last two need root for mounting.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { expect, onTestFinished, test } from 'vitest'
import { answerAsides, connectProvider, forgetEndedBrowser, say, sizedWindow } from './app/chat-app.ts'
import { bringInstalledBrowser } from './app/installed-browser.ts'
import { startApp } from './app/start-app.ts'
import { startProvider } from './provider/start-provider.ts'

type Refusal = {
  /** Lets the disk with the workspace refuse, and returns how it takes writes again. */
  refuse: (folder: string) => () => unknown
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
  // A process can't end before a disk has answered, but it has done all it can by then.
  const stopped = app.stop()
  // The wait has a limit because takeAgain comes after it: awaiting stopped itself here could hang
  // on a frozen disk.
  await settledWithin(stopped, 10_000)
  takeAgain()
  await stopped

  forgetEndedBrowser(home)
  const next = await sizedWindow(await startApp({ home }))
  const reply = next.getByRole('textbox', { name: 'Reply' })
  // Waits just for what was typed before the refusal, so that lost later words show up as a wrong
  // text in the caller and not as a timeout.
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
    // The remount makes this one mount read-only, while the disk beneath it stays writable for the
    // rest of the computer.
    execFileSync('mount', ['-o', 'remount,bind,ro', folder])
    return () => void execFileSync('umount', ['-l', folder])
  }
  expect(await replyAfterLogOut({ refuse, told: 'can only be read' })).toBe(WRITTEN)
})

test('the same while its disk gives no answer', { tags: 'as-root' }, async () => {
  const refuse = (folder: string) => {
    const [disk, image] = [`${folder}-disk`, `${folder}.img`]
    execFileSync('truncate', ['-s', '64M', image])
    execFileSync('mkfs.ext4', ['-q', image])
    mkdirSync(disk)
    execFileSync('mount', ['-o', 'loop', image, disk])
    // Whoever waits for a frozen disk can't be ended, and the whole computer may wait with them.
    const thaw = () => spawnSync('fsfreeze', ['--unfreeze', disk], { stdio: 'ignore' })
    // Thaws the disk even if the test run dies before its clean-up. The path reaches the script as
    // $0 and so needs no escaping. Being detached, the shell leads its own process group, which
    // the negative pid below ends together with the sleep.
    const rescue = spawn('sh', ['-c', 'sleep 100; fsfreeze --unfreeze "$0"', disk], { detached: true, stdio: 'ignore' })
    onTestFinished(() => {
      process.kill(-rescue.pid!)
      thaw()
      // The bind mount on the folder goes first, then the disk it shows. spawnSync doesn’t throw
      // when a command fails, so this also gets through if a mount was never made.
      for (const place of [folder, disk]) spawnSync('umount', ['-l', place])
    })
    // The copy has to come before the mount, which hides the folder’s own content, and before the
    // freeze, which blocks writes.
    cpSync(folder, disk, { recursive: true, preserveTimestamps: true })
    execFileSync('mount', ['--bind', disk, folder])
    execFileSync('fsfreeze', ['--freeze', disk])
    return thaw
  }
  expect(await replyAfterLogOut({ refuse, told: 'isn’t answering' })).toBe(WRITTEN)
})
