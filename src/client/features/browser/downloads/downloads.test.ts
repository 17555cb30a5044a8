/*
 * Checks the status text for each state by laying a few changed fields over one sample download.
 */
import { expect, test } from 'vitest'
import type { ListedDownload } from '../../../../shared/browser/downloads.ts'
import { statusLine } from './status-line.ts'

/**
 * Half received, so that the unchanged sample gives "2KB of 4KB".
 */
const film: ListedDownload = {
  id: 'film',
  filename: 'film.mp4',
  path: '/d/film.mp4',
  url: 'https://www.site.test/film?key=1',
  receivedBytes: 2048,
  totalBytes: 4096,
  startedAt: 1,
  state: 'progressing',
  exists: true,
}

test.each<[Partial<ListedDownload>, string]>([
  [{}, '2KB of 4KB'],
  [{ totalBytes: 0 }, '2KB'],
  [{ state: 'interrupted' }, 'Waiting for the connection to come back'],
  [{ state: 'canceled' }, 'Stopped'],
  [{ state: 'failed' }, 'Couldn’t finish downloading'],
  [{ state: 'failed', isDiskFull: true }, 'The disk is full'],
  [{ state: 'completed', exists: false }, 'Moved or deleted'],
  [{ state: 'completed' }, '4KB · site.test'],
  [{ state: 'completed', totalBytes: 0, url: 'data:text/plain,x' }, '2KB'],
])('a download that is %o is shown as %s', (part, line) => expect(statusLine({ ...film, ...part })).toBe(line))
