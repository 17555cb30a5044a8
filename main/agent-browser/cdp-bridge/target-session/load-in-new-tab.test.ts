import { expect, test } from 'vitest'
import type { BridgedBrowser } from '../services.ts'
import { loadInNewTab } from './load-in-new-tab.ts'

test('a page that starts with an alert still opens in a new tab', async () => {
  const asked: string[] = []
  let tell: Parameters<BridgedBrowser['subscribeEvents']>[2] = () => {}
  const browser: Pick<BridgedBrowser, 'sendCommand' | 'subscribeEvents'> = {
    async sendCommand(_, method) {
      asked.push(method)
      if (method === 'Page.navigate') {
        tell('Page.frameNavigated', { frame: { id: 'main', loaderId: 'next' } }, undefined)
        tell('Page.javascriptDialogOpening', { message: 'Welcome', type: 'alert' }, undefined)
        return { loaderId: 'next' }
      }
      setTimeout(() => tell('Page.frameStoppedLoading', { frameId: 'main' }, undefined))
      return {}
    },
    subscribeEvents(_, _gone, heard) {
      tell = heard
      return () => {}
    },
  }
  expect(await loadInNewTab(browser, 'tab', 'https://site.test/')).toBeUndefined()
  expect(asked).toEqual(['Page.navigate', 'Page.handleJavaScriptDialog'])
})
