import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('the bar of a small chat shows whether it asks, failed, works or is done', async () => {
  const page = await openScene(import.meta.url, 'Bars')
  const bars = page.getByRole('button', { name: /Chat \d/ })
  await expect
    .poll(() => bars.evaluateAll((all) => all.map((bar) => bar.querySelector('.sr-only')?.textContent)))
    .toEqual(['Needs you', 'Couldn’t finish', 'Working', 'Unread', undefined])
})
