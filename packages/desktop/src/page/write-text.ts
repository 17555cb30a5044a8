/**
 * Writes text where the caret is, with the events that a person's typing brings: some editors write by these events alone, and lose or even break
 * what appears without them. Several lines are pasted, since most editors take no new lines from typed text, and those for code would indent them.
 * Returns whether the field has taken the text. It is sent to the page as text, so it may use nothing from outside itself.
 */
export function writeText(field: Element | null, text: string): boolean {
  if (!field) return false
  const page = field.ownerDocument
  const how = { bubbles: true, cancelable: true, composed: true }
  /** Returns whether the page has done itself what the event is about. */
  const isAnswered = (event: Event) => !field.dispatchEvent(event)
  const press = (type: string, key: string, keyCode: number) => isAnswered(new KeyboardEvent(type, { ...how, key, code: key, keyCode }))
  const isEditable = (field as HTMLElement).isContentEditable

  function write(data: string): boolean {
    const selection = page.getSelection()
    const targetRanges = selection?.rangeCount ? [new StaticRange(selection.getRangeAt(0))] : []
    const before = new InputEvent('beforeinput', { ...how, inputType: 'insertText', data, targetRanges })
    const typed = page.createEvent('TextEvent')
    typed.initTextEvent('textInput', true, true, page.defaultView, data)
    const isWritten = (isEditable && (isAnswered(before) || isAnswered(typed))) || page.execCommand('insertText', false, data)
    // Some editors and search fields only look at what was written once a key comes up.
    const key = data.at(-1) ?? ''
    if (isWritten) press('keyup', key, /[a-z\d ]/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0)
    return isWritten
  }

  if (!text.includes('\n')) return write(text)
  // A terminal runs each line as Enter is pressed.
  if (field.matches('textarea[aria-multiline=false]'))
    return text.split('\n').every((line, index) => {
      if (index) for (const type of ['keydown', 'keyup']) press(type, 'Enter', 13)
      return line === '' || write(line)
    })
  // Plain fields may refuse what is pasted.
  if (!isEditable && !field.matches('[autocorrect=off], [aria-autocomplete]')) return write(text)
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', text)
  return isAnswered(new ClipboardEvent('paste', { ...how, clipboardData })) || write(text)
}
