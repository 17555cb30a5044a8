/**
 * Sets the value of a field in which people pick one: a date, a time, a colour or a number on a slider. Such fields accept no typed text.
 * Returns false for text fields and everything that may be one. If another field doesn't take the value, returns the reason in words. It is
 * sent to the page as text, so it may use nothing from outside itself.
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
  // Uses the prototype's own setter. The page's scripts may have replaced the element's to notice each change.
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
