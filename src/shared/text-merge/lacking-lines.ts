import { fileText, textForm } from './text-form.ts'
import { lineChanges } from './line-diff.ts'

/**
 * Returns the first line of another version of a text that the text doesn't have anywhere, if possible one with a word that it doesn't have. A
 * line to which something was only added is still there.
 */
export function firstLacking(text: string, other: string): string | undefined {
  const here = new Set(linesOf(text))
  const lacking = linesOf(other).filter((line) => line !== '' && !here.has(line))
  if (!lacking.length) return undefined
  const words = new Set(wordsOf(text))
  return lacking.find((line) => wordsOf(line).some((word) => !words.has(word))) ?? lacking.find((line) => !isWithin(text, line))
}

const linesOf = (text: string): string[] => text.split('\n').map((line) => line.trim())
const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? []

/** Whether a line of the text has these words, and more before or after them. */
function isWithin(text: string, words: string): boolean {
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) {
    const around = text.slice(Math.max(0, at - 1), at) + text.slice(at + words.length, at + words.length + 1)
    if (!/[\p{L}\p{N}]/u.test(around)) return true
  }
  return false
}

/**
 * Adds the lines that only another version of a text has, each where it stands there. It isn't known from which text both began, so nothing is
 * removed, and of a line that differs both versions stay, unless one has all of the other.
 */
export function withLackingLines(text: string, other: string): string {
  const form = textForm(text)
  const [body, then] = [form.body, `${textForm(other).body}\n`].map((each) => each.replaceAll('\r\n', '\n'))
  // A last line without a break is the same as one with it.
  const now = `${body}\n`
  let added = ''
  let done = 0
  const add = (at: number, words: string) => {
    added += now.slice(done, at) + words
    done = at
  }
  lineChanges(now, then, '\n').iterChanges((from, to, _newFrom, _newTo, inserted) => {
    const words = inserted.toString()
    if (firstLacking(now, words) === undefined) return
    const replaced = now.slice(from, to).trimEnd()
    if (!replaced) return add(to, words)
    // The other version has all of it, and more.
    if (isWithin(words, replaced)) {
      add(from, words)
      done = to
      return
    }
    // A paragraph of its own stays one.
    const isApart = (from === 0 || now.slice(0, from).endsWith('\n\n')) && /^\s*(?:\n|$)/.test(now.slice(to))
    add(from + replaced.length, `${isApart ? '\n\n' : '\n'}${words.trimEnd()}`)
  })
  return fileText({ ...form, body: (added + now.slice(done)).slice(0, -1).replaceAll('\n', form.lineBreak) })
}
