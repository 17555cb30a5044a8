/*
 * Checks saving a page to disk: the format follows the chosen file ending, a missing file dialog
 * leads to the downloads folder, and suggested names are valid. It also checks how a PDF is
 * recognized. An in-memory guest answers the browser commands, while files are really written to a
 * temporary folder. What the person would be told is recorded by a mock, so both its calls and its
 * silence can be checked.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DownloadEnd } from '../../../src/shared/browser/downloads.ts'
import { saveName, savePageAs, showsPdf } from './save-page.ts'

test('a page is saved in the format of the chosen name', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'saved-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const { capabilities, windows } = createMemoryDesktop()
  await capabilities.guests.claim(await windows.open({ bootValues: {} }), 'tab')
  const guest = capabilities.guests.of('tab')!
  await guest.load('http://site.test/')
  // Fetching the source takes two commands: the frame tree gives the main frame's id and URL, and
  // the second command asks for that resource's content.
  guest.onCommand((method) =>
    method === 'Page.getFrameTree'
      ? { frameTree: { frame: { id: 'main', url: 'http://site.test/' } } }
      : { content: '<p>ä', base64Encoded: false },
  )
  const tell = vi.fn<(end: DownloadEnd) => void>()
  const saving = { folder: async () => path.join(folder, 'Downloads'), logger: silentLogger, tell }
  const save = async (name?: string) => {
    const file = name && path.join(folder, name)
    // An undefined path stands for a dialog closed without a choice. Nothing is then written or
    // reported.
    await savePageAs(guest, { ...saving, system: { chooseSavePath: async () => ok(file) } })
    return file && existsSync(file) ? readFileSync(file, 'utf8') : undefined
  }
  expect([await save('page.HTML'), await save('page.mhtml'), await save()]).toEqual([
    '<p>ä',
    expect.stringContaining('MIME-Version'),
    undefined,
  ])
  expect(tell).not.toHaveBeenCalled()
  await save('no such folder/page.html')
  // A report without `path` means that the page wasn't saved.
  expect(tell).toHaveBeenLastCalledWith({ filename: 'page.html' })
  // Clearing the earlier report leaves only the saves without a dialog in `mock.calls`.
  tell.mockClear()

  // The system may have no file dialog.
  const system = { chooseSavePath: async () => fail(new Error('No such program')) }
  await savePageAs(guest, { ...saving, system })
  await savePageAs(guest, { ...saving, system })
  // The colon and slashes become one space and the trailing slash is dropped. The second save
  // finds the first name taken and gets `-2`.
  const saved = ['http site.test.mhtml', 'http site.test-2.mhtml'].map((name) => path.join(folder, 'Downloads', name))
  expect(tell.mock.calls.map(([{ path: at }]) => at)).toEqual(saved)
  expect(saved.map((file) => readFileSync(file, 'utf8'))).toEqual(Array(2).fill(expect.stringContaining('MIME-Version')))
  // The folder given here is an existing file, so creating the directory fails and the report has
  // no path.
  await savePageAs(guest, { ...saving, folder: async () => saved[0], system })
  expect(tell).toHaveBeenLastCalledWith({ filename: 'http site.test.mhtml' })
  expect(readdirSync(path.join(folder, 'Downloads'))).toHaveLength(2)
})

test('a PDF is told from a page around it, and from one that does not answer', async () => {
  const { capabilities, windows } = createMemoryDesktop()
  await capabilities.guests.claim(await windows.open({ bootValues: {} }), 'tab')
  const guest = capabilities.guests.of('tab')!
  // All three use an address ending in `.pdf`, so only the reported type can decide. The undefined
  // answer fails the schema, which counts as no PDF.
  const answers = [{ mimeType: 'application/pdf' }, { mimeType: 'text/html' }, undefined]
  const told = []
  for (const answer of answers) {
    guest.onCommand(() => answer && { frameTree: { frame: { id: 'main', url: 'http://site.test/a.pdf', ...answer } } })
    told.push(await showsPdf(guest))
  }
  expect(told).toEqual([true, false, false])
})

// In the second case the title has nothing left once leading dots and spaces are removed, so the
// host name is used, without its port. `about:blank` has no host, which leaves `Page`. In the last
// case, 83 characters of 3 bytes plus 6 for `.mhtml` make exactly 255.
test.each([
  [{ title: 'Rooms: 1/2 "big"?', address: '' }, 'Rooms 1 2 big.mhtml'],
  [{ title: '../..', address: 'https://site.test:80/x' }, 'site.test.mhtml'],
  [{ title: '', address: 'about:blank' }, 'Page.mhtml'],
  // File names can have at most 255 bytes.
  [{ title: '合唱'.repeat(60), address: '' }, `${'合唱'.repeat(41)}合.mhtml`],
])('the suggested name for %o is valid on every system', (page, name) => expect(saveName(page)).toBe(name))
