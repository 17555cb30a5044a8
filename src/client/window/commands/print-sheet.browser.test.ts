import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('a printed table has lines and room to write in, and fits the paper however wide it is', async () => {
  const page = await openScene(import.meta.url, 'Printer')
  const table = (columns: number) => `<table><tr>${'<td>Columns</td>'.repeat(columns)}</tr><tr>${'<td></td>'.repeat(columns)}</tr></table>`
  const tables = await page.evaluate(
    async (html) => {
      // The sheet stays, so that it can be measured.
      HTMLIFrameElement.prototype.remove = () => {}
      await (window as unknown as { printSheet: (name: string, html: string) => Promise<void> }).printSheet('Worksheet', html)
      const paper = document.querySelector('iframe')!.contentDocument!
      const room = paper.querySelector('main')!.getBoundingClientRect().right
      return Array.from(paper.querySelectorAll('table'), (drawn) => {
        const cell = drawn.rows[1].cells[0]
        return {
          fits: drawn.getBoundingClientRect().right <= room + 1,
          isLined: getComputedStyle(cell).borderBottomStyle === 'solid',
          isHigh: cell.offsetHeight > 25,
        }
      })
    },
    table(2) + table(30),
  )
  expect(tables).toEqual(Array(2).fill({ fits: true, isLined: true, isHigh: true }))
})

test('Hebrew lists stand on the right of the paper, beside others on the left', async () => {
  const page = await openScene(import.meta.url, 'Printer')
  const sides = await page.evaluate(async () => {
    HTMLIFrameElement.prototype.remove = () => {}
    const list = (words: string) => `<ul><li>${words}</li></ul>`
    const print = (window as unknown as { printSheet: (name: string, html: string) => Promise<void> }).printSheet
    await print('Lists', list('שלום עולם') + list('Hello'))
    const paper = document.querySelector('iframe')!.contentDocument!
    const middle = paper.body.getBoundingClientRect().width / 2
    return Array.from(paper.querySelectorAll('li'), (item) => {
      const words = paper.createRange()
      words.selectNodeContents(item)
      return words.getBoundingClientRect().left > middle ? 'right' : 'left'
    })
  })
  expect(sides).toEqual(['right', 'left'])
})
