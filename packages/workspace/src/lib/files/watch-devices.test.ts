import { mkdtempSync, rmSync, watch, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { watchOne } from './watch-devices.ts'

vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  return { ...fs, watch: vi.fn<typeof fs.watch>(fs.watch) }
})

afterEach(() => void vi.useRealTimers())

test('while the system has no watch left, a folder is looked at from time to time, and then watched', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const folder = mkdtempSync(path.join(tmpdir(), 'watched-'))
  const refuse = () => {
    throw Object.assign(new Error('System limit for number of file watchers reached'), { code: 'ENOSPC' })
  }
  vi.mocked(watch).mockImplementationOnce(refuse).mockImplementationOnce(refuse)
  const [onEvent, onError] = [vi.fn<(name: string | undefined) => void>(), vi.fn<(error: unknown) => void>()]
  const stop = watchOne(folder, { persistent: false }, onEvent, onError)
  for (const looks of [1, 2]) {
    await vi.advanceTimersByTimeAsync(10_000)
    expect(onEvent.mock.calls).toEqual(Array.from({ length: looks }, () => [undefined]))
  }
  // Now there is a watch, so nothing is looked at without a change.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
  writeFileSync(path.join(folder, 'new'), '')
  await vi.waitFor(() => expect(onEvent).toHaveBeenCalledWith('new'))
  stop()
  expect(onError).not.toHaveBeenCalled()
  rmSync(folder, { recursive: true })
})
