import { expect, test } from 'vitest'
import type { LocatedTypedPath } from '../../../common/files/typed-path/locate-typed-path.ts'
import type { TypedPath } from '../../../common/files/typed-path/typed-path.ts'
import { createPathSearches } from './path-searches.ts'

const pathOf = (typed: string): TypedPath => ({ typed, written: typed, shown: typed, alsoSearch: false })
const press = (key: string, ctrlKey = false) => Object.assign(new Event('keydown'), { key, ctrlKey })

test('a path that is found late only opens if the person has not gone on to something else in its tab', async () => {
  const answers: (() => void)[] = []
  let isUsed = false
  const searches = createPathSearches({
    isPageUsedSince: async () => isUsed,
    locate: ({ typed }) => new Promise((resolve) => answers.push(() => resolve({ kind: 'folder', path: typed } as LocatedTypedPath))),
  })
  const area = new EventTarget()
  const find = (typed = '/slow', tab = 'tab') => searches.find({ tab, path: pathOf(typed), area })
  const answered = async (search: Promise<LocatedTypedPath | undefined>) => {
    for (const answer of answers.splice(0)) answer()
    return (await search)?.path
  }

  const first = find()
  area.dispatchEvent(press('Enter'))
  area.dispatchEvent(press('Tab', true))
  expect([await find(), await answered(first)]).toEqual([undefined, '/slow'])

  for (const event of [press('a'), new Event('pointerdown')]) {
    const search = find()
    area.dispatchEvent(event)
    expect(await answered(search)).toBeUndefined()
  }
  const [replaced, other, last] = [find(), find('/slow', 'other'), find('/next')]
  expect([await answered(replaced), await other, await last]).toMatchObject([undefined, { path: '/slow' }, { path: '/next' }])

  isUsed = true
  expect(await answered(find())).toBeUndefined()
})
