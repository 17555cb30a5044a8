/*
 * Tests the mark's animation as numbers, without drawing it. The thinning cases use small
 * hand-made tracks, while the others run on the real steps and check properties of the result,
 * such as a smooth loop and a bounded number of keyframes.
 */
import { describe, expect, test } from 'vitest'
import {
  breathAt,
  buildSteps,
  dotKeyframes,
  roundKeyframes,
  stepAt,
  thin,
  workingMarkAt,
  workingMarkLoopTime,
} from './working-mark-motion.ts'

describe('thinning', () => {
  // Uses each value's index as its time, so evenly rising values form a straight line.
  const line = (...values: number[]) => values.map((value, t) => ({ t, values: [value] }))
  // The tolerance is 0.5. A middle sample 0.5 off the line is dropped, because its distance isn't
  // greater than the tolerance, while 0.6 is kept.
  test.each([
    ['nothing', [], []],
    ['one sample', [3], [3]],
    ['two samples', [0, 5], [0, 5]],
    ['a straight line', [0, 1, 2, 3, 4], [0, 4]],
    ['a sample exactly at its tolerance', [0, 0.5, 0], [0, 0]],
    ['a sample past it', [0, 0.6, 0], [0, 0.6, 0]],
  ])('%s', (_, samples, kept) => expect(thin(line(...samples), [0.5]).map(({ values }) => values[0])).toEqual(kept))
})

test('the animation is looked up by its time, and its last part has no pause', () => {
  const steps = buildSteps()
  expect(stepAt(steps, 0.1)).toEqual({ step: steps[0], next: steps[1] })
  expect(stepAt(steps, 1e6)).toEqual({ step: steps.at(-1), next: undefined })
  expect(steps.at(-1)?.kind).toBe('merge')
  expect(breathAt(steps, steps.at(-1)!.t + 0.1)).toBeUndefined()
  expect(() => stepAt([], 0)).toThrow('no steps')
})

test('the loop ends where it begins', () => {
  // The effects repeat forever, so a difference here would be seen as a jump at each repeat.
  const [end, start] = [workingMarkAt(workingMarkLoopTime()), workingMarkAt(0)]
  for (const side of ['left', 'right'] as const) expect(end[side].x).toBeCloseTo(start[side].x, 1)
  expect(end.radius).toBeCloseTo(start.radius, 0)
  expect(workingMarkLoopTime()).toBeLessThanOrEqual(120)
})

test('a few keyframes are enough, and a ring that starts over does not visibly shrink', () => {
  const rings = roundKeyframes({ drawn: 10, of: ({ ring }) => ring, restarts: true })
  // Two keyframes with the same offset make the browser jump instead of blending.
  const jumps = rings.filter(({ offset }, index) => index > 0 && offset === rings[index - 1].offset)
  expect(jumps.length).toBeGreaterThan(10)
  expect(rings.every(({ opacity }) => Number(Number(opacity).toFixed(3)) === opacity)).toBe(true)
  expect(rings.length + dotKeyframes('left').length).toBeLessThan(1200)
})
