/*
 * Drives an in-memory guest through loads, a move within a page, a restored load and a step back,
 * then checks which of them count as visits. The guest's events go through followGuest into a
 * recording, which writes to an SQLite store in memory. Only the store's list of recent pages is
 * compared.
 */
import { DatabaseSync } from 'node:sqlite'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { expect, test, vi } from 'vitest'
import { PAGE_EDIT_PARAM } from '../../../src/shared/browser/page-edit-address.ts'
import { followGuest } from './follow-guest.ts'
import { createHistoryStore } from './history-store.ts'
import { createHistoryRecording } from './record-history.ts'

test('a page’s navigation becomes the person’s history, with the titles of its documents', async () => {
  const { capabilities, windows } = createMemoryDesktop()
  const { guests } = capabilities
  const guest = await guests.claim(await windows.open({ bootValues: {} }), 'tab.1')
  // An untitled page reports its address without the scheme as its title, which must not be stored
  // as a real title.
  guests.onLoad((address) => {
    if (address.includes('gone')) return { error: 'ERR_NAME_NOT_RESOLVED', code: -105 }
    return address.includes('untitled')
      ? { title: address.slice('https://'.length) }
      : { title: 'Same', icons: ['https://a.test/icon.png'] }
  })
  const store = createHistoryStore(new DatabaseSync(':memory:'))
  const recording = createHistoryRecording({ store: () => store })
  const watcher = followGuest(recording, { entry: { lastAgentCommandAt: 0, targetId: 'tab' }, guest })

  recording.noteTypedPage('https://a.test')
  await guest.load('https://a.test/')
  await guest.go('https://a.test/next')
  await guest.load('https://gone.test/').catch(() => {})
  await guest.go('https://a.test/untitled')
  guest.moveWithin('https://a.test/untitled/2')
  // Announced just before its load, so this address is missing from the expected list.
  watcher.restoring('https://a.test/kept')
  await guest.load('https://a.test/kept')
  await guest.step(-1)
  await guest.load(`https://a.test/untitled/2?${PAGE_EDIT_PARAM}=1`)
  const page = { favicon: 'https://a.test/icon.png', title: 'Same', visitedAt: expect.any(Number) }
  // The watcher queues its work behind asynchronous reads of the guest's history, so the rows
  // arrive after the calls above.
  await vi.waitFor(() =>
    expect(store.recent()).toEqual([
      { url: 'https://a.test/untitled/2', visitedAt: expect.any(Number) },
      { url: 'https://a.test/untitled', visitedAt: expect.any(Number) },
      { url: 'https://a.test/next', ...page },
      { url: 'https://a.test/', ...page },
    ]),
  )
})
