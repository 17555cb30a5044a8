/*
 * Sends requests through a computer file host to the file previews and checks the content type and
 * caching of each answer, or its 404. The files and the disk are real, in a temporary folder,
 * while two fakes stand in for drawing. The fakes choose their answer by extension and theme, so a
 * row's headers show which path the request took.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { OriginRequest } from '@tesselwick/desktop/types/origin.ts'
import { afterAll, expect, test } from 'vitest'
import { fileVersionOf } from '../../src/shared/app-files.ts'
import { createComputerFileHost } from './computer-file-host.ts'
import { createDisk } from './disk/disk.ts'
import { createFilePreviews } from './previews.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'previews-'))
const disk = createDisk()
afterAll(() => {
  disk.end()
  rmSync(folder, { recursive: true })
})
const bytes = new Uint8Array([1])
const host = createComputerFileHost({
  disk,
  viewRule: () => ({ refused: [], viewable: [], work: [] }),
  previews: createFilePreviews({
    disk,
    // Each extension stands for a case: ".zip" has no picture, ".html" gives one that isn't
    // complete, and the others are complete. The dark theme answers with PNG, so a row's content
    // type proves that the theme was passed on.
    async fileThumbnail(hostPath, size, theme) {
      if (hostPath.endsWith('.zip')) return null
      return {
        bytes: new Uint8Array([size === 64 ? 64 : 0]),
        format: theme === 'dark' ? 'png' : 'jpg',
        complete: !hostPath.endsWith('.html'),
      }
    },
    // A sheet brings its own version, so the rows for "a.mp4" compare with this text and not with
    // the file's times.
    storyboardSheet: async (hostPath) => (hostPath.endsWith('.mp4') ? { bytes, version: '5.25-1-6' } : null),
  }),
})
const ask = (name: string, query: string) =>
  host({
    method: 'GET',
    path: path.join(folder, name).slice(1),
    query: new URLSearchParams(query),
    headers: {},
    signal: new AbortController().signal,
  } as unknown as OriginRequest)

test('a window only caches a picture permanently if it requested exactly that version', async () => {
  for (const name of ['a.jpg', 'a.html', 'a.mp4', 'a.zip']) writeFileSync(path.join(folder, name), '')
  const { ctimeMs, mtimeMs, size } = statSync(path.join(folder, 'a.jpg'))
  const version = fileVersionOf({ modifiedAt: mtimeMs, size, changedAt: ctimeMs })
  const rows: [name: string, query: string, type?: string, caching?: string][] = [
    ['a.jpg', `thumbnail=64&version=${version}`, 'image/jpeg', 'public, max-age=31536000, immutable'],
    ['a.jpg', `thumbnail=64&version=${mtimeMs}`, 'image/jpeg', 'public, max-age=31536000, immutable'],
    ['a.jpg', `thumbnail=64&theme=dark&version=${mtimeMs}-${size}-1`, 'image/png', 'no-cache'],
    ['a.html', 'thumbnail=512', 'image/jpeg', 'no-store'],
    ['a.mp4', 'storyboard=1&thumbnail=64&version=5.25-1-6', 'image/jpeg', 'public, max-age=31536000, immutable'],
    ['a.mp4', 'storyboard=1&version=5', 'image/jpeg', 'no-cache'],
    ['a.jpg', 'thumbnail=65'],
    ['a.jpg', 'thumbnail=064'],
    ['a.jpg', 'storyboard=1'],
    ['a.zip', 'thumbnail=64'],
    ['gone.jpg', 'thumbnail=64'],
  ]
  for (const [name, query, type, caching] of rows) {
    const answer = await ask(name, query)
    const expected = type ? { headers: { 'content-type': type, 'cache-control': caching } } : { status: 404 }
    expect([name, query, answer]).toMatchObject([name, query, expected])
  }
})
