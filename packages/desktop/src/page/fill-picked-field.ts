/**
 * Gives a field its value that people pick there: a date, a time, a colour or a place on a scale. Such a field takes no typed text. Answers
 * false for a text field and all that may be one, and in words why any other one does not take the value. It is handed over as text: it
 * may use nothing from outside itself.
 */
export function fillPickedField(element: Element | null, text: string): boolean | string {
  if (element?.matches('select, button, input:is([type=checkbox], [type=radio], [type=file], [type=button], [type=submit], [type=reset])'))
    return `This element (${element.localName}) takes no text`
  const field = element?.localName === 'input' ? (element as HTMLInputElement) : undefined
  const examples: Record<string, string> = {
    color: '#ff8800',
    date: '2026-05-31',
    'datetime-local': '2026-05-31T19:30',
    month: '2026-05',
    range: `a number from ${field?.min || 0} to ${field?.max || 100}`,
    time: '19:30',
    week: '2026-W22',
  }
  if (!field || !(field.type in examples) || field.readOnly) return false
  const { type, value: before } = field
  // Past what the page's own scripts have put in the way to hear of each change.
  const { prototype } = (field.ownerDocument.defaultView ?? window).HTMLInputElement
  const put = (value: string) => Object.getOwnPropertyDescriptor(prototype, 'value')?.set?.call(field, value)
  put(text)
  const isTaken = { color: field.value === text.toLowerCase(), range: Number(field.value) === Number(text) }[type] ?? field.value !== ''
  if (!isTaken) {
    put(before)
    return `This field (type=${type}) takes its whole value at once, such as ${examples[type]}`
  }
  for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, { bubbles: true, composed: name === 'input' }))
  return true
}
