/*
 * Checks which icon and colour a file name leads to, and what decides when the name says nothing.
 */
import { expect, test } from 'vitest'
import { resolveEntryIcon, resolveFileTypeIcon } from './file-type-icons.ts'

// Paths of both styles and capitals must not matter. “constructor” and “__proto__” must end at the
// plain file icon, not at something that every object inherits.
test.each([
  ['Report.PDF', 'pdf', 'red'],
  ['/home/me/notes.v2.md', 'markdown', 'blue'],
  ['C:\\tmp\\budget.xlsx', 'table', 'green'],
  ['README', 'text', 'blue'],
  ['readme.html', 'html', 'teal'],
  ['Dockerfile', 'docker', 'teal'],
  ['Makefile', 'bash', 'teal'],
  ['package-lock.json', 'json', 'teal'],
  ['yarn.lock', 'text', 'blue'],
  ['app.tsx', 'code', 'teal'],
  ['photo.heic', 'image', 'purple'],
  ['archive.tar.zst', 'zip', 'yellow'],
  ['Inter.woff2', 'font', undefined],
  ['constructor', 'file', undefined],
  ['a.__proto__', 'file', undefined],
  ['Minutes', 'file', undefined],
])('%s has the icon %s', (name, family, token) => {
  // The plain file and the font have no colour, so their icons must lack a `token` with a value.
  expect(resolveFileTypeIcon(name)).toEqual({ name: `fs-icon-${family}`, ...(token && { token }) })
})

// “Minutes.pdf” stays a PDF although its media type says plain text, because the name is asked
// first.
test('if the name does not determine the icon, a fallback or the media type does', () => {
  expect(resolveFileTypeIcon('Minutes', 'DOCX').name).toBe('fs-icon-document')
  expect(resolveEntryIcon('Minutes', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet').name).toBe('fs-icon-table')
  expect(resolveEntryIcon('Minutes.pdf', 'text/plain').name).toBe('fs-icon-pdf')
  expect(resolveEntryIcon('Minutes', 'application/octet-stream').name).toBe('fs-icon-file')
})
