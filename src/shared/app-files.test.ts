import { beforeAll, expect, test } from 'vitest'
import {
  computerFileBeside,
  drawableAddress,
  getComputerFileUrl,
  getComputerThumbnailUrl,
  hostPathOfComputerFileUrl,
  provideAppFilesBase,
} from './app-files.ts'

beforeAll(() => provideAppFilesBase('https://files.localhost:1/secret/'))

test.each(['/home/ann/Täst #1?.md', 'C:\\Users\\Ann\\a b.txt', '/a/100%.png'])('the address of %s leads back to it', (hostPath) => {
  expect(hostPathOfComputerFileUrl(getComputerFileUrl({ hostPath, version: 5 }))).toBe(hostPath)
})

test('files that the host never serves have no address', () => {
  for (const hostPath of ['\\\\server\\share\\a', '/a/../b', 'a/b', '//server/a']) expect(getComputerFileUrl({ hostPath })).toBe('')
  expect(getComputerThumbnailUrl({ hostPath: '/a', size: 64, theme: 'dark' })).toBe(
    'https://files.localhost:1/secret/at/computer-file/a?thumbnail=64&theme=dark',
  )
})

test('a picture next to a document is a file on this computer, or nothing', () => {
  const documentUrl = getComputerFileUrl({ hostPath: '/home/ann/notes/a.md', version: 5 })
  expect(hostPathOfComputerFileUrl(computerFileBeside(documentUrl, '../img/b c.png') ?? '')).toBe('/home/ann/img/b c.png')
  for (const outside of ['../../../../site-icon/evil.example', 'https://evil.example/a.png', '//evil.example/a.png'])
    expect(computerFileBeside(documentUrl, outside)).toBeUndefined()
})

test('stored addresses are loaded from this run’s host', () => {
  expect(drawableAddress('tesselwick://site-icon/a.example')).toBe('https://files.localhost:1/secret/at/site-icon/a.example')
  expect(drawableAddress('https://a.example/b')).toBe('https://a.example/b')
})
