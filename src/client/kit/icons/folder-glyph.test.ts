/*
 * Checks that folder glyph URLs are stable and distinct, and which paths get a glyph of their own.
 * Expected URLs come from the glyph functions themselves, so the drawings can change without
 * breaking a test.
 */
import { expect, test } from 'vitest'
import { folderGlyphUrl, isKeyFolderGlyphUrl, keyFolderGlyphUrl, outputFolderGlyphUrl, tesselwickFolderGlyphUrl } from './folder-glyph.tsx'

test('an icon is created once for each system and style', () => {
  expect(folderGlyphUrl('mac')).toBe(folderGlyphUrl('mac'))
  // A set drops equal URLs, so a size of 4 means that no two of these glyphs are the same.
  expect(new Set([folderGlyphUrl('mac'), folderGlyphUrl('windows'), folderGlyphUrl('linux'), outputFolderGlyphUrl('linux')]).size).toBe(4)
  expect(
    [keyFolderGlyphUrl('Skills', 'mac'), folderGlyphUrl('mac'), outputFolderGlyphUrl('mac'), undefined].map(isKeyFolderGlyphUrl),
  ).toEqual([true, false, false, false])
})

const places = { outputFolder: '/home/me/Out', workspace: '/home/me/Desk' }
// The second column overrides `places`. An explicit `undefined` removes the workspace, which key
// folders need and the output folder doesn't.
test.each([
  ['/home/me/Out', {}, outputFolderGlyphUrl('linux')],
  ['/home/me/Out', { workspace: undefined }, outputFolderGlyphUrl('linux')],
  ['/home/me/Desk/Memory', {}, keyFolderGlyphUrl('Memory', 'linux')],
  ['/home/me/Desk/Memory', { workspace: undefined }, undefined],
  ['/home/me/Desk/memory', {}, undefined],
  ['/home/me/Desk/Memory/Memory', {}, undefined],
  ['/home/me/Desk/.tesselwick', {}, undefined],
  ['/home/me/Desk', {}, undefined],
])('%s has its own icon', (path, changed, glyph) => {
  expect(tesselwickFolderGlyphUrl(path, { ...places, ...changed }, 'linux')).toBe(glyph)
})

// The same path gives `undefined` for Linux in the table above.
test('a key folder in another case has its icon if the disk ignores case', () => {
  expect(tesselwickFolderGlyphUrl('/home/me/Desk/memory', places, 'mac')).toBe(keyFolderGlyphUrl('Memory', 'mac'))
})
