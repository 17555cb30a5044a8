/*
 * Runs the lookup against a real history store in a temporary folder, with a stub in place of the
 * fetch that records each address it is asked for.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openHistoryStore } from './history-store.ts'
import { createLinkTitles } from './link-titles.ts'

test('the title of each page that a person links to is fetched once, and only from that page', async () => {
  const at = mkdtempSync(path.join(tmpdir(), 'titles-'))
  onTestFinished(() => rmSync(at, { recursive: true, force: true }))
  const store = openHistoryStore(at)
  store.setFetchedTitle('https://known.test/', 'Known', 1)
  const fetchTitle = vi.fn<(url: string) => Promise<string>>(async (url) => {
    if (url.includes('gone')) throw new Error('gone')
    return `Title of ${url}`
  })
  const lookUp = createLinkTitles(() => store, fetchTitle)
  const text = `See https://a.test/x, https://a.test/x and [words](https://linked.test), https://known.test
https://gone.test http://192.168.1.4/router http://localhost:3000 https://b.test.`
  lookUp(text)
  lookUp(text)
  // The repeated, labelled, already titled and local addresses drop out. The second call adds
  // nothing, because the first three fetches are still pending.
  expect(fetchTitle.mock.calls.flat()).toEqual(['https://a.test/x', 'https://gone.test', 'https://b.test'])
  await vi.waitFor(() => expect(store.titleOf('https://b.test/')).toBe('Title of https://b.test'))
  lookUp(text)
  // The failed fetch stored no title and is no longer pending, so only that address is tried
  // again.
  expect(fetchTitle.mock.calls.flat().slice(3)).toEqual(['https://gone.test'])
  lookUp(Array.from({ length: 50 }, (_, index) => `https://many.test/${index}`).join(' '))
  // Four earlier fetches plus ten of these fifty links, the limit for one message.
  expect(fetchTitle).toHaveBeenCalledTimes(14)
})
