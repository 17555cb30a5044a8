import { writeFileSync } from 'node:fs'
import path from 'node:path'
import {
  createTestHome,
  openWindow,
  startTestDesktop,
  withoutIsolatedApps,
  type TestHome,
} from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { COMPUTER_FILE_HOST, getLivePageUrl, LIVE_PAGE_HOST, provideAppFilesBase } from '../../../src/shared/app-files.ts'
import { createComputerFileHost } from '../computer-file-host.ts'
import { thisDisk } from '../disk/disk.ts'
import { createLivePageHost } from './live-page-host.ts'

let home: TestHome
beforeAll(async () => {
  home = await createTestHome()
})
afterAll(() => home.remove())

test.each(['an isolated', 'a plain'])(
  'a page that an agent is writing is drawn as it arrives in %s window, without access to the app',
  async (kind) => {
    const desktop = await startTestDesktop(home, kind === 'a plain' ? { browserPath: await withoutIsolatedApps(home) } : {})
    onTestFinished(() => desktop.stop())
    const secret = path.join(home.folder, 'secret.js')
    writeFileSync(secret, 'found = "secret"')
    desktop.origin.handle(
      COMPUTER_FILE_HOST,
      createComputerFileHost({ disk: thisDisk, viewRule: () => ({ refused: [], viewable: [], work: [] }) }),
    )
    desktop.origin.handleOpen(LIVE_PAGE_HOST, createLivePageHost())
    const file = desktop.origin.addressOf(COMPUTER_FILE_HOST, secret.slice(1))
    provideAppFilesBase(file.slice(0, file.indexOf('/at/')))
    onTestFinished(() => provideAppFilesBase(''))

    const script = `
    const say = (what, value) => top.postMessage({ what, value: String(value) }, '*')
    say('where', document.baseURI + document.referrer + performance.getEntries().map(({ name }) => name))
    fetch(${JSON.stringify(file)}).then(() => say('file', 'read'), () => say('file', 'refused'))
    const element = document.createElement('script')
    element.src = ${JSON.stringify(file)}
    element.onload = element.onerror = () => say('script', self.found)
    document.body.append(element)
    try { say('window', top.document.title) } catch { say('window', 'shut') }`
    const pieces = ['<!doctype html><body><h1>To', `ur</h1><script>${script}</scr`, 'ipt><p>Ghent</p>']
    const window = await openWindow(desktop)
    const told = await window.run(`new Promise((resolve) => {
    const frame = document.createElement('iframe')
    frame.sandbox = 'allow-scripts'
    const told = {}
    const pieces = ${JSON.stringify(pieces)}
    addEventListener('message', ({ data, source }) => {
      if (data.what) told[data.what] = data.value
      else if (source === frame.contentWindow) told[data.livePage] = true
      if (data.livePage === 'ready') pieces.forEach((piece, at) => source.postMessage({ open: at === 0, pieces: [piece], close: at === 2 }, '*'))
      if (Object.keys(told).length === 8) resolve(told)
        else setTimeout(() => resolve(told), 15_000)
    })
    frame.src = ${JSON.stringify(getLivePageUrl())}
    document.body.append(frame)
  })`)
    expect(told).toMatchObject({ ready: true, shows: true, loaded: true, rest: true, file: 'refused', script: 'undefined', window: 'shut' })
    expect((told as { where: string }).where).not.toContain(new URL(file).pathname.split('/')[1])
  },
)
