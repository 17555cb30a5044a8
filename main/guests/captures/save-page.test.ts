import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { expect, onTestFinished, test } from 'vitest'
import { saveName, savePageAs } from './save-page.ts'

test('a page is saved in the form that the chosen name asks for', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'saved-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { capabilities, windows } = createMemoryDesktop()
  await capabilities.guests.claim(await windows.open({ bootValues: {} }), 'tab')
  const guest = capabilities.guests.of('tab')!
  await guest.load('http://site.test/')
  guest.onCommand((method) =>
    method === 'Page.getFrameTree'
      ? { frameTree: { frame: { id: 'main', url: 'http://site.test/' } } }
      : { content: '<p>ä', base64Encoded: false },
  )
  const save = async (name?: string) => {
    const file = name && path.join(folder, name)
    await savePageAs(guest, { logger: silentLogger, system: { chooseSavePath: async () => ok(file) } })
    return file && readFileSync(file, 'utf8')
  }
  expect([await save('page.HTML'), await save('page.mhtml'), await save()]).toEqual([
    '<p>ä',
    expect.stringContaining('MIME-Version'),
    undefined,
  ])
})

test.each([
  [{ title: 'Rooms: 1/2 "big"?', address: '' }, 'Rooms 1 2 big.mhtml'],
  [{ title: '../..', address: 'https://site.test:80/x' }, 'site.test.mhtml'],
  [{ title: '', address: 'about:blank' }, 'Page.mhtml'],
])('the name that is offered for %o fits every system', (page, name) => expect(saveName(page)).toBe(name))
