import { expect, test } from 'vitest'
import { contextMenuRows, type ContextMenuParameters } from './context-menu.ts'

const EDITING = ['Undo', 'Redo', 'Cut', 'Copy', 'Paste', 'Select All']
const image = { linkURL: 'https://a.test/', mediaType: 'image', srcURL: 'https://a.test/i.png' }

test.each<[string, Partial<ContextMenuParameters>, boolean, string[]]>([
  ['plain text', {}, false, []],
  ['selected text', { selectionText: 'a' }, false, ['Copy', 'Select All']],
  ['what a document has selected by itself', { canCopy: true }, false, ['Copy']],
  ['a field', { isEditable: true }, false, EDITING],
  ['an image that is a link', image, false, ['Open Link', 'Open Link in New Tab', 'Copy Link', 'Save Image As…', 'Copy Image']],
  ['a link that is a script', { linkURL: 'javascript:alert(1)' }, false, ['Open Link', 'Open Link in New Tab']],
  ['a video, for a developer', { mediaType: 'video', srcURL: 'blob:1' }, true, ['Save Video As…', '-', 'Inspect Element']],
])('a right-click on %s offers the possible actions', (_where, given, isDeveloperMode, expected) => {
  const parameters = { linkURL: '', mediaType: 'none', srcURL: '', isEditable: false, selectionText: '', ...given }
  const rows = contextMenuRows(parameters, { opensLinks: true, isDeveloperMode })
  expect(rows.map((row) => (row.type === 'separator' ? '-' : row.label))).toEqual(expected)
})
