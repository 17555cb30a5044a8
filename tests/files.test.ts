import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { newDesk, sharedApp, sharedChatApp } from './app/shared-app.ts'

const row = (window: Page, name: string) => window.locator(`[data-app-tab-active] [data-file-system-item$="${name}"]`)
const picked = (window: Page) =>
  window
    .locator('[data-app-tab-active] [data-file-system-item][aria-selected=true]')
    .evaluateAll((rows) => rows.map((one) => one.getAttribute('data-file-system-item')))

test('Files opens on the home folder, looks at and opens files beside their folder, and Back leads the same way', async () => {
  const { app, window } = await sharedApp()
  const tour = path.join(app.home, 'Documents/Tour')
  await mkdir(tour, { recursive: true })
  for (const name of ['one', 'two', 'three']) await writeFile(path.join(tour, `${name}.txt`), `The words of ${name}`)
  await writeFile(path.join(tour, 'zoo.html'), '<title>Zoo</title>')

  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, 'Documents/').dblclick()
  await row(window, 'Tour/').dblclick()
  await row(window, 'one.txt').click()

  await window.keyboard.press('Space')
  const look = window.getByRole('dialog')
  await look.getByText('The words of one').waitFor()
  await window.keyboard.press('ArrowDown')
  await look.getByText('The words of three').waitFor()
  for (let row = 0; row < 2; row++) await window.keyboard.press('ArrowDown')
  await look.getByRole('region', { name: 'Page' }).waitFor()
  const pages = window.locator('[data-guest]:not([data-spare] > *)')
  await pages.waitFor()
  // The page may have the keyboard by then. It takes no click before it is drawn.
  await expect
    .poll(async () => {
      const place = await look.getByRole('region', { name: 'Page' }).boundingBox()
      if (place) await window.mouse.click(place.x + 40, place.y + 40)
      await window.keyboard.press('Escape')
      const isGone = look.waitFor({ state: 'detached', timeout: 3000 })
      return isGone.then(
        () => 'gone',
        () => 'there',
      )
    })
    .toBe('gone')
  await window.keyboard.press('Space')
  await pages.waitFor()
  for (let row = 0; row < 2; row++) await window.keyboard.press('ArrowUp')
  await look.getByText('The words of three').waitFor()
  await pages.waitFor({ state: 'detached' })
  await window.keyboard.press('Space')
  await look.waitFor({ state: 'detached' })

  await window.keyboard.press('Enter')
  const open = window.getByRole('region', { name: 'Open file' })
  await open.getByText('The words of three').waitFor()
  await window.keyboard.press('ArrowDown')
  await open.getByText('The words of two').waitFor()
  expect(await picked(window)).toEqual(['Documents/Tour/two.txt'])

  // The files that were walked past are no steps of the way.
  await window.keyboard.press('Alt+ArrowLeft')
  await open.waitFor({ state: 'detached' })
  expect(await picked(window)).toEqual(['Documents/Tour/three.txt'])
  await window.keyboard.press('Alt+ArrowLeft')
  await expect.poll(() => picked(window)).toEqual(['Documents/Tour/'])
})

test('files are dragged from a reply and from Files beside it onto the message, and a picture of a reply is seen in it', async () => {
  const { app, provider, window } = await sharedChatApp()
  await mkdir(path.join(app.home, 'Letters'))
  await writeFile(path.join(app.home, 'plan.txt'), 'The plan')
  await writeFile(path.join(app.home, 'map.svg'), MAP)
  await writeFile(path.join(app.home, 'hall.txt'), 'The hall')
  const cards = `\`\`\`files\n${app.home}/hall.txt\n\`\`\``
  provider.answerWhen(({ text }) => text.includes('Hello'), `Good morning.\n\n![The way](${app.home}/map.svg)\n\n${cards}`)
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Hello')
  await window.getByText('Good morning.').first().waitFor()
  await window.getByRole('button', { name: 'Show tabs' }).click()
  await window.getByRole('button', { name: 'Open Files' }).click()

  const reply = window.getByRole('textbox', { name: 'Reply' })
  for (const name of ['plan.txt', 'Letters/']) {
    await window.locator(`[data-file-system-item="${name}"]`).getByText(name.replace('/', ''), { exact: true }).dragTo(reply)
  }
  const card = window.locator('[data-slot=file-card]')
  // A press that slips.
  await card.dragTo(card, { sourcePosition: { x: 80, y: 20 }, targetPosition: { x: 110, y: 24 } })
  await window.getByRole('button', { name: 'The way' }).dragTo(reply)
  await window.getByRole('button', { name: 'Remove map.svg' }).waitFor()
  expect(await window.getByRole('button', { name: 'Remove hall.txt' }).count()).toBe(0)
  await card.dragTo(reply)
  for (const name of ['plan.txt', 'Letters', 'map.svg', 'hall.txt']) await window.getByRole('button', { name: `Remove ${name}` }).waitFor()

  // On Linux the middle button pastes what is selected, wherever the keyboard is.
  await window.getByText('Good morning.').last().dblclick()
  await reply.click()
  const files = window.getByRole('tab', { name: path.basename(app.home) })
  await files.click({ button: 'middle' })
  await files.waitFor({ state: 'detached' })
  expect((await reply.innerText()).trim()).toBe('')
})

const notesIn = (folder: string) => `---
title: The tour   # as on the cover
tags:
  - choir
---

# The tour

![A map](map.svg) <img src="https://maps.example/a.png" onerror="document.title = 'ran'">

\`\`\`js title="a.js"
const seats = 49
\`\`\`

\`\`\`mermaid
flowchart LR
  A --> B
\`\`\`

\`\`\`files
${folder}/map.svg
\`\`\`

$$
x^2
$$

<div><script>document.title = 'ran'</script><iframe src="https://maps.example/"></iframe><b>HTML</b></div>

See [the plan](plan.md).

The end.
`
const MAP = '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="30"><rect width="60" height="30" fill="teal"/></svg>'

test('a document of others is drawn and written on, and its pictures lie beside it', async () => {
  const { app, window } = await sharedApp()
  const { folder, name: desk } = newDesk(app)
  const file = path.join(folder, 'notes.md')
  const notes = notesIn(folder)
  writeFileSync(file, notes)
  writeFileSync(path.join(folder, 'map.svg'), MAP)
  writeFileSync(path.join(folder, 'plan.md'), '# The plan\n')
  const onDisk = () => readFileSync(file, 'utf8')

  const asked: string[] = []
  window.on('request', (request) => asked.push(request.url()))
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await row(window, `${desk}/`).dblclick()
  await row(window, `${desk}/notes.md`).dblclick()

  const text = window.locator('[data-live-markdown] .ProseMirror')
  await text.locator('.markdown-diagram[data-drawn]').waitFor()
  await text.locator('.syntax-keyword').first().waitFor()
  expect(asked.filter((url) => url.includes('maps.example'))).toEqual([])
  expect(await window.title()).not.toBe('ran')
  expect(onDisk()).toBe(notes)

  // A program sets another property at the same moment, from the text that it had read.
  await window.getByLabel('Value of title').fill('Plan: part 2')
  writeFileSync(file, notes.replace('- choir', '- choir\n  - band'))
  await expect.poll(() => window.getByLabel('Value of tags').inputValue()).toBe('choir, band')
  await expect.poll(onDisk).toContain('title: "Plan: part 2"')
  await window.getByRole('tab', { name: 'Plan: part 2' }).waitFor()
  await text.getByText('The end.').click()
  await window.keyboard.press('End')
  await pastePicture(window)
  await expect.poll(onDisk).toMatch(/The end\.!\[\]\(Pasted%20image%20\d{14}\.png\)\n$/)
  await expect
    .poll(() => text.locator('.md-image img').evaluateAll((all) => all.map((image) => (image as HTMLImageElement).naturalWidth)))
    .toEqual([60, 2])
  const picture = readdirSync(folder).find((name) => name.startsWith('Pasted image'))
  expect(onDisk()).toBe(
    notes
      .replace('- choir', '- choir\n  - band')
      .replace('title: The tour ', 'title: "Plan: part 2" ')
      .replace('The end.', `The end.![](${picture?.replaceAll(' ', '%20')})`),
  )
})

const pastePicture = (window: Page) =>
  window.evaluate(async () => {
    const canvas = new OffscreenCanvas(2, 2)
    canvas.getContext('2d')
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))
    document.activeElement?.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  })
