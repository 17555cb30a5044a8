/*
 * Plays scripted pointer events through `step` and compares the resulting effects, joined into one
 * line of text, with the expected text. Each act is a function of the current selection, so a
 * press reports what the effects before it have selected. No real time passes: a timeout is just
 * another event that a case sends itself.
 */
import { expect, test } from 'vitest'
import { GESTURE_IDLE, step, waitFor, type GestureEffect, type GestureEvent, type SelectionMode } from './row-gestures.ts'

type Options = { on?: string; mode?: SelectionMode; touch?: boolean; beside?: boolean; foreign?: boolean; off?: boolean; detail?: number }

/** Plays pointer events on rows, with the resulting selection, and returns each effect. */
function play(selected: readonly string[], ...acts: ((selection: readonly string[]) => GestureEvent)[]): string {
  let state = GESTURE_IDLE
  let selection = selected
  const said: string[] = []
  for (const act of acts) {
    const next = step(state, act(selection))
    state = next.state
    for (const effect of next.effects) {
      // Effects without a mode give false here, which the filter drops: "walk a", but "select
      // toggle b".
      said.push([effect.type, 'mode' in effect && effect.mode, effect.path].filter(Boolean).join(' '))
      // The next act must see this change. Otherwise a press after "select a" would still report
      // the old selection.
      selection = selectedAfter(selection, effect)
    }
  }
  // Without effects or a wait, the result is an empty string.
  return [...said, waitFor(state) === undefined ? '' : 'waits'].filter(Boolean).join(', ')
}
/**
 * Both modes add or remove the one path, without ranges. A new path goes to the end, which `later`
 * relies on.
 */
function selectedAfter(selection: readonly string[], effect: GestureEffect): readonly string[] {
  if (effect.type !== 'select') return selection
  if (!effect.mode) return [effect.path]
  return selection.includes(effect.path) ? selection.filter((path) => path !== effect.path) : [...selection, effect.path]
}

/**
 * `foreign` and `off` each rule out renaming, the first through `renames`, the second through
 * `isOnName`.
 */
const press =
  (path: string, { foreign, mode, off, touch }: Options = {}) =>
  (selection: readonly string[]): GestureEvent => ({
    type: 'press',
    path,
    button: 0,
    pointerType: touch ? 'touch' : 'mouse',
    mode: mode ?? null,
    isContextClick: false,
    isOnName: !off,
    renames: !foreign,
    selection: { has: selection.includes(path), size: selection.length },
  })
/**
 * A `detail` of 2 stands for the second click of a double click, which never begins the wait for
 * renaming.
 */
const click =
  (path: string, { beside, detail = 1, mode }: Options = {}) =>
  (): GestureEvent => ({
    type: 'click',
    path,
    detail,
    mode: mode ?? null,
    isContextClick: false,
    walks: beside ?? false,
  })
const on = (path: string, options?: Options) => [press(path, options), click(path, options)] as const
/**
 * Takes the last selected path as the lead. `step` renames only if it's still waiting for that
 * path and nothing else is selected.
 */
const later = (selection: readonly string[]): GestureEvent => ({
  type: 'timeout',
  lead: selection.at(-1) ?? null,
  selectionSize: selection.length,
})
const key = (): GestureEvent => ({ type: 'interrupt' })
const twice = (): GestureEvent => ({ type: 'double-click' })

// In the double click, the first click on the selected row only waits, the second press ends that
// wait, and the click with detail 2 selects. The late timeout then finds an idle state, so "select
// a" is all that remains.
test.each([
  ['a press selects at once, and its click no more', play([], ...on('a')), 'select a'],
  ['a drag of a selected row keeps the group', play(['a', 'b'], press('a')), ''],
  ['a click on one of a group leaves it alone', play(['a', 'b'], ...on('a')), 'select a'],
  ['a held key adds once', play(['a'], ...on('b', { mode: 'toggle' })), 'select toggle b'],
  ['and takes away once', play(['a', 'b'], ...on('b', { mode: 'toggle' })), 'select toggle b'],
  ['Shift extends once', play(['a'], ...on('b', { mode: 'extend' })), 'select extend b'],
  ['a finger selects with its click, so that it can scroll', play([], press('a', { touch: true })), ''],
  ['a tap', play([], ...on('a', { touch: true })), 'select a'],
  ['a click that no press began', play([], click('a')), 'select a'],
  ['a slow second click on the name', play(['a'], ...on('a'), later), 'rename a'],
  ['beside the name', play(['a'], ...on('a', { off: true }), later), 'select a'],
  ['one that brings the keyboard back', play(['a'], ...on('a', { foreign: true }), later), 'select a'],
  ['a key meanwhile', play(['a'], ...on('a'), key, later), ''],
  ['a press meanwhile', play(['a'], ...on('a'), press('b')), 'select b'],
  ['a double click', play(['a'], ...on('a'), press('a'), click('a', { detail: 2 }), twice, later), 'select a'],
  ['beside an open file a click walks', play([], ...on('a', { beside: true })), 'select a, walk a'],
  ['unless it selects', play(['b'], ...on('a', { beside: true, mode: 'toggle' })), 'select toggle a'],
  ['the wait of a slow click', play(['a'], ...on('a')), 'waits'],
])('%s', (_name, done, expected) => expect(done).toBe(expected))
