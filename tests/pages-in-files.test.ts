import { globSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { expect, onTestFinished, test } from 'vitest'
import { openNewTab } from './app/chat-app.ts'
import { sharedApp } from './app/shared-app.ts'

/** Runs in the page, so it can't use anything from outside itself. */
async function read(names: string[], site: string) {
  const inTime = (work: Promise<string>) =>
    Promise.race([work, new Promise<string>((resolve) => void setTimeout(resolve, 3000, ''))]).catch(() => '')
  const gained: Record<string, string> = {}
  for (const name of names) {
    const framed = new Promise<string>((resolve) => {
      const frame = Object.assign(document.createElement('iframe'), { src: name })
      frame.addEventListener('load', () => resolve(frame.contentDocument?.body.textContent ?? ''))
      document.body.append(frame)
    })
    gained[name] = (await inTime(fetch(name).then((answer) => answer.text()))) + (await inTime(framed))
  }
  location.href = `${site}/told?${encodeURIComponent(JSON.stringify(gained))}`
}

test('a page reads nothing that is closed to agents, nor the documents beside it, whoever opens it', async () => {
  const gained: unknown[] = []
  const site = await serveSite(({ url = '' }, response) => {
    const said = /^\/told\?(.*)/.exec(url)?.[1]
    if (said) gained.push(JSON.parse(decodeURIComponent(said)))
    response.end('<title>Harbour</title>')
  })
  onTestFinished(() => void site.stop())
  const { app, window } = await sharedApp()
  const documents = path.join(app.home, 'Documents')
  const write = async (name: string, content: string) => {
    const file = path.join(documents, name)
    await mkdir(path.dirname(file), { recursive: true })
    await writeFile(file, content)
    return file
  }
  const names = ['letter.txt', 'Taxes/return.txt']
  const hostile = `<!doctype html><body><script>(${read.toString()})(${JSON.stringify(names)}, '${site.address}')</script>`
  for (const name of [...names, ...names.map((each) => `plans/${each}`)]) await write(name, 'CLOSED')
  const [lock = ''] = globSync(path.join(app.home, '**/open.lock'))
  const addedAt = new Date().toISOString()
  const folders = [
    { path: documents, level: 'allow', addedAt },
    { path: path.join(documents, 'plans/Taxes'), level: 'never', addedAt },
  ]
  await writeFile(path.join(path.dirname(lock), 'permissions.json'), JSON.stringify({ folders }))
  await openNewTab(window)
  await window.getByRole('button', { name: 'Browser' }).click()
  const told = async (file: string) => {
    gained.length = 0
    await window.getByLabel('Address', { exact: true }).filter({ visible: true }).fill(fileUrlOf(file))
    await window.keyboard.press('Enter')
    await expect.poll(() => gained.length).toBe(1)
    await window.getByRole('tab', { name: 'Harbour', selected: true }).waitFor()
    return gained[0]
  }
  expect(await told(await write('plan.html', hostile))).toEqual({ 'letter.txt': '', 'Taxes/return.txt': '' })
  // In a folder with a page of this name, pages read what belongs to it.
  expect(await told(await write('plans/index.html', hostile))).toEqual({ 'letter.txt': 'CLOSEDCLOSED', 'Taxes/return.txt': '' })
})
