/*
 * Takes one web page through its life beside a chat: the scripted agent opens it from a local
 * site, the window shows its button, tab and picture, and then come a restart and the closing of
 * the tab. The test can hold back the site's answers through a promise, so it decides when the
 * page may load.
 */
import { globSync } from 'node:fs'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'

test('a chat shows the page that its agent is in, and the page’s tab has its picture until it has loaded after a restart', async () => {
  let mayAnswer = Promise.resolve()
  const site = await serveSite((_request, response) => void mayAnswer.then(() => response.end('<title>De Wilg</title><h1>Rooms</h1>')))
  onTestFinished(() => void site.stop())
  const { app, provider, window } = await sharedChatApp({ title: 'Hostels' })
  const command = `agent-browser open ${site.address}/wilg`
  // The waits run inside the function that gives the agent's second answer, so the turn is still
  // going while the working mark is looked for.
  provider.answer({ parts: [{ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command } }] }, async () => {
    await window.getByRole('button', { name: 'Open De Wilg' }).locator('img').waitFor()
    await window.getByRole('button', { name: 'Show tabs' }).click()
    await window.getByRole('tab', { name: 'De Wilg' }).locator('[data-slot="working-mark"]').waitFor()
    return 'It has rooms.'
  })
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Which hostel?')
  await window.getByRole('region', { name: 'Messages' }).getByText('It has rooms.').waitFor()
  await window.getByRole('tab', { name: 'De Wilg' }).locator('[data-slot="working-mark"]').waitFor({ state: 'detached' })

  const { promise, resolve } = Promise.withResolvers<void>()
  // Swapped before the restart, because the handler reads mayAnswer at each request. Otherwise the
  // page could load before its kept picture is seen.
  mayAnswer = promise
  const { window: next } = await restartShared()
  const picture = next.locator('[data-slot="kept-picture"] img')
  await picture.waitFor()
  resolve()
  await picture.waitFor({ state: 'detached' })
  const pictures = () => globSync('**/page-thumbnails/*', { cwd: app.home }).length
  expect(pictures()).toBe(1)
  await next.getByRole('tab', { name: 'De Wilg' }).click({ button: 'middle' })
  await expect.poll(pictures).toBe(0)
})
