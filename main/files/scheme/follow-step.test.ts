import { expect, test } from 'vitest'
import { followStep } from './follow-step.ts'

test('the view scrolls smoothly with a page that grows unevenly, never back and never too far', () => {
  const way = [0]
  let velocity = 0
  for (let frame = 1; frame <= 200; frame++) {
    const foot = 100 + 150 * Math.min(Math.floor(frame / 20), 4)
    const [next, speed] = followStep(way.at(-1)!, velocity, foot, 16)
    expect(next).toBeLessThanOrEqual(foot)
    way.push(next)
    velocity = speed
  }
  const steps = way.slice(1).map((place, at) => place - way[at]!)
  expect(Math.min(...steps)).toBeGreaterThanOrEqual(0)
  expect(Math.max(...steps)).toBeLessThan(30)
  expect(way.at(-1)).toBeCloseTo(700, 0)
  expect(followStep(0, 0, 100, 900)).toEqual(followStep(0, 0, 100, 64))
  expect(followStep(90, 50, 100, 16)).toEqual([100, 0])
  expect(followStep(100, 0, 0, 16)[0]).toBeLessThan(100)
})
