import { expect, test } from 'vitest'
import { withAppFormulas } from './notebook-formulas.ts'
import { normalizeOutputs } from './outputs.ts'
import { applyCarriageReturns, parseAnsi, PLAIN_STYLE } from './parse-ansi.ts'
import { parseNotebook } from './parse-notebook.ts'

const ESC = '\u001b'

test('a notebook in the old format is read like the same one in the new format', () => {
  const png = 'iVBORw0K\nGgo='
  const now = {
    nbformat: 4,
    metadata: { language_info: { name: 'python' } },
    cells: [
      { cell_type: 'markdown', source: ['## Costs\n', 'of the tour'] },
      { cell_type: 'markdown', source: '### Coaches' },
      {
        cell_type: 'code',
        execution_count: 3,
        source: 'plot()',
        outputs: [
          { output_type: 'stream', name: 'stderr', text: ['late\n'] },
          { output_type: 'execute_result', execution_count: 3, data: { 'image/png': png, 'text/plain': '<Figure>' } },
          { output_type: 'execute_result', execution_count: 3, data: { 'application/json': { a: 1 } } },
          { output_type: 'error', ename: 'E', evalue: 'no', traceback: [`${ESC}[1;31mE${ESC}[0m: no`] },
        ],
      },
      'no cell',
    ],
  }
  const old = {
    nbformat: 3,
    worksheets: [
      {
        cells: [
          { cell_type: 'markdown', source: '## Costs\nof the tour' },
          { cell_type: 'heading', level: 3, source: 'Coaches' },
          {
            cell_type: 'code',
            input: ['plot()'],
            prompt_number: 3,
            outputs: [
              { output_type: 'stream', stream: 'stderr', text: 'late\n' },
              { output_type: 'pyout', prompt_number: 3, png, text: '<Figure>' },
              { output_type: 'pyout', prompt_number: 3, json: '{"a":1}' },
              { output_type: 'pyout', prompt_number: 3, json: '{"a":' },
              { output_type: 'pyerr', ename: 'E', evalue: 'no', traceback: [`${ESC}[1;31mE${ESC}[0m: no`] },
            ],
          },
        ],
      },
    ],
  }
  const read = parseNotebook(JSON.stringify(old))
  expect(read).toEqual(parseNotebook(JSON.stringify(now)))
  expect(read.cells[2]!.outputs.map(({ type }) => type)).toEqual(['text', 'image', 'json', 'error'])
})

test('cells with the same name stay separate, and a new notebook has no cells', () => {
  const cells = [1, 2].map(() => ({ cell_type: 'code', id: 'a', source: '' }))
  expect(parseNotebook(JSON.stringify({ cells })).cells.map(({ id }) => id)).toEqual(['0-a', '1-a'])
  expect(parseNotebook('{"cells":[]}')).toEqual({ cells: [], language: 'python' })
  expect(() => parseNotebook('[]')).toThrow('Notebook is not a JSON object')
  expect(() => parseNotebook('{}')).toThrow('Notebook has no cells')
})

test('pasted pictures replace their names, and cannot name others', () => {
  const attachments = {
    'a.png': { 'image/PNG': ['QU\n', 'E='] },
    'a.png.png': { 'image/png': 'QkI=' },
    'ü b': { 'image/gif': 'Q0M=' },
    bomb: { 'image/png': 'attachment:a.png attachment:a.png' },
  }
  const source = '![](attachment:a.png) ![](attachment:a.png.png) ![](attachment:%C3%BC%20b) ![](attachment:bomb)'
  const [cell] = parseNotebook(JSON.stringify({ cells: [{ cell_type: 'markdown', attachments, source }] })).cells
  expect(cell!.source).toBe(
    '![](data:image/png;base64,QUE=) ![](data:image/png;base64,QkI=) ![](data:image/gif;base64,Q0M=) ![](attachment:bomb)',
  )
})

test('a terminal’s colours are shown, and cursor movements leave no trace', () => {
  const red = { bold: true, color: 'var(--destructive-ink)' }
  expect(parseAnsi(`${ESC}[1;31mbad${ESC}[0m good\n${ESC}[2K${ESC}[38;5;196mplain ${ESC}x\n`)).toEqual([
    [
      { style: red, text: 'bad' },
      { style: PLAIN_STYLE, text: ' good' },
    ],
    [{ style: PLAIN_STYLE, text: `plain ${ESC}x` }],
  ])
  expect(parseAnsi('')).toEqual([[]])
  expect(parseAnsi(`a${ESC}[3`)).toEqual([[{ style: PLAIN_STYLE, text: 'a' }]])
})

test.each([
  ['10%\r50%\r100%\ndone\r\n', '100%\ndone\n'],
  ['Loading…\rOK', 'OKading…'],
  [`Loading…\r${ESC}[2KOK`, `OK`],
  [`Loading…\rOK${ESC}[K`, `OK${ESC}[K`],
  [`${ESC}[31mLoading…\rOK`, `OK${ESC}[0m${ESC}[31mading…`],
])('of %j, the latest text is shown: %j', (written, shown) => {
  expect(applyCarriageReturns(written)).toBe(shown)
})

test.each<[string, Record<string, unknown>, string?]>([
  ['a table before its plain text', { 'text/html': '<table><tr><td>1</table>', 'text/plain': '1' }, 'html'],
  [
    'the picture of a chart that a script would draw',
    { 'text/html': '<div><script>draw("<b>")</script></div>', 'image/png': 'QQ==' },
    'image',
  ],
  ['a formula as written', { 'text/latex': '$\\frac{1}{2}$', 'image/png': 'QQ==', 'text/plain': '1/2' }, 'markdown'],
  ['no LaTeX for a printer', { 'text/latex': '\\begin{tabular}{l}1\\end{tabular}', 'text/plain': '1' }, 'text'],
  ['the words of a widget', { 'application/vnd.jupyter.widget-view+json': {}, 'text/plain': 'IntSlider(value=3)' }, 'text'],
  ['nothing of what only runs', { 'application/javascript': 'alert(1)', 'text/html': ' ' }],
])('an output shows %s', (_name, data, shown) => {
  const [output] = normalizeOutputs([{ output_type: 'display_data', data }])
  expect(output?.type).toBe(shown)
})

test('pieces of one stream become one text, and hours of output are shortened', () => {
  const stream = (text: string, name = 'stdout') => ({ output_type: 'stream', name, text })
  const outputs = normalizeOutputs([
    stream('1'),
    stream('0%\r'),
    stream('90%'),
    stream('!', 'stderr'),
    stream(' \n'),
    stream('x'.repeat(200_000)),
  ])
  expect(outputs.map((output) => output.type === 'text' && [output.stream, output.lines[0]![0]!.text.length, output.isCut])).toEqual([
    ['stdout', 3, undefined],
    ['stderr', 1, undefined],
    ['stdout', 1, true],
  ])
})

test.each([
  ['a $x$ b', 'a $$x$$ b'],
  ['from $5 to $10', 'from $5 to $10'],
  ['\\$5, `$x$` and $y$', '\\$5, `$x$` and $$y$$'],
  ['```\n$x$ ``` $y$\n```\n$z$', '```\n$x$ ``` $y$\n```\n$$z$$'],
  ['So $$x$$ is', 'So $$x$$ is'],
  ['- $$x\n  +y$$', '- $$\n  x\n  +y\n  $$'],
  ['\\begin{align}\na\n\\end{align}', '$$\n\\begin{align}\na\n\\end{align}\n$$'],
  ['\\\\(x\\\\)', '$$x$$'],
  ['a $b\n\nc$ d', 'a $b\n\nc$ d'],
])('%j is written for the app’s Markdown as %j', (source, written) => {
  expect(withAppFormulas(source)).toBe(written)
})
