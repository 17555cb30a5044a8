import { expect, test, vi } from 'vitest'
import { describeViewerError, PdfOpenError, viewerErrorReport } from '../states/viewer-errors.ts'
import { readFileText } from '../text/use-file-text.tsx'
import { richViewName } from './rich-view-name.ts'
import { fileLooksLikeText } from './use-file-type.ts'

test.each<[string, number[], boolean]>([
  ['words', Array.from(Buffer.from('Grüße aus Köln\n')), true],
  ['nothing', [], true],
  ['UTF-16 with its mark', [0xff, 0xfe, 0x41, 0], true],
  ['zeros', [1, 0, 0, 0], false],
  ['controls', Array.from({ length: 50 }, () => 3), false],
])('a file of %s reads as text: %4$s', async (_name, bytes, is) => {
  const url = `data:application/octet-stream;base64,${Buffer.from(bytes).toString('base64')}`
  expect(await fileLooksLikeText({ url })).toBe(is)
})

test.each([
  ['image', 'a.SVG', 'image'],
  ['image', 'a.png', undefined],
  ['html', 'a.html', undefined],
  ['notebook', 'a.ipynb', 'notebook'],
  ['code', 'a.ts', undefined],
] as const)('the source of a %s named %s leads back to its %s', (fileType, filename, name) => {
  expect(richViewName({ fileType, filename, hasPage: false })).toBe(name)
})

test('a PDF that explains its own failure is not reported', () => {
  const open = (reason: string) => new PdfOpenError({ code: 4, details: '', reason })
  expect([open('password'), open('other'), new Error('x')].map(viewerErrorReport)).toEqual([undefined, { pdfErrorCode: 4 }, {}])
  expect([describeViewerError(open('password')), describeViewerError()]).toEqual([
    'This PDF is password protected',
    'Preview unavailable in Tesselwick',
  ])
})

test('only the beginning of an endless text is read, in complete characters', async () => {
  const bytes = new TextEncoder().encode('€')
  let at = 0
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(bytes.slice(at % 3, (at++ % 3) + 1)) })
  vi.stubGlobal('fetch', async () => new Response(endless))
  expect(await readFileText({ mostChars: 10, url: 'app:log' })).toBe('€'.repeat(13))
  vi.unstubAllGlobals()
})
