/*
 * Opens a Markdown file that the app didn't write and checks both the drawn page and the bytes on
 * disk. The text holds remote and scripted HTML that must stay without effect, next to a diagram,
 * code and a local picture. Then the test edits a property while another program changes the file,
 * pastes a picture, and compares the whole file with the original plus exactly those changes.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'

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
  const app = await startApp({ environment: { SKIP_ONBOARDING: 'true' } })
  const folder = path.join(app.home, 'Desk')
  const file = path.join(folder, 'notes.md')
  const notes = notesIn(folder)
  mkdirSync(folder)
  writeFileSync(file, notes)
  writeFileSync(path.join(folder, 'map.svg'), MAP)
  writeFileSync(path.join(folder, 'plan.md'), '# The plan\n')
  const onDisk = () => readFileSync(file, 'utf8')

  const window = await app.window()
  const asked: string[] = []
  // Attached before the file is opened, so requests made while it is being drawn are recorded too.
  window.on('request', (request) => asked.push(request.url()))
  const row = (name: string) => window.locator(`[data-file-system-item="${name}"]`)
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await row('Desk/').dblclick()
  await row('Desk/notes.md').dblclick()

  const text = window.locator('[data-live-markdown] .ProseMirror')
  // The checks that nothing was loaded, run or rewritten would pass on an empty page, so the
  // diagram and the coloured code must be there first.
  await text.locator('.markdown-diagram[data-drawn]').waitFor()
  await text.locator('.syntax-keyword').first().waitFor()
  expect(asked.filter((url) => url.includes('maps.example'))).toEqual([])
  expect(await window.title()).not.toBe('ran')
  expect(onDisk()).toBe(notes)

  // A program sets another property at the same moment, from the text that it had read.
  await window.getByLabel('Value of title').fill('Plan: part 2')
  // Written from the old text, without the new title. Both changes must survive: the tags in the
  // field, the title on disk, quoted because of its colon.
  writeFileSync(file, notes.replace('- choir', '- choir\n  - band'))
  await expect.poll(() => window.getByLabel('Value of tags').inputValue()).toBe('choir, band')
  await expect.poll(onDisk).toContain('title: "Plan: part 2"')
  await text.getByText('The end.').click()
  await window.keyboard.press('End')
  await pastePicture(window)
  await expect.poll(onDisk).toMatch(/The end\.!\[\]\(Pasted%20image%20\d{14}\.png\)\n$/)
  // 60 is the width of `MAP`, 2 that of the pasted canvas. A picture that failed to load would
  // give 0.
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
    // A canvas without a context can't be converted to a blob.
    canvas.getContext('2d')
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))
    // Goes to the focused element, so the caller first puts the caret in the text.
    document.activeElement?.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  })
