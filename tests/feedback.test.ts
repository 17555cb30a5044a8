import { expect, onTestFinished, test } from 'vitest'
import { startLoopbackPlatform } from '../main/platform/platform.fixture.ts'
import type { DescribedFeedback, Report } from '../src/shared/problem-reports/reports.ts'
import { answerAsides, connectProvider, say, sizedWindow } from './app/chat-app.ts'
import { startApp } from './app/start-app.ts'
import { startProvider } from './provider/start-provider.ts'

test('feedback that an agent offers is sent as the person saw it, and comes back if its window closed before it was sent', async () => {
  // The promise never settles, so the first report arrives at the platform but isn't confirmed to
  // the window.
  const platform = await startLoopbackPlatform({ '/reports': () => new Promise(() => {}) })
  const provider = await startProvider()
  onTestFinished(async () => {
    await provider.stop()
    await platform.close()
  })
  answerAsides(provider)
  const app = await startApp({ environment: { TESSELWICK_PLATFORM_API: platform.url } })
  const window = await sizedWindow(app)
  await connectProvider(window, provider)
  const offer = { title: 'The coach was left out', writeup: 'Its price list could not be read.' }
  provider.answer({ parts: [{ tool: 'offer_feedback', input: offer }] }, 'It comes to 81,600 in all.')
  await say(window, 'What does the tour cost?')
  await window.getByText('It comes to 81,600').first().waitFor()
  // Something that the person did recently.
  await window.keyboard.press('ControlOrMeta+,')
  await window.getByText('Dark', { exact: true }).click()
  await window.keyboard.press('Escape')

  // What the window receives, before anything can change it.
  const described: DescribedFeedback[] = []
  // Set before the reload, because the reload opens the connection that is listened to. Of all
  // messages, only those that contain the described diagnostics are kept.
  window.on('websocket', (socket) =>
    socket.on('framereceived', ({ payload }) => {
      const text = payload.toString()
      if (text.includes('diagnostics/about.json')) described.push(answerIn(text))
    }),
  )
  await window.reload()
  await window.getByRole('button', { name: 'Review and send…' }).click()
  const note = window.getByRole('textbox', { name: 'What would you like to tell us?' })
  await note.fill('Please read price lists')
  await window.getByRole('switch', { name: 'Send your activity' }).click()
  // Switched twice, so the chat ends up as it was, included. The activity is switched once and is
  // part of the report as well.
  await window.getByRole('switch', { name: 'Send the chat' }).click()
  await window.getByRole('switch', { name: 'Send the chat' }).click()
  await window.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.poll(() => platform.asked('/reports').length).toBe(1)
  // Only the first description counts, as it is what the person had before them when choosing.
  const [{ actions, chat, diagnostics }] = described
  const files = [actions!, chat!.item, diagnostics].flatMap((item) => item.files.map(({ content, path }) => ({ content, path })))
  const report = JSON.parse(platform.asked('/reports')[0].body) as Report
  expect(report).toMatchObject({ note: 'Please read price lists', surface: 'agent-offer', title: 'Please read price lists' })
  // The first file of the report isn't part of the description and is skipped. Both lists are
  // sorted, since only the contents have to agree and not the order.
  expect(report.files?.slice(1).toSorted(byPath)).toEqual(files.toSorted(byPath))
  // Agents are told about the person's folders and apps.
  expect(chat!.item.files[0].content).toContain('What does the tour cost?')
  expect(chat!.item.files[0].content).not.toContain('system_info')

  // Like after a restart, the window only has what was saved.
  platform.answer('/reports', { body: { id: 'r-1' } })
  await window.reload()
  await window.getByText('Your feedback didn’t finish sending.').waitFor()
  await window.getByRole('button', { name: 'Please read price lists' }).click()
  await window.getByRole('button', { name: 'Send', exact: true }).click()
  await window.getByText('Thanks! Feedback submitted.').waitFor()
  // The second report has to name the same files in the same order, although the page that
  // collected them is gone.
  expect(JSON.parse(platform.asked('/reports')[1].body)).toMatchObject({
    note: report.note,
    files: report.files?.map(({ path }) => ({ path })),
  })

  // What the person puts aside is there again as they left it, and nothing is left of it once it is discarded.
  await window.getByRole('button', { name: 'Send feedback', exact: true }).click()
  await note.fill('The coach needs a lift')
  // PNG is defined further down, which works because the test only runs after the whole module has
  // been evaluated.
  await window.getByLabel('Images to add').setInputFiles({ name: 'coach.png', mimeType: 'image/png', buffer: PNG })
  await window.getByRole('button', { name: 'Remove “coach.png”' }).waitFor()
  await window.getByRole('button', { name: 'Finish later' }).click()
  // One picture of exactly this size means that its bytes were stored, and not just its name.
  await expect.poll(() => window.evaluate(storedPictures)).toEqual([PNG.length])
  await window.reload()
  await window.getByRole('button', { name: 'The coach needs a lift' }).click()
  // Feedback that was put aside on purpose must not be announced as a failed sending.
  expect(await window.getByText('didn’t finish sending').count()).toBe(0)
  expect(await note.inputValue()).toBe('The coach needs a lift')
  await window.getByRole('button', { name: 'Remove “coach.png”' }).waitFor()
  await window.getByRole('button', { name: 'Discard feedback' }).click()
  // Empty means that no picture is left. The folder for feedback itself has to remain, or opening
  // it would throw.
  await expect.poll(() => window.evaluate(storedPictures)).toEqual([])
})

const PNG = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==', 'base64')

/** The sizes of all pictures in feedback that the page has stored. */
async function storedPictures(): Promise<number[]> {
  const sizes: number[] = []
  // Runs inside the page and reads the private file system of its origin, so it can't use names
  // from this module. Below the folder for feedback there is one folder per draft, with its
  // pictures as files.
  const root = await navigator.storage.getDirectory()
  for await (const draft of (await root.getDirectoryHandle('feedback')).values())
    for await (const picture of (draft as FileSystemDirectoryHandle).values())
      sizes.push((await (picture as FileSystemFileHandle).getFile()).size)
  return sizes
}

/**
 * Has no result for a tie, so the paths in a list have to differ.
 */
const byPath = (one: { path: string }, other: { path: string }) => (one.path < other.path ? -1 : 1)

/** The answer in a message on the window's connection. */
const answerIn = (message: string) => (JSON.parse(message) as { p: { b: { json: DescribedFeedback } } }).p.b.json
