import { firstLacking, isWithin } from './lacking-lines.ts'
import { lineChanges } from './line-diff.ts'
import { fileText, textForm } from './text-form.ts'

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
