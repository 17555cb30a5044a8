/*
 * Turns an open web page into plain text for a message, in two steps. A script, kept as a string,
 * runs in the page and collects its text and a line for each visible form control that it can
 * describe, up to a limit. The answer comes back as unknown data, so its shape is checked before
 * the text and the lines are joined, with the form at the end.
 */
import { z } from 'zod'

/** How much of a page's text a message includes: enough to answer questions, but never a whole book. */
const PAGE_TEXT_MAX = 20_000
/**
 * These limits are written into the script as plain numbers when the string is built, because the
 * script can't reach this module's variables from inside the page.
 */
const FIELDS_MAX = 60
const VALUE_MAX = 200
const LABEL_MAX = 80

const PageTextSchema = z.object({ fields: z.array(z.string()), text: z.string() })

/** Runs in the page. Reads its text and the current values of its form, but never passwords. */
export const READ_PAGE_TEXT = `(() => {
  const folded = (text) => (text ?? '').replace(/\\s+/g, ' ').trim()
  const quoted = (value) => value === '' ? 'empty' : JSON.stringify(value.length > ${VALUE_MAX} ? value.slice(0, ${VALUE_MAX}) + '…' : value)
  const ownWords = (label) => {
    if (!label) return ''
    const copy = label.cloneNode(true)
    for (const control of copy.querySelectorAll('input, select, textarea, button')) control.remove()
    return folded(copy.textContent)
  }
  const labelOf = (control) => {
    const named = ['aria-label', 'placeholder', 'title', 'name'].map((name) => folded(control.getAttribute(name)))
    const label = [ownWords(control.labels?.[0]), ...named, folded(control.id)].find(Boolean)
    return label ? label.slice(0, ${LABEL_MAX}) : '(unlabeled)'
  }
  const lineOf = (control) => {
    const label = labelOf(control)
    if (control.localName === 'select') {
      const picked = Array.from(control.selectedOptions, (option) => quoted(folded(option.textContent)))
      return label + ' (select): ' + (picked.join(', ') || 'nothing picked')
    }
    if (control.localName === 'textarea') return label + ' (text area): ' + quoted(control.value)
    const type = (control.getAttribute('type') ?? 'text').toLowerCase()
    if (['hidden', 'submit', 'button', 'reset', 'image', 'file'].includes(type)) return undefined
    if (type === 'checkbox' || type === 'radio') return label + ' (' + type + '): ' + (control.checked ? 'checked' : 'not checked')
    if (type === 'password') return label + ' (password): ' + (control.value ? 'filled, hidden here' : 'empty')
    return label + ': ' + quoted(control.value)
  }
  const fields = []
  for (const control of document.querySelectorAll('input, select, textarea')) {
    if (fields.length >= ${FIELDS_MAX}) break
    if (!control.getClientRects().length) continue
    const line = lineOf(control)
    if (line) fields.push(line)
  }
  return { fields, text: document.body?.innerText ?? '' }
})()`

/** Formats the result of `READ_PAGE_TEXT` as text. Returns undefined for an unexpected result. */
export function pageTextOf(answer: unknown): string | undefined {
  const { data } = PageTextSchema.safeParse(answer)
  if (!data) return undefined
  const { fields, text } = data
  const form = fields.length ? `\n\nForm fields, as they are filled in now:\n${fields.join('\n')}` : ''
  // The form is kept whole and the page's text gives way: a form part of 53 characters leaves
  // 19,947 for the text. Without the lower bound of 0, a very long form would give the slice a
  // negative end, which counts from the end of the text.
  return text.slice(0, Math.max(0, PAGE_TEXT_MAX - form.length)) + form
}
