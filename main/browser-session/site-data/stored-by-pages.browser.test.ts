import { mkdir, rename, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { createTestHome, heard, serveSite, startTestDesktop } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openPageNames } from './page-names.ts'

/** Stores a word in each way that pages have, or reads what is there. */
const STORE = `(async () => {
  localStorage.word = 'kept'
  await (await caches.open('all')).put('/word', new Response('kept'))
  await new Promise((resolve) => {
    const asked = indexedDB.open('all')
    asked.onupgradeneeded = () => asked.result.createObjectStore('words').put('kept', 1)
    asked.onsuccess = () => (asked.result.close(), resolve())
  })
  await navigator.storageBuckets.open('own')
  await (await navigator.storage.getDirectory()).getFileHandle('file', { create: true })
})()`
const STORED = `(async () => {
  const found = [localStorage.word ?? '', (await caches.keys()).join(), (await indexedDB.databases()).map(({ name }) => name).join()]
  const files = await Array.fromAsync((await navigator.storage.getDirectory()).keys())
  return [...found, ...(await navigator.storageBuckets.keys()), ...files].filter(Boolean).join(' ')
})()`

test('a page in a file keeps what it stored when its folder is renamed, and clearing leaves nothing of any page', async () => {
  const home = await createTestHome()
  const names = openPageNames(path.join(home.folder, 'browser/local-pages.json'))
  const desktop = await startTestDesktop(home, { keptPageName: names.nameOf })
  const site = await serveSite(({ url }, response) =>
    response
      .setHeader('content-type', 'text/html')
      .end(
        url === '/outer'
          ? `<script>onmessage = ({ data }) => (document.title = data)</script><iframe src="http://inner.localhost:${site.port}/inner"></iframe>`
          : url === '/inner'
            ? `<script>parent.postMessage(localStorage.word ?? 'none', '*'); localStorage.word = 'kept'</script>`
            : 'Site',
      ),
  )
  onTestFinished(async () => {
    await desktop.stop()
    site.stop()
    await home.remove()
  })
  const window = await desktop.windows.open({ bootValues: {} })
  await heard(window, 'ready')
  const partition = desktop.capabilities.partitions!.open('persist:pages')
  partition.beforeRequest(() => 'pass', { schemes: ['file:'] })
  const open = async (id: string) => {
    const make = `slot.append(createGuestElement({ id: '${id}', partition: 'persist:pages' }).element)`
    const [guest] = await Promise.all([desktop.capabilities.guests!.claim(window, id), window.run(make)])
    return guest
  }
  const evaluate = async (guest: Guest, expression: string) => {
    const answer = (await guest.command('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true })) as {
      result: { value: unknown }
      exceptionDetails?: unknown
    }
    return answer.exceptionDetails ? JSON.stringify(answer.exceptionDetails) : answer.result.value
  }
  const [old, now] = ['Plans', 'Our plans'].map((name) => path.join(home.folder, name))
  await mkdir(old!)
  await writeFile(path.join(old!, 'page.html'), 'Page')
  const guest = await open('one')
  await guest.load(fileUrlOf(path.join(old!, 'page.html')))
  await evaluate(guest, STORE)
  await rename(old!, now!)
  await guest.load(fileUrlOf(path.join(now!, 'page.html')))
  const kept = 'kept all all own file'
  expect(await evaluate(guest, STORED)).toBe(kept)

  const other = await open('two')
  await other.load(`${site.address}/`)
  await evaluate(other, STORE)
  expect(await evaluate(other, STORED)).toBe(kept)
  const framed = await open('three')
  const wordInFrame = async () => {
    await framed.load(`${site.address}/outer`)
    await vi.waitFor(() => expect(framed.state().title).not.toBe(''))
    return framed.state().title
  }
  expect([await wordInFrame(), await wordInFrame()]).toEqual(['none', 'kept'])
  await partition.clear()
  expect([await evaluate(guest, STORED), await evaluate(other, STORED), await wordInFrame()]).toEqual(['', '', 'none'])
})
