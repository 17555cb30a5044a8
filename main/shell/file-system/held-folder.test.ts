/*
 * Plays a disk that ignores case on one that doesn't, by mocking two disk calls and the platform.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import type * as Disk from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { createChatDisk } from './chat-disk.fixture.ts'

test('on a disk that ignores case a folder is held by any spelling, and never by way of a link', async () => {
  const disk = createChatDisk()
  mkdirSync(disk.at('Documents/tour'), { recursive: true })
  symlinkSync(disk.at('Documents'), disk.at('link'))
  const spelled = (place: string) => place.replace('/documents', '/Documents')
  // held-folder.ts checks the platform and takes its disk calls while it loads, so a cached copy
  // must go and the import below must come after both mocks.
  vi.resetModules()
  vi.doMock('node:fs/promises', async (original) => {
    const own = await original<typeof Disk>()
    return {
      ...own,
      lstat: (place: string, how: object) => own.lstat(spelled(place), how),
      realpath: (place: string) => own.realpath(spelled(place)),
    }
  })
  const system = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  try {
    const { holdWithin } = await import('./held-folder.ts')
    expect((await holdWithin(disk.home, disk.at('documents/tour'))).real).toBe(disk.at('Documents/tour'))
    // The walk stops at `link` with ENOTDIR, before `tour` is looked up.
    await expect(holdWithin(disk.home, disk.at('link/tour'))).rejects.toThrow('ENOTDIR')
  } finally {
    system.mockRestore()
    vi.doUnmock('node:fs/promises')
  }
})
