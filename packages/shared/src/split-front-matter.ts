/** A file's text, split at its front matter. `fm` and `body` together are exactly the whole text. */
type FrontMatterSplit =
  | {
      ok: true
      /** The lines between the fences with a line feed before them, none after them and no carriage returns. */
      block: string
      body: string
      /** The front matter as written, with both fences. */
      fm: string
    }
  | { ok: false; reason: 'no-frontmatter' | 'unterminated'; body: string; fm: '' }

/** The fence that opens front matter. */
export const OPENING = /^\uFEFF?---[ \t]*\r?\n/
const CLOSING = /(?<=\n)---[ \t]*(?:\r?\n|$)/g

export function splitFrontMatter(text: string): FrontMatterSplit {
  const opening = OPENING.exec(text)?.[0].length
  if (!opening) return { ok: false, reason: 'no-frontmatter', body: text, fm: '' }
  CLOSING.lastIndex = opening
  const closing = CLOSING.exec(text)
  if (!closing) return { ok: false, reason: 'unterminated', body: text, fm: '' }
  const end = closing.index + closing[0].length
  const lines = text.slice(opening, closing.index).replaceAll('\r\n', '\n')
  return { ok: true, block: `\n${lines.replace(/\n$/, '')}`, body: text.slice(end), fm: text.slice(0, end) }
}
