/*
 * Runs drawings through reading, merging and writing without a canvas. Texts become scenes through
 * `readScene` with the simplified `restore` below, are altered the way a canvas would alter them,
 * and go through `sceneText`, whose result is compared with the old text or read again. The merge
 * cases skip the text and hand `mergeScene` three lists of elements directly, and the last test
 * joins both halves. The constants are shared between tests, so the helpers build new objects
 * instead of changing the ones they get.
 */
import { expect, test } from 'vitest'
import type { SceneElement } from './element.ts'
import { mergeScene } from './merge.ts'
import { readScene, type Restore, type Scene } from './read.ts'
import { sceneText, type DrawnScene } from './write.ts'

/** Restores elements like the canvas does: as copies with default values, without invisible ones. */
const restore: Restore = (raws) =>
  raws.flatMap((raw) => (raw.width === 0 ? [] : { version: 1, versionNonce: 0, boundElements: [], angle: 0, ...raw }))

const need = <Thing>(thing: Thing | undefined): Thing => {
  if (thing === undefined) throw new Error('There is none')
  return thing
}
/**
 * Throws for a text that isn't a drawing, so a test that expects `undefined` has to call
 * `readScene` itself.
 */
const read = (text: string, before?: Scene) => need(readScene(text, restore, before))
/**
 * Boxes with different properties share version 5 and nonce 7 unless `more` overrides them. They
 * still compare as different, because cached contents belong to one element object.
 */
const box = (id: string, more: object = {}) => ({ id, type: 'rectangle', x: 1, y: 2, width: 10, version: 5, versionNonce: 7, ...more })
const fileOf = (elements: unknown[], more: object = {}) => JSON.stringify({ type: 'excalidraw', elements, ...more }, null, 2)
/**
 * Without further arguments this is a canvas on which nothing was drawn: it has the scene's own
 * elements, files and settings.
 */
const drawn = (scene: Scene, elements: readonly SceneElement[] = scene.elements, more: Partial<DrawnScene> = {}): DrawnScene => ({
  elements,
  files: scene.files,
  settings: scene.settings,
  ...more,
})
/**
 * Raises the version and replaces the nonce, as the canvas does with each edit. `change` comes
 * last, so it can override both.
 */
const moved = (element: SceneElement | undefined, change: object): SceneElement => ({
  ...need(element),
  version: 8,
  versionNonce: 99,
  ...change,
})
const ids = (elements: readonly SceneElement[]) => elements.filter(({ isDeleted }) => !isDeleted).map(({ id }) => id)

/**
 * Each text has something that a careless search or a rewrite with `JSON.stringify` would get
 * wrong: closing brackets inside a string, a nested `elements` ahead of the real one, or a byte
 * order mark, CRLF and `1.0`. The indented one also has entries that aren't shown: a deleted
 * element, one without width and a `null`.
 */
const TEXTS = {
  indented: fileOf([box('a'), box('b'), { type: 'text', text: '"}],' }, box('c', { isDeleted: true }), box('z', { width: 0 }), null]),
  'on one line': JSON.stringify({ files: { elements: [] }, elements: [box('a'), box('b')], appState: null }),
  'by hand': '\uFEFF{\r\n\t"elements" : [ {"id":"a", "x":1.0,"width":3 } ,\r\n\t\t{"x":2, "id": "b","width":3}\r\n\t],"mine": [1, 2]}\r\n',
}

test.each(Object.entries(TEXTS))('a drawing %s is unchanged until somebody draws, and then only the moved element changes', (_, text) => {
  const scene = read(text)
  expect(sceneText(scene, drawn(scene))).toBe(text)
  const [a, b, ...others] = scene.elements
  const saved = sceneText(scene, drawn(scene, [need(a), moved(b, { x: 40 }), ...others]))
  // Entries follow the file's list, so index 1 is `b` in all three texts.
  const { from, to } = need(scene.entries[1])
  expect(saved.startsWith(text.slice(0, from))).toBe(true)
  expect(saved.endsWith(text.slice(to))).toBe(true)
  // The tail is unchanged, so the new entry ends as far from the end as the old one did. If `b`
  // grows by 20 characters, its end moves from `to` to `to + 20`.
  const written = JSON.parse(saved.slice(from, saved.length - (text.length - to)))
  expect(written).toMatchObject({ id: 'b', x: 40, versionNonce: 99 })
  // `restore` added `angle`, but the file never had it, so moving the element must not write it.
  expect(written).not.toHaveProperty('angle')
})

test('elements are added, removed and reordered in place, and those that the canvas does not show stay', () => {
  const scene = read(TEXTS.indented)
  const [a, b, text] = scene.elements
  const elements = [moved(a, { isDeleted: true }), text, box('new'), b].filter((element) => element !== undefined)
  const saved = read(sceneText(scene, drawn(scene, elements)))
  // The text element appears by its type because its generated id isn't written to the file.
  expect(JSON.parse(saved.text).elements.map((raw: SceneElement | null) => raw?.id ?? raw?.type ?? null)).toEqual([
    'text',
    'new',
    'b',
    'c',
    'z',
    null,
  ])
  expect(sceneText(saved, drawn(saved, elements))).toBe(saved.text)
  const without = sceneText(saved, drawn(saved, []))
  expect(read(without).elements).toEqual([])
  expect(JSON.parse(sceneText(read(fileOf([box('a')])), drawn(read(''), []))).elements).toEqual([])
})

test('an empty file is written once something is drawn, with the visible pictures', () => {
  const scene = read(' \n')
  expect(sceneText(scene, drawn(scene))).toBe(' \n')
  const files = { photo: { id: 'photo', dataURL: 'data:image/png;base64,' }, gone: { id: 'gone' } }
  const elements = [box('a', { fileId: 'photo' }), box('b', { fileId: 'gone', isDeleted: true })]
  const text = sceneText(scene, drawn(scene, elements, { files, settings: { ...scene.settings, viewBackgroundColor: '#123' } }))
  expect(JSON.parse(text)).toMatchObject({
    elements: [{ id: 'a' }],
    appState: { viewBackgroundColor: '#123' },
    files: { photo: files.photo },
  })
  // `toMatchObject` accepts additional members, so the absence of `gone`, which only a deleted
  // element uses, needs its own check.
  expect(Object.keys(JSON.parse(text).files)).toEqual(['photo'])
  const bare = sceneText(read('{"elements":[]}'), drawn(scene, elements, { files }))
  expect(JSON.parse(bare).files).toEqual({ photo: files.photo })
  expect(
    JSON.parse(sceneText(read('{ "appState": 3 }'), drawn(scene, elements, { settings: { ...scene.settings, gridSize: 9 } }))),
  ).toMatchObject({
    appState: { gridSize: 9 },
    elements: [{ id: 'a' }],
  })
})

test('elements without an id keep one, which is saved when something is bound to them', () => {
  const raw = { type: 'rectangle', width: 4 }
  const scene = read(fileOf([raw, raw, box('a'), box('a')]))
  const [first = '', second, , again = ''] = ids(scene.elements)
  expect(second).toBe(`${first}-2`)
  expect(again).toMatch(/^el-/)
  expect(ids(read(scene.text).elements)).toEqual(ids(scene.elements))
  const arrow = box('arrow', { startBinding: { elementId: first } })
  const saved = read(sceneText(scene, drawn(scene, [...scene.elements, arrow])))
  // The second name is compared with itself, which leaves it open. Only its place counts.
  expect(ids(saved.elements)).toEqual([first, ids(saved.elements)[1], 'a', again, 'arrow'])
  // A generated id would also show up in `elements`. `ownIds` holds only ids that are written in
  // the file.
  expect(saved.ownIds).toContain(first)
})

test('an incomplete drawing does not count, and a later text reuses what has not changed', () => {
  expect(['{"elements": [', '[]', 'null', 'x'].map((text) => readScene(text, restore))).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ])
  const label = box('label', { containerId: 'b' })
  const before = read(fileOf([box('a'), box('b'), label]))
  const after = read(fileOf([box('new'), box('a'), box('b', { x: 5 }), label]), before)
  expect(ids(after.elements)).toEqual(['new', 'a', 'b', 'label'])
  // `includes` compares by identity. `a` is reused although the new box shifts its position in the
  // text, while `label` is restored again because its container `b` changed.
  expect(after.elements.map((element) => before.elements.includes(element))).toEqual([false, true, false, false])
})

const BASE = [box('a'), box('b'), box('c')]
const deleted = (id: string) => box(id, { isDeleted: true, version: 6 })
// The columns are the canvas's elements, the other writer's, the expected live elements with their
// `x`, the changed ids or their number, and the conflicts. When both move `a`, `x` stays 3 and
// counts as a conflict, but `y: 8` is taken over, so `a` is also changed.
test.each([
  ['the other writer moves one', BASE, [box('a', { x: 9 }), box('b'), box('c')], { a: 9, b: 1, c: 1 }, ['a'], 0],
  [
    'both move one',
    [box('a', { x: 3 }), box('b'), box('c')],
    [box('a', { x: 9, y: 8 }), box('b'), box('c')],
    { a: 3, b: 1, c: 1 },
    ['a'],
    1,
  ],
  ['the other writer deletes one', BASE, [box('a'), box('c')], { a: 1, c: 1 }, ['b'], 0],
  [
    'the other writer deletes what the person moved',
    [box('a'), box('b', { x: 3 }), box('c')],
    [box('a'), box('c')],
    { a: 1, b: 3, c: 1 },
    [],
    1,
  ],
  [
    'the person deletes what the other writer moved',
    [box('a'), deleted('b'), box('c')],
    [box('a'), box('b', { x: 9 }), box('c')],
    { a: 1, c: 1 },
    [],
    1,
  ],
  ['the person deletes one', [box('a'), deleted('b'), box('c')], BASE, { a: 1, c: 1 }, [], 0],
  [
    'both add some',
    [box('own'), ...BASE],
    [box('n1'), box('n2'), box('a'), box('n3'), box('n4'), box('b'), box('c')],
    { n1: 1, n2: 1, own: 1, a: 1, n3: 1, n4: 1, b: 1, c: 1 },
    ['n1', 'n2', 'n3', 'n4'],
    0,
  ],
  [
    'the other writer reorders',
    [box('a'), box('own'), box('b'), box('c')],
    [box('c'), box('a'), box('b')],
    { c: 1, a: 1, own: 1, b: 1 },
    4,
    0,
  ],
  ['both reorder', [box('b'), box('a'), box('c')], [box('c'), box('a'), box('b')], { b: 1, a: 1, c: 1 }, [], 0],
  ['what the canvas lacks altogether', [box('a'), box('b')], BASE, { a: 1, b: 1 }, [], 0],
] as [string, SceneElement[], SceneElement[], Record<string, number>, string[] | number, number][])(
  'merging: %s',
  (_, ours, theirs, places, changed, conflicts) => {
    const merged = mergeScene({ base: BASE, ours, theirs })
    const live = merged.elements.filter(({ isDeleted }) => !isDeleted)
    // Object entries keep the order in which these names were inserted, so this checks the
    // stacking order as well as `x`.
    expect(live.map(({ id, x }) => [id, x])).toEqual(Object.entries(places))
    // Reordering touches each element whose index changes: `a, own, b, c` becomes `c, a, own, b`,
    // which makes 4.
    expect(typeof changed === 'number' ? merged.changed.length : merged.changed).toEqual(changed)
    expect(merged.conflicts).toBe(conflicts)
    // Elements that the merge doesn't change are the canvas's own objects.
    expect(ours.filter((element) => !merged.changed.includes(element.id) && !merged.elements.includes(element))).toEqual([])
  },
)

test('a change is saved even if another one has the same version, and so is a deletion', () => {
  const base = read(fileOf([box('a'), box('b')]))
  const theirs = read(fileOf([box('a', { x: 9, version: 6 }), box('b', { x: 9, version: 6 })]), base)
  const ours = [box('a', { x: 3, version: 6, versionNonce: 8 }), deleted('b')]
  const merged = mergeScene({ base: base.elements, ours, theirs: theirs.elements })
  // Both sides have version 6 of `a`, so comparing versions alone would miss that 3 must replace
  // 9. The lengths of the lists must match too, which proves that `b` is gone.
  expect(JSON.parse(sceneText(theirs, drawn(theirs, merged.elements))).elements).toMatchObject([{ id: 'a', x: 3 }])
})
