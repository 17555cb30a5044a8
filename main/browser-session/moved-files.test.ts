import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { moveSiteCaptures, openSiteCaptures } from './capture/site-captures.ts'
import { createDownloadList, getDownloadsStore } from './downloads/download-list.ts'
import { openHistoryStore } from './history/history-store.ts'

test('what the browser keeps about files on this computer follows them', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'browser-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const move = { from: '/home/ada/Tour', to: '/home/ada/Summer tour', kind: 'moved', by: 'person' } as const
  const [before, after] = ['file:///home/ada/Tour/a.html', 'file:///home/ada/Summer%20tour/a.html']

  const history = openHistoryStore(folder)
  const visit = { actor: 'user', isClientRedirect: false, transition: 'link' } as const
  history.setTitle([history.addVisit({ ...visit, url: `${before}?day=1#top`, at: 3 })], 'Our tour')
  history.addVisit({ ...visit, url: before, at: 1 })
  history.addVisit({ ...visit, url: after, at: 2 })
  history.movePages(move)
  expect(history.recent().map(({ title, url }) => [url, title])).toEqual([
    [`${after}?day=1#top`, 'Our tour'],
    [after, undefined],
  ])

  const store = getDownloadsStore(folder)
  const download = {
    filename: 'a.pdf',
    url: 'https://example.com',
    receivedBytes: 1,
    totalBytes: 1,
    startedAt: 1,
    state: 'completed',
  } as const
  store.set('downloads', [
    { ...download, id: 'a', path: '/home/ada/Tour/a.pdf' },
    { ...download, id: 'b', path: '/home/ada/Tours/a.pdf' },
  ])
  const downloads = createDownloadList({ logger: { warn: () => {} }, store })
  downloads.moveFiles(move)
  expect(downloads.all().map((entry) => entry.path)).toEqual(['/home/ada/Summer tour/a.pdf', '/home/ada/Tours/a.pdf'])

  const captures = openSiteCaptures(folder)
  captures.set('sites', { [before]: { audio: 'allow' }, 'https://example.com': { video: 'block' } })
  // An agent could move another page to a place that may use the microphone.
  moveSiteCaptures(captures, { ...move, by: 'agent' })
  expect(Object.keys(captures.get('sites'))).toEqual([before, 'https://example.com'])
  moveSiteCaptures(captures, move)
  expect(Object.keys(captures.get('sites'))).toEqual([after, 'https://example.com'])
})
