/*
 * Checks which kind and label a file gets from its name and media type, and which viewer the
 * gallery picks for it.
 */
import { expect, test } from 'vitest'
import { getFileKindLabel, getFileType, viewerKindForFile } from './file-kinds.ts'

// The rows cover the order of the rules. An unknown extension leaves the decision to the media
// type, “constructor” must not find an inherited object property, and “settings.toml” is code by
// type but has a label of its own.
test.each<[string, string | undefined, string, string]>([
  ['Page.HTML', undefined, 'html', 'HTML'],
  ['unnamed', undefined, 'unknown', 'File'],
  ['unnamed', 'text/plain', 'text', 'Text file'],
  ['server.log', undefined, 'text', 'Text file'],
  ['script.py', undefined, 'code', 'Code'],
  ['a.weird', 'video/mp4', 'video', 'Video'],
  ['a.weird', 'application/pdf', 'pdf', 'PDF'],
  ['/x/Makefile', undefined, 'code', 'Code'],
  ['notes.md', undefined, 'markdown', 'Markdown'],
  ['a.constructor', undefined, 'unknown', 'File'],
  ['settings.toml', undefined, 'code', 'Configuration file'],
  ['slides.key', undefined, 'iwork', 'iWork document'],
  ['dots.', undefined, 'unknown', 'File'],
])('%s (%s) is %s, called "%s"', (filename, mimeType, type, label) => {
  // Leaves the property out when there is no media type, rather than setting it to `undefined`.
  const file = { filename, ...(mimeType && { mimeType }) }
  expect([getFileType(file), getFileKindLabel(file)]).toEqual([type, label])
})

// “a.tiff” gets a viewer only when its media type says that it is an image.
test.each([
  [{ path: 'a.tiff' }, null],
  [{ path: 'a.tiff', contentType: 'image/tiff' }, 'image'],
  [{ path: 'x/Plan.PPTX' }, 'pptx'],
])('the stage shows %o as %s', (file, kind) => {
  expect(viewerKindForFile(file)).toBe(kind)
})
