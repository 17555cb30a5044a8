import type { ChangeSet, Text } from '@codemirror/state'
import type { TextEdit } from '../text-edits.ts'

/** The parts of a file's text that aren't visible on screen. */
export type TextForm = {
  bom: boolean
  lineBreak: LineBreak
}
type LineBreak = '\n' | '\r\n'
/** A file's text without its byte order mark. The document on screen splits it into lines only at `lineBreak`. */
export type FormedText = TextForm & { body: string }

const BOM = '\uFEFF'

/**
 * The line break is the most common one in the text. So a program that adds a single line with another one doesn't convert the whole file.
 */
export function textForm(text: string): FormedText {
  const bom = text.startsWith(BOM)
  const body = bom ? text.slice(1) : text
  return { bom, body, lineBreak: breaksLikeWindows(body) ? '\r\n' : '\n' }
}

export const fileText = ({ body, bom }: FormedText): string => (bom ? BOM + body : body)

/** Converts changes of the document to edits of the file's text. */
export function fileEdits({ bom, lineBreak }: TextForm, doc: Text, changes: ChangeSet): TextEdit[] {
  const extra = lineBreak.length - 1
  const placeOf = (offset: number) => Number(bom) + offset + (extra && extra * (doc.lineAt(offset).number - 1))
  const edits: TextEdit[] = []
  changes.iterChanges((from, to, _newFrom, _newTo, inserted) => {
    edits.push({ from: placeOf(from), to: placeOf(to), insert: inserted.sliceString(0, inserted.length, lineBreak) })
  })
  return edits
}

/** Returns a text with the same line break everywhere. */
export const inLineBreak = (body: string, lineBreak: LineBreak): string => body.replace(/\r?\n/g, lineBreak)

function breaksLikeWindows(body: string): boolean {
  let balance = 0
  for (let at = body.indexOf('\n'); at >= 0; at = body.indexOf('\n', at + 1)) balance += body[at - 1] === '\r' ? 1 : -1
  return balance > 0
}
