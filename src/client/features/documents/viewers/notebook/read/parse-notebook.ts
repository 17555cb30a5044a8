import { isRecord } from '@tesselwick/shared/is-record.ts'
import { joinLines, arrayOrEmpty, readCount, stringOrEmpty, type JsonObject } from './json-values.ts'
import { normalizeOutputs, type NotebookOutput } from './outputs.ts'

export type NotebookCell = {
  /** The cell's position and its own id: some notebooks give two cells the same id. */
  id: string
  type: 'markdown' | 'code' | 'raw'
  source: string
  executionCount: number | null
  outputs: readonly NotebookOutput[]
}
export type Notebook = { cells: readonly NotebookCell[]; /** The programming language of the code cells. */ language: string }

/** Parses a notebook of format 3 or later. Throws if the text isn't a notebook, and skips what it can't read inside one. */
export function parseNotebook(text: string): Notebook {
  const root: unknown = JSON.parse(text)
  if (!isRecord(root)) throw new Error('Notebook is not a JSON object')
  return { cells: collectCells(root).flatMap((cell, index) => normalizeCell(cell, index) ?? []), language: readLanguage(root) }
}

/** An empty list is a new notebook, not a broken one. */
function collectCells({ cells, worksheets }: JsonObject): readonly unknown[] {
  if (Array.isArray(cells)) return cells
  if (!Array.isArray(worksheets)) throw new Error('Notebook has no cells')
  return worksheets.flatMap((sheet) => (isRecord(sheet) ? arrayOrEmpty(sheet.cells) : []))
}

function readLanguage({ metadata }: JsonObject): string {
  const { kernelspec, language_info: info } = isRecord(metadata) ? metadata : {}
  return stringOrEmpty(isRecord(info) && info.name) || stringOrEmpty(isRecord(kernelspec) && kernelspec.language) || 'python'
}

function normalizeCell(value: unknown, index: number): NotebookCell | undefined {
  if (!isRecord(value)) return undefined
  const type = readCellType(value.cell_type)
  const source = joinLines(value.source ?? value.input)
  const name = stringOrEmpty(value.id)
  return {
    id: name ? `${index}-${name}` : `cell-${index}`,
    type,
    source: type === 'markdown' ? withHeadingLevel(applyAttachments(source, value.attachments), value) : source,
    executionCount: readCount(value.execution_count ?? value.prompt_number),
    outputs: type === 'code' ? normalizeOutputs(value.outputs) : [],
  }
}

const readCellType = (value: unknown): NotebookCell['type'] =>
  value === 'code' ? 'code' : value === 'markdown' || value === 'heading' ? 'markdown' : 'raw'

/** Before nbformat 4, headings were cells of their own type, without the `#` marks. */
const withHeadingLevel = (source: string, { cell_type: type, level }: JsonObject): string =>
  type === 'heading' ? `${'#'.repeat(Math.min(Math.max(readCount(level) ?? 1, 1), 6))} ${source.replace(/\s*\n\s*/g, ' ')}` : source

/** Replaces the names of pictures that were pasted into a text with the pictures themselves. */
function applyAttachments(source: string, attachments: unknown): string {
  if (!isRecord(attachments)) return source
  return Object.keys(attachments)
    .sort((one, other) => other.length - one.length)
    .reduce((text, name) => {
      const bundle = attachments[name]
      const picture = isRecord(bundle) ? Object.entries(bundle).find(([mimeType]) => /^image\/[\w.+-]+$/i.test(mimeType)) : undefined
      const data = joinLines(picture?.[1]).replace(/\s+/g, '')
      // Accept only base64: other text could name further attachments, which would be replaced in turn.
      if (!picture || !/^[\w+/=-]+$/.test(data)) return text
      const address = `data:${picture[0].toLowerCase()};base64,${data}`
      return [name, encodeURIComponent(name.toWellFormed())].reduce(
        (all, written) => all.replaceAll(`attachment:${written}`, () => address),
        text,
      )
    }, source)
}
