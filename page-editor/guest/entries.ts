/** What was entered in a field of a page, and what it held before. Formatted text has its markup, too. */
export type FieldEntry = { field: string; before: string; value: string; markup?: string | undefined }
/** Page to main process, whenever it has changed. */
export type PageEntries = { address: string; entries: FieldEntry[] }
/** Main process to page: the person wants these back in their fields. */
export type EntriesToPutBack = { id: string; entries: FieldEntry[] }
/** Page to main process: the entries for which there was no empty field. */
export type EntriesLeft = { id: string; left: FieldEntry[] }
type EntriesChannel = { send(news: PageEntries | EntriesLeft): void; onMessage(listener: (asked: unknown) => void): void }

/** Runs in every page, isolated from its scripts. All the entries of a page have at most so many characters. */
export const entriesScript = (mostChars: number): string => `(channel) => (${tellEntries.toString()})(channel, ${mostChars})`

/**
 * Tells what the person has entered in the page's fields and hasn't sent, without what is secret or what the site doesn't want kept. It is
 * sent to the page as text, so it may use nothing from outside itself.
 */
function tellEntries(channel: EntriesChannel, mostChars: number) {
  if (top !== self) return
  type FormField = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement
  /** Formatted text is written in ordinary elements. */
  type Field = FormField | HTMLElement
  const isOfForm = (field: unknown): field is FormField =>
    field instanceof HTMLInputElement || field instanceof HTMLSelectElement || field instanceof HTMLTextAreaElement
  const typeOf = (field: Field) => (isOfForm(field) ? field.type : 'formatted')
  const isChoice = (field: Field): field is HTMLInputElement => /^(?:checkbox|radio)$/.test(typeOf(field))

  const LOOK_EVERY_MS = 1000
  /** Some choices are only offered after another one. */
  const PUT_BACK_WITHIN_MS = 1500
  const NEVER_KEPT = /^(?:button|file|hidden|image|password|reset|submit)$/
  const EXCLUDED_BY_SITE = /(?:^|\s)(?:off|one-time-code|(?:current|new)-password|cc-\S+)(?:\s|$)/i
  /** Words to search for are quickly entered again. */
  const SEARCH = '[type=search], [role=searchbox], search *, [role=search] *'
  const HAS_DIGITS = /^(?:date|datetime-local|month|time|week)$/
  const SECRET_NAME = /passw|passcode|passphrase|pwd|one.?time|otp|cvc|cvv|csc|card.?n/i
  /** A number that is entered alone is quickly entered again, and may be the beginning of a card's. */
  const ONLY_DIGITS = /^\d(?:[ -]?\d){7,}$/
  const CARD_NUMBER = /\d(?:[ -]?\d){12,18}/g

  /** What each field held before the person came to it. */
  const before = new WeakMap<Field, string>()
  const entered = new Set<Field>()
  /** Fields that were once password fields. The page may show their text by now. */
  const secret = new WeakSet<Node>()
  new MutationObserver((changes) => {
    for (const { oldValue, target } of changes) if (oldValue?.toLowerCase() === 'password') secret.add(target)
  }).observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true })

  function valueOf(field: Field): string {
    if (field instanceof HTMLSelectElement) return JSON.stringify(Array.from(field.selectedOptions, ({ value }) => value))
    if (isChoice(field)) return String(field.checked)
    return isOfForm(field) ? field.value : field.innerText.trim()
  }
  /** Pictures that were pasted are left out, since they are too large to be kept. */
  const markupOf = (field: Field) => (isOfForm(field) ? undefined : field.innerHTML.replace(/<img[^>]*\ssrc="data:[^>]*>/gi, ''))
  /** Whether the last digit of a number checks the others, as on every card. */
  function isCardNumber(text: string): boolean {
    const digits = Array.from(text.replace(/\D/g, ''), Number).toReversed()
    const sum = digits.reduce((all, digit, at) => all + (at % 2 ? (digit * 2 > 9 ? digit * 2 - 9 : digit * 2) : digit), 0)
    return sum % 10 === 0
  }
  function isLeftOut(field: Field): boolean {
    const type = typeOf(field)
    if (NEVER_KEPT.test(type) || secret.has(field) || SECRET_NAME.test(`${field.getAttribute('name') ?? ''} ${field.id}`)) return true
    if (EXCLUDED_BY_SITE.test(field.getAttribute('autocomplete') ?? '')) return true
    if (field.matches(`form[autocomplete=off i] :not([autocomplete]), ${SEARCH}`)) return true
    if (isChoice(field) || field instanceof HTMLSelectElement || HAS_DIGITS.test(type)) return false
    const isMasked = getComputedStyle(field).getPropertyValue('-webkit-text-security') !== 'none'
    const text = valueOf(field)
    return isMasked || ONLY_DIGITS.test(text.trim()) || (text.match(CARD_NUMBER) ?? []).some(isCardNumber)
  }
  const isField = (at: unknown): at is Field =>
    isOfForm(at) || (at instanceof HTMLElement && at.isContentEditable && !at.parentElement?.isContentEditable)
  /** The page's fields by a name that they also have when it is loaded again. */
  function fieldsByName(): Map<string, Field> {
    const counts = new Map<string, number>()
    const fields = Array.from(document.querySelectorAll<Field>('input, select, textarea, [contenteditable]'))
    return new Map(
      fields.filter(isField).map((field) => {
        // Editors of formatted text have other ids each time.
        const name = `${field.localName} ${typeOf(field)} ${isOfForm(field) ? field.name || field.id : (field.ariaLabel ?? '')}`
        const count = (counts.get(name) ?? 0) + 1
        counts.set(name, count)
        return [`${name} ${count}`, field]
      }),
    )
  }

  let told = ''
  let looking: ReturnType<typeof setInterval> | undefined
  /** A page's scripts send and empty a field without a word, so this looks for as long as there are entries. */
  const look = () => void (looking ??= setInterval(tell, LOOK_EVERY_MS))
  function tell() {
    let room = mostChars
    const entries: FieldEntry[] = []
    for (const field of entered) if (!field.isConnected) entered.delete(field)
    for (const [name, field] of entered.size ? fieldsByName() : []) {
      const was = before.get(field) ?? ''
      const value = entered.has(field) ? valueOf(field) : was
      if (value === was || isLeftOut(field)) continue
      const markup = markupOf(field)
      if ((room -= name.length + was.length + value.length + (markup?.length ?? 0)) < 0) continue
      entries.push({ field: name, before: was, value, ...(markup !== undefined && { markup }) })
    }
    const news = { address: location.href, entries }
    const text = JSON.stringify(news)
    if (text !== told) channel.send(news)
    told = text
    if (entries.length) return
    clearInterval(looking)
    looking = undefined
  }

  const fieldOf = (event: Event) => {
    const [into] = event.composedPath()
    return event.isTrusted && isField(into) ? into : undefined
  }
  const passive = { capture: true, passive: true }
  const noteBefore = (event: Event) => {
    const field = fieldOf(event)
    if (field && !before.has(field)) before.set(field, valueOf(field))
  }
  addEventListener('focusin', noteBefore, passive)
  addEventListener(
    'input',
    (event) => {
      const field = fieldOf(event)
      if (!field) return
      if (isChoice(field) && !before.has(field)) before.set(field, String(!field.checked))
      entered.add(field)
      look()
    },
    passive,
  )

  function fill(field: Field, { markup = '', value }: FieldEntry) {
    if (isChoice(field)) return field.click()
    if (!isOfForm(field)) return paste(field, { 'text/html': markup, 'text/plain': value })
    if (field instanceof HTMLSelectElement) {
      const chosen = JSON.parse(value) as string[]
      for (const option of field.options) option.selected = chosen.includes(option.value)
    } else field.value = value
    for (const kind of ['input', 'change']) field.dispatchEvent(new Event(kind, { bubbles: true }))
  }
  /** Editors of formatted text have a document of their own behind the page, and only take in what is typed or pasted. */
  function paste(field: HTMLElement, content: Record<string, string>) {
    field.focus()
    getSelection()?.selectAllChildren(field)
    const clipboardData = new DataTransfer()
    for (const [type, text] of Object.entries(content)) clipboardData.setData(type, text)
    const isUnused = field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, composed: true, clipboardData }))
    if (isUnused) document.execCommand('insertHTML', false, content['text/html'])
  }
  channel.onMessage((asked) => {
    const { entries, id } = asked as EntriesToPutBack
    let left = entries
    const until = performance.now() + PUT_BACK_WITHIN_MS
    const filled = new Set<Field>()
    function isPutBack(field: Field | undefined, entry: FieldEntry): boolean {
      if (!field || isLeftOut(field)) return false
      const now = valueOf(field)
      const isThere = now === entry.value || (filled.has(field) && !isOfForm(field) && now !== '')
      if (!isThere) {
        // The person or the site has put something else there.
        if (now !== entry.before && now !== '') return false
        before.set(field, now)
        filled.add(field)
        fill(field, entry)
        if (valueOf(field) !== entry.value) return false
      }
      if (!before.has(field)) before.set(field, entry.before)
      entered.add(field)
      // The person is asked about these words, too, when they close the page.
      const { tesselwickGuest: watch } = globalThis as unknown as { tesselwickGuest?: { noteRestored(field: Element): void } }
      watch?.noteRestored(field)
      return true
    }
    const putBack = () => {
      const fields = fieldsByName()
      left = left.filter((entry) => !isPutBack(fields.get(entry.field), entry))
      if (left.length && performance.now() < until) return void setTimeout(putBack, LOOK_EVERY_MS / 4)
      look()
      channel.send({ id, left })
    }
    putBack()
  })
}
