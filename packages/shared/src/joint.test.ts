/*
 * Declares joints, connects them with `joinAll` and reads them by calling them, both when the
 * rooms fit together and when they don't.
 */
import { expect, test } from 'vitest'
import { joinAll, joint } from './joint.ts'

test('a room gets what another one provides, and its own default until then', () => {
  const greeting = joint<() => string>('greeting', () => 'alone')
  const bell = joint<string>('bell')
  expect([greeting()(), bell()]).toEqual(['alone', undefined])
  joinAll([{ needs: [greeting] }, { needs: [bell], gives: [greeting.from(() => 'hello')] }, { gives: [bell.from('ding')] }])
  expect([greeting()(), bell()]).toEqual(['hello', 'ding'])
  // Giving outside `joinAll` replaces the current value, and taking it back restores the one
  // before, "ding", not the default.
  const takeBack = bell.from('dong').give()
  expect(bell()).toBe('dong')
  takeBack()
  expect(bell()).toBe('ding')
})

test('rooms that do not fit together are refused together, by name', () => {
  const [one, two, three] = ['one', 'two', 'three'].map((label) => joint<number>(label))
  const rooms = [{ needs: [one, two] }, { gives: [two.from(1), three.from(1)] }, { gives: [two.from(2)] }]
  expect(() => joinAll(rooms)).toThrow('no room gives "one", "two" is given twice, no room needs "three"')
  // Faults are collected before anything is given, so a refused call leaves the joints as they
  // were.
  expect(two()).toBeUndefined()
})
