import './quick-lists.ts'

/** How deeply lists and quotes may nest. Deeper ones wouldn't fit on a page, and parsers recurse for each level. */
const MAX_NESTED_BLOCKS = 16
/** The furthest indent at which the mark of such a deep list can begin. */
const MAX_INDENT = 100
/**
 * The most marks that are parsed in one run of lines. Parsers match each mark against all others, which takes seconds for tens of
 * thousands.
 */
const MAX_MARKS = 1000
/** The longest text of a link. */
const MAX_LABEL = 2000

const MARKS = '*_[]`~<&$\\!>+-.)'
/** Characters that never occur in text. Each stands in for one mark, so that all positions in the text stay the same. */
const FIRST_STAND_IN = 0xfdd0
const STAND_INS = /[\uFDD0-\uFDEF]/g
const standInFor = (mark: string) => String.fromCharCode(FIRST_STAND_IN + MARKS.indexOf(mark))

const DEEP_LINE = new RegExp(
  String.raw`^(?:[ \t]*(?:>|[-*+](?=[ \t])|\d{1,9}[.)](?=[ \t]))){${MAX_NESTED_BLOCKS + 1}}|^[ \t]{${MAX_INDENT}}`,
  'm',
)
const BLOCK_MARK = /[ \t]*(?:(>)|([-*+])(?=[ \t]|$)|\d{1,9}([.)])(?=[ \t]|$))/y
const MAX_RULE = 500
const RULE = /^[ \t>]*([-*_])(?:[ \t]*\1)*[ \t]*$/
/** Escaped characters aren't marks. Parsing them only takes time in proportion to their number, so a paragraph may have many more. */
const MAX_ESCAPED = 5000
const INLINE_MARK = /(?:\\[!-/:-@[-`{-~])+|[*_[\]`~<&$\\!]/g
const INLINE_SIGN = /[*_[\]`~<&$\\!]/g

/**
 * Makes Markdown safe for any parser without changing its length. Marks that nest deeper or stand closer together than any real writing are
 * replaced by meaningless characters. `withMarks` puts them back into the parsed text, as plain text.
 */
export function boundMarkup(text: string): string {
  const isDeep = DEEP_LINE.test(text)
  const isDense = text.length > MAX_MARKS && ((text.length > MAX_LABEL && text.includes('[')) || countMarks(text) > MAX_MARKS)
  if (!isDeep && !isDense) return text
  const lines = text.split('\n')
  const shallow = isDeep ? lines.map(boundNesting) : lines
  return (isDense ? boundDensity(shallow) : shallow).join('\n')
}

const countMarks = (text: string) => text.match(INLINE_MARK)?.length ?? 0

/** Makes parsers read the marks at some places as text. */
export const withPlainMarks = (text: string, places: readonly number[]): string =>
  places.map((at, index) => text.slice(index ? places[index - 1] + 1 : 0, at) + standInFor(text[at])).join('') +
  text.slice(places.length ? places[places.length - 1] + 1 : 0)

export const withMarks = (text: string): string =>
  text.replace(STAND_INS, (standIn) => MARKS[standIn.charCodeAt(0) - FIRST_STAND_IN] ?? standIn)

/** Parses a text with `boundMarkup` applied, then restores the marks in every text of the resulting tree. */
export function readBounded<Tree extends object>(text: string, read: (text: string) => Tree): Tree {
  const bounded = boundMarkup(text)
  const tree = read(bounded)
  if (bounded.search(STAND_INS) < 0) return tree
  const waiting: object[] = [tree]
  for (let node = waiting.pop(); node; node = waiting.pop())
    for (const [key, value] of Object.entries(node) as [string, unknown][]) {
      if (typeof value === 'string') Object.assign(node, { [key]: withMarks(value) })
      else if (key === 'children') for (const child of value as object[]) waiting.push(child)
    }
  return tree
}

function boundNesting(line: string): string {
  if (!DEEP_LINE.test(line) || (line.length < MAX_RULE && RULE.test(line))) return line
  let depth = 0
  let bounded = ''
  BLOCK_MARK.lastIndex = 0
  for (let found = BLOCK_MARK.exec(line); found; found = BLOCK_MARK.exec(line)) {
    const mark = found[1] ?? found[2] ?? found[3]
    const isWithin = ++depth <= MAX_NESTED_BLOCKS && BLOCK_MARK.lastIndex <= MAX_INDENT
    bounded += isWithin ? found[0] : found[0].slice(0, -1) + standInFor(mark)
  }
  return bounded + line.slice(bounded.length)
}

/** A line that opens or closes a block of several lines. Its marks are always kept. */
const FENCE = /^[ \t>]*(?:[-*+][ \t]+|\d{1,9}[.)][ \t]+)*(?:`{3,}|~{3,}|\$\$[ \t]*$)/
const MARKUP = /^[ \t>]*<\/?(?:blockquote|center|dd|details|div|dl|dt|h[1-6]|li|ol|p|summary|table|tbody|td|tfoot|th|thead|tr|ul)[\s/>]/i
const BEGINS_BLOCK = /^[ \t>]*(?:[-*+][ \t]|\d{1,9}[.)][ \t]|#{1,6}[ \t]|$)/
const TABLE_DIVIDER = /^[ \t>]*[|:-][|: \t-]*$/

/** Bounds each run of lines that may form one paragraph separately. */
function boundDensity(lines: string[]): string[] {
  const runs: string[][] = []
  let kind: 'table' | 'markup' | undefined
  for (const line of lines) {
    const isFence = FENCE.test(line)
    const begins = isFence || BEGINS_BLOCK.test(line)
    if (begins) kind = undefined
    else if (TABLE_DIVIDER.test(line)) kind = 'table'
    else if (MARKUP.test(line)) kind = 'markup'
    const run = runs.at(-1)
    if (begins || kind || !run) runs.push([line])
    else run.push(line)
    if (isFence && line.length <= MAX_MARKS) runs.push([])
  }
  return runs.flatMap((run) => (run.length ? boundRun(run.join('\n')) : []))
}

function boundRun(run: string): string {
  if (run.length <= MAX_MARKS) return run
  let marks = 0
  let escaped = 0
  const open = run.length > MAX_LABEL ? openBrackets(run) : undefined
  return run.replace(INLINE_MARK, (found, at: number) => {
    if (found.length === 1) return ++marks > MAX_MARKS || open?.has(at) ? standInFor(found) : found
    escaped += found.length / 2
    return escaped > MAX_ESCAPED ? found.replace(INLINE_SIGN, standInFor) : found
  })
}

/** Finds brackets that never close, or only far away. For each of them, a parser would search all the text that follows. */
function openBrackets(run: string): Set<number> {
  const open: number[] = []
  const wide: number[] = []
  for (const { 0: bracket, index } of run.matchAll(/(?:\\.)+|[[\]]/gs)) {
    if (bracket === '[') open.push(index)
    else if (bracket !== ']') continue
    else if (index - (open.at(-1) ?? index) > MAX_LABEL) wide.push(open.pop()!)
    else open.pop()
  }
  return new Set([...wide, ...open.filter((at) => run.length - at > MAX_LABEL)])
}
