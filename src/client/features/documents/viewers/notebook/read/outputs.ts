/*
 * Turns the raw outputs of a code cell into the few forms that the viewer can draw. Streams are
 * first joined with their neighbours and only then parsed as terminal text, because a line can be
 * spread over several pieces. Any other output except an error is a bundle of alternative forms,
 * of which the first usable one in order of preference is taken. Outputs that can't be read or
 * show nothing are dropped without an error.
 */
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { joinLines, arrayOrEmpty, readCount, stringOrEmpty, type JsonObject } from './json-values.ts'
import { applyCarriageReturns, parseAnsi, type AnsiLine } from './parse-ansi.ts'
import { showsAnything } from './unseen-markup.ts'

type Result = { executionCount: number | null }
/** `isCut` says that the output was too long and this is only its beginning. */
type Cut = { isCut?: boolean }
export type NotebookOutput =
  | ({ type: 'error'; ename: string; evalue: string; traceback: readonly AnsiLine[] } & Cut)
  | ({ type: 'html'; html: string } & Result & Cut)
  | ({ type: 'image'; src: string; alt: string } & Result)
  | ({ type: 'json'; json: string } & Result & Cut)
  | ({ type: 'markdown'; markdown: string } & Result & Cut)
  | ({ type: 'text'; lines: readonly AnsiLine[]; stream?: 'stdout' | 'stderr' } & Result & Cut)

/**
 * Exists only between reading and merging, and becomes a `text` output afterwards. `text` stays
 * writable because `mergeStreams` appends to it.
 */
type Stream = { type: 'stream'; stream: 'stdout' | 'stderr'; text: string }

/** A program can print for hours, and drawing all of it at once would freeze the window for seconds. */
const MAX_TEXT_CHARS = 100_000
/**
 * Counts the markup, tags included, and not just the words that it shows.
 */
const MAX_HTML_CHARS = 1_000_000

/**
 * `isCut` is left out, not set to false, when the text fits. A text of exactly `most` characters
 * still fits.
 */
const cut = (text: string, most: number) => ({ text: text.slice(0, most), ...(text.length > most && { isCut: true }) })

/**
 * Carriage returns are resolved before the limit applies, so a progress bar that rewrote its line
 * a thousand times counts only with what remains of it.
 */
function terminalLines(text: string): { lines: AnsiLine[] } & Cut {
  const { isCut, text: kept } = cut(applyCarriageReturns(text), MAX_TEXT_CHARS)
  return { lines: parseAnsi(kept), ...(isCut && { isCut }) }
}
const isBlank = (lines: readonly AnsiLine[]) => lines.every((line) => line.every(({ text }) => !text.trim()))

/** Reads the outputs of a code cell, in order. */
export const normalizeOutputs = (value: unknown): NotebookOutput[] =>
  mergeStreams(arrayOrEmpty(value).flatMap((output) => normalizeOutput(output) ?? [])).flatMap((output): NotebookOutput | [] => {
    if (output.type !== 'stream') return output
    const read = terminalLines(output.text)
    return isBlank(read.lines) ? [] : { type: 'text', executionCount: null, stream: output.stream, ...read }
  })

function normalizeOutput(value: unknown): NotebookOutput | Stream | undefined {
  if (!isRecord(value)) return undefined
  switch (value.output_type) {
    case 'stream':
      // An unknown or missing name counts as `stdout`.
      return { type: 'stream', stream: (value.name ?? value.stream) === 'stderr' ? 'stderr' : 'stdout', text: joinLines(value.text) }
    case 'error':
    case 'pyerr':
      return normalizeError(value)
    default:
      // Types that aren't named above are tried as bundles too, and come to nothing if they hold
      // no known form.
      return normalizeMimeBundle(readMimeBundle(value), readCount(value.execution_count ?? value.prompt_number))
  }
}

/** Joins the pieces of a stream: a program writes a line in many of them. */
function mergeStreams(outputs: readonly (NotebookOutput | Stream)[]): (NotebookOutput | Stream)[] {
  const merged: (NotebookOutput | Stream)[] = []
  for (const output of outputs) {
    const last = merged.at(-1)
    // Only neighbours are joined, so stdout, stderr, stdout stays three outputs in their order.
    // Joining `50%\r` and `100%\n` gives one line, of which `100%` remains; parsed apart, both
    // would show. The change in place touches an object that `normalizeOutput` made, not the
    // notebook's own data.
    if (output.type === 'stream' && last?.type === 'stream' && last.stream === output.stream) last.text += output.text
    else merged.push(output)
  }
  return merged
}

function normalizeError(output: JsonObject): NotebookOutput {
  const [ename, evalue] = [stringOrEmpty(output.ename), stringOrEmpty(output.evalue)]
  const frames = arrayOrEmpty(output.traceback).filter((frame) => typeof frame === 'string')
  // Without a traceback the name and message stand in, such as `ValueError: bad`, or the name
  // alone if there is no message.
  const { isCut, lines } = terminalLines(frames.length ? frames.join('\n') : evalue ? `${ename}: ${evalue}` : ename)
  return { type: 'error', ename, evalue, traceback: lines, ...(isCut && { isCut }) }
}

type MimeBundle = ReadonlyMap<string, unknown>

/** Before nbformat 4, each form of an output had a key of its own. */
const LEGACY_MIME_KEYS: Readonly<Record<string, string>> = {
  html: 'text/html',
  jpeg: 'image/jpeg',
  json: 'application/json',
  latex: 'text/latex',
  png: 'image/png',
  svg: 'image/svg+xml',
  text: 'text/plain',
}

function readMimeBundle(output: JsonObject): MimeBundle {
  // Once there is a `data` object, the older keys beside it are ignored.
  if (isRecord(output.data)) return new Map(Object.entries(output.data))
  return new Map(
    Object.entries(LEGACY_MIME_KEYS).flatMap(([key, mimeType]): [string, unknown][] => {
      if (!Object.hasOwn(output, key)) return []
      // The older format's JSON is read as text and has to be parsed here, while `data` already
      // holds it as a value.
      const value = key === 'json' ? jsonOf(joinLines(output[key])) : output[key]
      return value === undefined ? [] : [[mimeType, value]]
    }),
  )
}

const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
/** The richest form that can be drawn comes first, as in Jupyter. */
const PREFERRED_TYPES = ['text/html', 'text/markdown', 'image/svg+xml', 'text/latex', ...PICTURE_TYPES, 'application/json', 'text/plain']

/** Picks the richest form of an output that shows anything. */
function normalizeMimeBundle(bundle: MimeBundle, executionCount: number | null): NotebookOutput | undefined {
  for (const mimeType of PREFERRED_TYPES) {
    const output = bundle.has(mimeType) ? buildOutput(bundle, mimeType, executionCount) : undefined
    // HTML that shows nothing gives way to a later form, often `text/plain`, so the output doesn't
    // turn into an empty space.
    if (output && (output.type !== 'html' || showsAnything(output.html))) return output
  }
  return undefined
}

/** Reads one form of an output. Returns undefined if it is empty. */
function buildOutput(bundle: MimeBundle, mimeType: string, executionCount: number | null): NotebookOutput | undefined {
  const value = bundle.get(mimeType)
  if (mimeType === 'application/json') {
    // Only null and a missing value count as empty: `0`, `false` and an empty list are results
    // worth showing.
    if (value === undefined || value === null) return undefined
    const { isCut, text } = cut(formatJson(value), MAX_TEXT_CHARS)
    return { type: 'json', json: text, executionCount, ...(isCut && { isCut }) }
  }
  const whole = joinLines(value)
  const alt = joinLines(bundle.get('text/plain')).trim() || 'Notebook output image'
  if (PICTURE_TYPES.includes(mimeType)) {
    // Base64 may be broken into lines, and the breaks don't belong in the address.
    const data = whole.replace(/\s+/g, '')
    return data ? { type: 'image', alt, executionCount, src: `data:${mimeType};base64,${data}` } : undefined
  }
  if (!whole.trim()) return undefined
  if (mimeType === 'image/svg+xml') return { type: 'image', alt, executionCount, src: svgAddress(whole) }
  if (mimeType === 'text/html') {
    const { isCut, text } = cut(whole, MAX_HTML_CHARS)
    return { type: 'html', executionCount, html: text, ...(isCut && { isCut }) }
  }
  // `$x$` passes as a formula and is drawn as Markdown. `\begin{tabular}` doesn't, and reaches the
  // next check.
  if (mimeType === 'text/markdown' || (mimeType === 'text/latex' && FORMULA.test(whole))) {
    const { isCut, text } = cut(whole, MAX_TEXT_CHARS)
    return { type: 'markdown', executionCount, markdown: text, ...(isCut && { isCut }) }
  }
  // Returning nothing lets the loop in `normalizeMimeBundle` go on to the plain text. LaTeX
  // without such a companion is shown as its source below.
  if (mimeType === 'text/latex' && bundle.has('text/plain')) return undefined
  const read = terminalLines(whole)
  return isBlank(read.lines) ? undefined : { type: 'text', executionCount, ...read }
}

/** Other LaTeX is meant for print, such as tables and whole documents. */
const FORMULA = /^\s*(?:\$|\\[([]|\\begin\{(?:align|aligned|equation|gather|multline)\*?\})/

const formatJson = (value: unknown): string => JSON.stringify(value, null, 2)

/**
 * `encodeURIComponent` throws on half of a surrogate pair, so `toWellFormed` replaces such halves
 * first. The encoding also covers `#`, which would otherwise end the picture's data.
 */
export const svgAddress = (markup: string): string => `data:image/svg+xml;charset=utf-8,${encodeURIComponent(markup.toWellFormed())}`
