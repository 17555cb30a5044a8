import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'

const shell = (activity: string, command: string) => ({ tool: 'bash', input: { activity, explanation: activity, command } })
const startingTask = (title: string) => shell('Handing out the work', `tesselwick task new <<'EOF'\n${title}\nEOF`)
/** Only a task's requests contain this text, not those of its chat. */
const isOfTask = ({ text }: { text: string }) => text.includes('carrying on in the background while the conversation goes on without you')
const choose = (...questions: string[]) => ({
  tool: 'choose',
  input: { questions: questions.map((question) => ({ question, header: '', choices: [{ label: 'Yes' }, { label: 'No' }] })) },
})

/** Types without looking, now fast, now slowly, until the work is done. Returns what was typed. */
async function typeUntil(window: Page, work: () => Promise<void>): Promise<string> {
  let isDone = false
  const done = work().finally(() => (isDone = true))
  let typed = ''
  for (const letters = '1 moment, 2 or 3 more 1 2 3 '; !isDone;) {
    const letter = letters[typed.length % letters.length]
    await window.keyboard.type(letter)
    typed += letter
    await window.waitForTimeout([0, 30, 90, 250, 700][typed.length % 5])
  }
  await done
  return typed
}

test('an agent waits for the answer, and whoever types at any pace gives none, however many cards agents and tasks put up', async () => {
  const { app, provider, window } = await sharedChatApp({ title: 'Old songs' })
  const folder = path.join(app.home, 'Documents/Choir/Old')
  const songs = path.join(app.workspaceFolder, 'old-songs.txt')
  await mkdir(folder, { recursive: true })
  await writeFile(songs, 'la la')
  const asking = { kind: 'folder', target: folder, reason: 'To see them', activity: 'Asking', explanation: 'Asking' }
  const ofTask = [{ parts: [{ tool: 'ask_permission', input: asking }] }, 'Done without it.']
  provider.answerWhen(isOfTask, () => ofTask.shift()!)
  provider.answer(
    { parts: [startingTask('Read the old letters')] },
    { parts: [choose('Shall I delete old-songs.txt?', 'And the new ones?'), shell('Deleting', `rm ${songs}`), choose('Book all now?')] },
  )
  await say(window, 'Tidy up the songs')

  const question = (name: string, of = window) => of.locator('[data-slot=question-card]').getByText(name)
  const permission = window.getByRole('group', { name: 'Can Tesselwick use this folder?' })
  const reply = window.getByRole('textbox', { name: 'Reply' })
  await reply.waitFor()
  await reply.click()
  const typed = await typeUntil(window, async () => {
    await permission.waitFor()
    await window.waitForTimeout(8000)
  })
  expect(await reply.textContent()).toBe(typed)
  expect(existsSync(songs)).toBe(true)
  expect(ofTask).toHaveLength(1)

  // The task’s end wakes the agent, which asks once more behind the earlier cards.
  provider.answer({ parts: [choose('Shall I print them?')] })
  await permission.getByRole('button', { name: 'Not now' }).click()
  await question('Shall I delete old-songs.txt?').waitFor()
  await window.getByText('1 of 3').waitFor()
  await window.waitForTimeout(600)
  await window.getByRole('button', { name: 'No', exact: true }).click()
  await question('And the new ones?').waitFor()
  await window.waitForTimeout(600)
  await window.getByRole('textbox', { name: 'Your own answer' }).click()
  await window.keyboard.type('Only the')
  await window.waitForTimeout(300)

  const next = (await restartShared()).window
  await question('And the new ones?', next).waitFor()
  const own = next.getByRole('textbox', { name: 'Your own answer' })
  expect(await own.inputValue()).toBe('Only the')

  // A message closes the cards and takes along what was answered on them.
  provider.answer('I leave them.')
  const box = next.getByRole('textbox', { name: 'Reply' })
  await box.click()
  await next.keyboard.press('Control+a')
  // Time to read the question.
  await next.waitForTimeout(1500)
  await say(next, 'Leave it for now')
  await next.getByRole('region', { name: 'Messages' }).getByText('I leave them.').waitFor()
  const told = provider.requests.find(({ text }) => text.includes('Leave it for now'))?.text
  expect(told).toContain('They had already answered: \\"Shall I delete old-songs.txt?\\": No.')
  expect(told).toContain('Still open: \\"And the new ones?\\"; \\"Book all now?\\"; \\"Shall I print them?\\".')
  expect(existsSync(songs)).toBe(true)
  await expect.poll(() => next.locator('[data-slot=question-card]').count()).toBe(0)
})

test('a message sent before the agent asks doesn’t answer its question, which stays up', async () => {
  const { provider, window } = await sharedChatApp({ title: 'Photos' })
  const goesOn = Promise.withResolvers<void>()
  const question = 'Shall I delete the 214 old photos?'
  provider.answer({ parts: ['I look through them. ', goesOn.promise, choose(question)] }, 'I go by what you wrote.')
  await say(window, 'Look through the photos')
  const messages = window.getByRole('region', { name: 'Messages' })
  await messages.getByText('I look through them.').waitFor()
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'yes, do that please')
  await messages.getByText('yes, do that please').waitFor()
  goesOn.resolve()
  await messages.getByText('I go by what you wrote.').waitFor()
  expect(provider.requests.findLast(({ body, text }) => body.tools && text.includes('yes, do that please'))?.text).toContain(
    'had not read it',
  )
  await window.locator('[data-slot=question-card]').getByText(question).waitFor()
})
