// How much sorting, selecting and editing slow down scrolling in a large table.
process.env.NODE_ENV = 'production'
import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { measure } from '../../../../tests/bench/measure.ts'

const { default: serveScenes } = await import('../../../../tests/browser/serve-scenes.ts')
let scenes = { address: '', browser: '' }
const stop = await serveScenes({ provide: (_: string, value: typeof scenes) => (scenes = value) } as unknown as TestProject)
const browser = await chromium.connect(scenes.browser)
const file = 'src/client/kit/data-grid/data-grid.bench-scenes.tsx'
const open = async (name: string) => {
  const page = await browser.newPage()
  await page.goto(`${scenes.address}/scene?${new URLSearchParams({ file, name, theme: 'light' })}`)
  await page.getByRole('grid').waitFor()
  return async () => {
    await page.bringToFront()
    return (await page.evaluate('scrollThrough()')) as number
  }
}

try {
  await measure({
    name: 'sixty steps through a table of 100,000 rows and 40 columns, against its bare texts',
    ours: await open('WholeGrid'),
    floor: await open('BareCells'),
    atMost: 3.5,
    runs: 3,
  })
} finally {
  await browser.close()
  await stop()
}
